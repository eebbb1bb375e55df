/**
 * The launchers through which a plugin starts the app's included Node. Every release carries them byte for byte, so a
 * change here makes the app refuse all that is published.
 */

/**
 * Its lines are also joined with "; " into the user's `vextal` command: each is one whole command, and none a comment.
 *
 * An agent's open session goes on calling its hooks when the runtime is gone, and takes 2 for "block this". Some shells
 * end with just that when they lack a file or a variable, and the trap makes it 1.
 */
const posix = `#!/bin/sh
trap 'exit 1' EXIT
set -eu
unset NODE_OPTIONS NODE_PATH LD_PRELOAD DYLD_INSERT_LIBRARIES ELECTRON_RUN_AS_NODE
root="$HOME/.config/vextal/runtimes"
IFS= read -r release < "$root/current"
case "$release" in node-24.*) ;; *) echo "Vextal runtime needs repair. Open Tarrowind." >&2; exit 1 ;; esac
case "$release" in *[!A-Za-z0-9.-]*) exit 1 ;; esac
exec "$root/$release/node" "$@"
`;

/** Without double quotes, which do not survive the way to `-Command`. */
const powershell = String.raw`$ErrorActionPreference = 'Stop'
foreach ($name in 'NODE_OPTIONS', 'NODE_PATH', 'LD_PRELOAD', 'DYLD_INSERT_LIBRARIES', 'ELECTRON_RUN_AS_NODE') { [Environment]::SetEnvironmentVariable($name, $null, 'Process') }
$root = Join-Path $env:USERPROFILE '.config/vextal/runtimes'
$release = [IO.File]::ReadAllText((Join-Path $root 'current')).Trim()
if ($release -cnotmatch '\Anode-24\.[A-Za-z0-9.-]+\z') { throw 'Vextal runtime needs repair. Open Tarrowind.' }
& (Join-Path (Join-Path $root $release) 'node.exe') @args
exit $LASTEXITCODE
`;

export const managedRuntimeLaunchers = Object.freeze({ posix, powershell });

export interface LaunchCommand {
  command: string;
  args: string[];
}

const POWERSHELL_OPTIONS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];

/** The command that runs the launcher file of the plugin at `root`; Node's arguments come after its own. */
export function launcherCommand(platform: string, root: string): LaunchCommand {
  return platform === 'win32'
    ? { command: 'powershell.exe', args: [...POWERSHELL_OPTIONS, '-File', `${root}/runtime/launch.ps1`] }
    : { command: '/bin/sh', args: [`${root}/runtime/launch.sh`] };
}

/** The same as the beginning of a command line, up to the space before Node's arguments. */
export function launcherCommandLine(platform: string, root: string): string {
  const { command, args } = launcherCommand(platform, root);
  return `${[command, ...args.slice(0, -1)].join(' ')} "${args.at(-1)}" `;
}

/** How Codex starts a plugin's server. It names no plugin folder to a server's command, so the launcher comes inline. */
export function codexBootstrap(platform: string, nodeArguments: readonly string[]): LaunchCommand {
  if (platform !== 'win32') return { command: '/bin/sh', args: ['-c', posix, 'vextal', ...nodeArguments] };
  const encoded = Buffer.from(JSON.stringify(nodeArguments)).toString('base64');
  const opening = `$args = @(ConvertFrom-Json ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${encoded}'))))`;
  return { command: 'powershell.exe', args: [...POWERSHELL_OPTIONS, '-Command', `${opening}\n${powershell}`] };
}
