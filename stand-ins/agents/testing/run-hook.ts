/** Runs the hooks as an agent would: as child processes that know the home folder and nothing else of this one. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';

/** Above all not `VEXTAL_DAEMON`, which an engine in this process has set and which switches the client off. */
const INHERITED = ['HOME', 'USERPROFILE', 'SystemRoot', 'VEXTAL_TARROWIND_SOCKET'];

export interface HookOutput {
  /** What the model was shown, each phase in its envelope. */
  phases: string[];
  /** Why the full phase is missing; empty when it is not. */
  problem: string;
  exitCode: number | null;
}

export interface ClaudeCodeInput {
  prompt: string;
  cwd: string;
  session_id?: string;
  turn_id?: string;
}

export async function runClaudeCodeHook(input: ClaudeCodeInput): Promise<HookOutput> {
  const { output, ...rest } = await run('claude-code-hook.ts', [], input.cwd, JSON.stringify(input));
  const lines = output.split('\n').filter(Boolean);
  return { phases: lines.map((line) => JSON.parse(line).hookSpecificOutput.additionalContext), ...rest };
}

export async function runMarkdownHook(prompt: string, cwd: string): Promise<HookOutput> {
  const { output, ...rest } = await run('markdown-hook.ts', [prompt], cwd, '');
  return { phases: output.match(/^<vextal-resolved-context .*?^<\/vextal-resolved-context>$/gms) ?? [], ...rest };
}

async function run(program: string, args: string[], cwd: string, input: string) {
  const env = Object.fromEntries(INHERITED.map((name) => [name, process.env[name]]));
  const child = spawn(process.execPath, [join(import.meta.dirname, '..', program), ...args], { cwd, env });
  // A hook that reads no input may be gone before it is written.
  child.stdin.on('error', () => {}).end(input);
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
  return { output, problem: errors.trim(), exitCode: child.exitCode };
}
