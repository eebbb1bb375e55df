/** What the plugin consists of in each agent. */
import { ARTIFACT_ALLOWLIST } from '@tarrowind/core/integrations/releases/artifact-allowlist.ts';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import {
  codexServerCommand,
  hookCommand,
  type PluginTexts,
  type Runtime,
  runtimeFiles,
  serverCommand,
} from './plugin-commands.ts';
import { type PluginPrograms, pluginPrograms } from './plugin-programs.ts';

interface Build extends PluginPrograms {
  version: string;
  runtime: Runtime;
}

const description = "Brings your project's memory, plans and skills from Vextal to every prompt.";
const GUIDE = "Text in <vextal-resolved-context> comes from the project's memory in Vextal. Follow its rules.\n";
const SKILL = `---\nname: vextal\ndescription: ${description}\n---\n\n${GUIDE}`;
/** The smallest WebAssembly module. These programs parse no code, but Cursor's plugin must have its parsers' files. */
const EMPTY_WASM = '\0asm\x01\0\0\0';

const LAYOUTS = { 'claude-code': forClaudeCode, codex: forCodex, cursor: forCursor, antigravity: forAntigravity };

/** The files of a release's bundle, by their path in it. */
export async function pluginFiles(
  host: IntegrationHostId,
  version: string,
  runtime: Runtime,
): Promise<Record<string, string>> {
  const files = LAYOUTS[host]({ version, runtime, ...(await pluginPrograms(host, version)) });
  const textOf = (file: string | object) => (typeof file === 'string' ? file : `${JSON.stringify(file, null, 2)}\n`);
  return Object.fromEntries(Object.entries(files).map(([path, file]) => [path, textOf(file)]));
}

function common(name: string, { version, runtime, commandLine }: Build): PluginTexts {
  return {
    'package.json': { name, version, type: 'module', private: true },
    'dist/cli/main.js': commandLine,
    ...runtimeFiles(runtime),
  };
}

/** The scripts below `dist/hooks`: the prompt's, and the others, which are all alike. */
function hookScripts({ promptHook, activityHook }: Build, forPrompt: string, scripts: string[]): PluginTexts {
  return Object.fromEntries(
    scripts.map((name) => [`dist/hooks/${name}`, name === forPrompt ? promptHook : activityHook]),
  );
}

const HOOK_SCRIPTS = {
  SessionStart: 'session-start.js',
  UserPromptSubmit: 'user-prompt-submit.js',
  PreToolUse: 'pre-tool-use.js',
  PostToolUse: 'post-tool-use.js',
  Stop: 'stop.js',
};

/** Claude Code and Codex have one form of hooks and skills. */
function hooksAndSkill(build: Build, root: string): PluginTexts {
  const events = Object.entries(HOOK_SCRIPTS).map(([event, script]) => [
    event,
    [{ hooks: [{ type: 'command', command: hookCommand(build.runtime, root, script), timeout: 15 }] }],
  ]);
  return {
    'hooks/hooks.json': { hooks: Object.fromEntries(events) },
    'skills/vextal/SKILL.md': SKILL,
    ...hookScripts(build, HOOK_SCRIPTS.UserPromptSubmit, Object.values(HOOK_SCRIPTS)),
  };
}

function inPluginFolder(files: PluginTexts): PluginTexts {
  return Object.fromEntries(Object.entries(files).map(([path, file]) => [`vextal/${path}`, file]));
}

function forClaudeCode(build: Build): PluginTexts {
  const root = `\${CLAUDE_PLUGIN_ROOT}`;
  const server = {
    ...serverCommand(build.runtime, root, 'dist/cli/mcp-proxy.js'),
    env: { VEXTAL_HOST: 'claude-code' },
  };
  return {
    // Claude Code refuses a marketplace without an owner.
    '.claude-plugin/marketplace.json': {
      name: 'vextal-ai',
      owner: { name: 'Vextal' },
      plugins: [{ name: 'vextal', description, source: './vextal' }],
    },
    ...inPluginFolder({
      ...common('vextal', build),
      ...hooksAndSkill(build, root),
      '.claude-plugin/plugin.json': { name: 'vextal', version: build.version, description },
      '.mcp.json': { mcpServers: { vextal: server } },
      'dist/cli/mcp-proxy.js': build.toolServer,
    }),
  };
}

