/**
 * `<agent> stand-in-session [--stay] <prompt>`, which the real programs don't have: it starts the plugins' servers, runs
 * the prompt through their hooks and prints what the model would be given. With `--stay` it prints that as one line of
 * JSON, and lasts until its input ends. In Codex the prompt "/hooks" approves the hooks, which do not run before.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { readJson } from '../agent-home.ts';
import type { PluginManager } from './plugin-manager.ts';

export interface SessionReport {
  /** What the hooks gave the model; empty when they gave nothing. */
  context: string;
  /** What they said on standard error, or that they wait for an approval. */
  problem: string;
  tools: string[];
}

interface ServerEntry {
  command: string;
  args: string[];
  cwd?: string;
  env?: Record<string, string>;
}

type HookGroups = Record<string, { hooks: { command: string }[] }[]>;

const UNAPPROVED = 'Hooks of plugins wait for your approval, and did not run. Type /hooks to approve them.';

export async function runSession(manager: PluginManager, args: string[]): Promise<string | undefined> {
  const plugins = manager.atWork();
  if (plugins.length === 0) throw new Error('No plugin is installed and enabled.');
  const { hookTrust } = manager;
  if (hookTrust && args.join(' ') === '/hooks') {
    hookTrust.approveAll();
    return 'All hooks are approved.';
  }
  const approved = hookTrust?.approved() ?? plugins;
  const stay = args[0] === '--stay';
  const input = { session_id: randomUUID(), cwd: process.cwd() };
  const servers = plugins.flatMap(startServers);
  const ended = Promise.allSettled(servers.map((server) => once(server, 'close')));
  try {
    const tools = (await Promise.all(servers.map(listTools))).flat();
    await runHooks(approved, { ...input, hook_event_name: 'SessionStart' });
    const prompt = args.slice(stay ? 1 : 0).join(' ');
    const answer = await runHooks(approved, { ...input, hook_event_name: 'UserPromptSubmit', prompt });
    const { context } = answer;
    const problem = approved.length < plugins.length ? UNAPPROVED : answer.problem;
    if (stay) {
      console.log(JSON.stringify({ context, problem, tools } satisfies SessionReport));
      await text(process.stdin);
      return undefined;
    }
    if (context) console.log(context);
    if (problem) throw new Error(problem);
    return undefined;
  } finally {
    for (const server of servers) server.stdin?.end();
    await ended;
  }
}

/** Only Claude Code's name for the plugin's folder is known in a server's entry. */
function startServers(root: string): ChildProcess[] {
  const { mcpServers = {} } = readJson<{ mcpServers: Record<string, ServerEntry> }>(join(root, '.mcp.json'));
  const expanded = (word: string) => word.replaceAll(`\${CLAUDE_PLUGIN_ROOT}`, () => root);
  return Object.values(mcpServers).map(({ command, args, cwd, env }) =>
    spawn(command, args.map(expanded), {
      cwd: cwd && resolve(root, cwd),
      env: { ...process.env, ...env },
      stdio: ['pipe', 'pipe', 'inherit'],
    }),
  );
}

async function listTools({ stdin, stdout }: ChildProcess): Promise<string[]> {
  const send = (message: object) => stdin?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  stdin?.on('error', () => {});
  const clientInfo = { name: 'stand-in', version: '1.0.0' };
  send({ id: 1, method: 'initialize', params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo } });
  for await (const line of stdout ? createInterface(stdout) : []) {
    const { id, result } = JSON.parse(line);
    if (id === 2) return result.tools.map(({ name }: { name: string }) => name);
    send({ method: 'notifications/initialized' });
    send({ id: 2, method: 'tools/list' });
  }
  throw new Error("The plugin's server ended before it had listed its tools.");
}

async function runHooks(plugins: string[], input: { hook_event_name: string; prompt?: string }) {
  const runs = plugins.flatMap((root) => {
    const groups = readJson<{ hooks: HookGroups }>(join(root, 'hooks', 'hooks.json')).hooks?.[input.hook_event_name];
    return (groups ?? []).flatMap(({ hooks }) => hooks.map(({ command }) => runHook(root, command, input)));
  });
  const results = await Promise.all(runs);
  const joined = (texts: string[]) => texts.filter(Boolean).join('\n\n');
  return {
    context: joined(results.map(({ context }) => context)),
    problem: joined(results.map(({ problem }) => problem)),
  };
}

async function runHook(root: string, command: string, input: object) {
  // A hook names the plugin's folder as a POSIX shell does.
  const line = process.platform === 'win32' ? command.replace(/\$\{(\w+)\}/g, '%$1%') : command;
  const hook = spawn(line, { shell: true, env: { ...process.env, CLAUDE_PLUGIN_ROOT: root, PLUGIN_ROOT: root } });
  // A hook that reads no input may be gone before it is written.
  hook.stdin.on('error', () => {}).end(JSON.stringify(input));
  const [output, errors] = await Promise.all([text(hook.stdout), text(hook.stderr)]);
  const context: string = output.trim() && JSON.parse(output).hookSpecificOutput.additionalContext;
  return { context, problem: errors.trim() };
}
