/** How a release's manifests start Node: through the included runtime of a platform, or as the user's own `node`. */
import {
  codexBootstrap,
  type LaunchCommand,
  launcherCommand,
  launcherCommandLine,
  managedRuntimeLaunchers,
} from '@tarrowind/core/integrations/runtime/launcher-texts.ts';

export const RUNTIMES = ['darwin', 'linux', 'win32', 'system-node'] as const;
export type Runtime = (typeof RUNTIMES)[number];

/** A plugin's files by their path. An object stands for its JSON. */
export type PluginTexts = Record<string, string | object>;

export function runtimeFiles(runtime: Runtime): PluginTexts {
  if (runtime === 'system-node') return {};
  return {
    'runtime/contract.json': { schemaVersion: 1, provider: 'tarrowind', nodeMajor: 24, platform: runtime },
    'runtime/launch.sh': managedRuntimeLaunchers.posix,
    'runtime/launch.ps1': managedRuntimeLaunchers.powershell,
  };
}

export function hookCommand(runtime: Runtime, root: string, script: string): string {
  return `${runtime === 'system-node' ? 'node ' : launcherCommandLine(runtime, root)}"${root}/dist/hooks/${script}"`;
}

export function serverCommand(runtime: Runtime, root: string, path: string): LaunchCommand {
  const { command, args } = runtime === 'system-node' ? { command: 'node', args: [] } : launcherCommand(runtime, root);
  return { command, args: [...args, `${root}/${path}`] };
}

/** Codex finds the script only by this relative path, and only when the server's `cwd` is ".". */
export function codexServerCommand(runtime: Runtime): LaunchCommand {
  const args = ['./dist/mcp-server.js'];
  return runtime === 'system-node' ? { command: 'node', args } : codexBootstrap(runtime, args);
}