function forCodex(build: Build): PluginTexts {
  const { command, args } = codexServerCommand(build.runtime);
  const components = { skills: './skills/', mcpServers: './.mcp.json', hooks: './hooks/hooks.json' };
  const toml = [
    '[mcp_servers.vextal]',
    `command = ${JSON.stringify(command)}`,
    `args = ${JSON.stringify(args)}`,
    'cwd = "."',
    'env = { VEXTAL_HOST = "codex" }',
  ];
  return {
    '.agents/plugins/marketplace.json': {
      name: 'vextal',
      plugins: [{ name: 'vextal', source: { source: 'local', path: './vextal' } }],
    },
    ...inPluginFolder({
      ...common('@vextal/codex-plugin-bundle', build),
      ...hooksAndSkill(build, `\${PLUGIN_ROOT}`),
      '.codex-plugin/plugin.json': { name: 'vextal', version: build.version, description, ...components },
      '.mcp.json': { mcpServers: { vextal: { command, args, cwd: '.', env: { VEXTAL_HOST: 'codex' } } } },
      'config.toml': `${toml.join('\n')}\n`,
      'dist/mcp-server.js': build.toolServer,
    }),
  };
}

function forCursor(build: Build): PluginTexts {
  const { version, runtime } = build;
  const root = `\${CURSOR_PLUGIN_ROOT}`;
  const events = Object.entries(ARTIFACT_ALLOWLIST.cursor.hookEvents);
  const hooks = events.map(([event, { script, timeout }]) => [
    event,
    [{ command: hookCommand(runtime, root, script), timeout }],
  ]);
  const components = {
    commands: './commands/',
    rules: './rules/',
    hooks: './hooks/hooks.json',
    mcpServers: './mcp.json',
  };
  const env = { VEXTAL_HOST: 'cursor', VEXTAL_AGENT_VERSION: version, CURSOR_WORKSPACE_ROOT: `\${workspaceFolder}` };
  return {
    ...common('@vextal/cursor-plugin-bundle', build),
    ...hookScripts(
      build,
      'before-submit-prompt.js',
      events.map(([, { script }]) => script),
    ),
    '.cursor-plugin/plugin.json': { name: 'vextal', version, description, ...components },
    'hooks/hooks.json': { version: 1, hooks: Object.fromEntries(hooks) },
    'mcp.json': { mcpServers: { vextal: { ...serverCommand(runtime, root, 'dist/mcp-server.js'), env } } },
    'commands/vextal-doctor.md': 'Call the tool `vextal_status`, and say what to do if it reports a problem.\n',
    'commands/vextal-status.md': 'Call the tool `vextal_status`, and say what it answers.\n',
    'rules/vextal.mdc': `---\ndescription: ${description}\nalwaysApply: true\n---\n\n${GUIDE}`,
    'README.md': `# Vextal for Cursor\n\n${description}\n`,
    'dist/cli/login.js': "console.log('Sign in from the window of Tarrowind.');\n",
    'dist/mcp-server.js': build.toolServer,
    'dist/wasm/tree-sitter.wasm': EMPTY_WASM,
    'dist/wasm/tree-sitter-c_sharp.wasm': EMPTY_WASM,
  };
}

function forAntigravity(build: Build): PluginTexts {
  const hook = (script: string, timeout: number) => ({
    type: 'command',
    command: hookCommand(build.runtime, '.', script),
    timeout,
  });
  const server = { ...serverCommand(build.runtime, '.', 'dist/mcp-server.js'), env: { VEXTAL_HOST: 'antigravity' } };
  return {
    ...common('@vextal/antigravity-plugin-bundle', build),
    ...hookScripts(build, HOOK_SCRIPTS.UserPromptSubmit, Object.values(HOOK_SCRIPTS)),
    'plugin.json': { name: 'vextal', description },
    'hooks.json': {
      vextal: {
        PreInvocation: [hook('session-start.js', 15), hook('user-prompt-submit.js', 15)],
        PreToolUse: [{ matcher: '*', hooks: [hook('pre-tool-use.js', 5)] }],
        PostToolUse: [{ matcher: '*', hooks: [hook('post-tool-use.js', 10)] }],
        Stop: [hook('stop.js', 20)],
      },
    },
    'mcp_config.json': { mcpServers: { vextal: server } },
    'rules/vextal.md': GUIDE,
    'skills/vextal/SKILL.md': SKILL,
    'dist/mcp-server.js': build.toolServer,
  };
}
