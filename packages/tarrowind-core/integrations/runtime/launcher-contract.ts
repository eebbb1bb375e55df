/** Checks that a plugin built for the included runtime starts Node through the launchers alone. */
import { isDeepStrictEqual } from 'node:util';
import { hasExactKeys, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { codexBootstrap, launcherCommand, launcherCommandLine, managedRuntimeLaunchers } from './launcher-texts.ts';

/** A plugin's files by their path in it. */
export type PluginFiles = ReadonlyMap<string, Buffer>;

export const RUNTIME_CONTRACT_PATH = 'runtime/contract.json';

type Members = Record<string, unknown>;

/**
 * Looked up by exact path, so a new place for commands must be added here to be checked. Those
 * present must be valid JSON, or `JSON.parse` throws.
 */
const FILES_WITH_COMMANDS = ['.mcp.json', 'mcp.json', 'mcp_config.json', 'hooks/hooks.json', 'hooks.json'];
const PLUGIN_ROOTS = [`\${CLAUDE_PLUGIN_ROOT}`, `\${CURSOR_PLUGIN_ROOT}`, `\${PLUGIN_ROOT}`, '.'];

/**
 * Fails unless the files honour their runtime contract, and gives a copy in which every launcher command reads
 * `node <arguments>`, for comparing. Files without a contract come back as they are.
 */
export function validateManagedRuntimeContract(files: PluginFiles): PluginFiles {
  const contract = files.get(RUNTIME_CONTRACT_PATH);
  if (!contract) return files;
  const platform = platformOf(JSON.parse(contract.toString()));
  // Gives undefined for a missing file, which the condition below treats like a differing one.
  const carries = (path: string, text: string) => files.get(path)?.equals(Buffer.from(text));
  const { posix, powershell } = managedRuntimeLaunchers;
  if (!platform || !carries('runtime/launch.sh', posix) || !carries('runtime/launch.ps1', powershell)) {
    throw new Error('Invalid managed runtime launcher contract');
  }
  // Only the map is copied. Rewritten files get new buffers, so the caller's stay as they were.
  const plain = new Map(files);
  for (const path of FILES_WITH_COMMANDS) {
    const bytes = files.get(path);
    if (bytes) plain.set(path, Buffer.from(JSON.stringify(withPlainCommands(JSON.parse(bytes.toString()), platform))));
  }
  // Compared with the `.mcp.json` in `files`, not in `plain`: the TOML still holds the launcher,
  // which the copy no longer does.
  const toml = files.get('config.toml');
  if (toml && !startsSameServer(toml.toString(), parseJson(files.get('.mcp.json')?.toString() ?? ''))) {
    throw new Error('Managed Codex TOML and MCP launchers must match');
  }
  return plain;
}

/** The platform of a contract that is as it must be. */
function platformOf(contract: unknown): string | undefined {
  if (!isRecord(contract) || !hasExactKeys(contract, ['schemaVersion', 'provider', 'nodeMajor', 'platform'])) return;
  if (contract.schemaVersion !== 1 || contract.provider !== 'tarrowind' || contract.nodeMajor !== 24) return;
  return ['darwin', 'linux', 'win32'].find((known) => known === contract.platform);
}

/**
 * Goes through the whole JSON value, children first, so a command is found at any depth.
 */
function withPlainCommands(value: unknown, platform: string): unknown {
  if (Array.isArray(value)) return value.map((element) => withPlainCommands(element, platform));
  if (!isRecord(value)) return value;
  const entry = Object.fromEntries(Object.entries(value).map(([key, one]) => [key, withPlainCommands(one, platform)]));
  // Must come before the rewriting, after which every accepted launcher command starts with `node`
  // as well.
  if ([entry.command, entry.commandWindows].some((line) => typeof line === 'string' && /^node(\s|$)/.test(line))) {
    throw new Error('Managed plugin cannot require system Node');
  }
  const { command, args, commandWindows } = entry;
  // Must come before `plainProgram`, which knows only launcher files and would leave an inline
  // script unmatched.
  if (Array.isArray(args) && isForCodex(entry)) {
    return { ...entry, command: 'node', args: bootstrappedArguments(command, args, platform) };
  }
  // Without a match `plainProgram` gives undefined, `Object.assign` changes nothing, and the test
  // below refuses the command that is left.
  if (Array.isArray(args)) Object.assign(entry, plainProgram(command, args, platform));
  else if (typeof command === 'string') entry.command = plainLine(command, platform, PLUGIN_ROOTS);
  if (typeof commandWindows === 'string') {
    entry.commandWindows = plainLine(commandWindows, 'win32', ['$env:PLUGIN_ROOT']);
  }
  if (typeof entry.command === 'string' && !/^node( |$)/.test(entry.command)) {
    throw new Error('Invalid managed runtime command');
  }
  if (typeof entry.commandWindows === 'string' && !entry.commandWindows.startsWith('node ')) {
    throw new Error('Invalid managed Windows runtime command');
  }
  return entry;
}

function isForCodex({ env }: Members): boolean {
  return isRecord(env) && env.VEXTAL_HOST === 'codex';
}

/**
 * Compares as many leading arguments as the launcher has. On win32 these are seven, five options,
 * `-File` and the path, so an eighth, `a`, is what remains for Node.
 */
function plainProgram(command: unknown, args: unknown[], platform: string): Members | undefined {
  const launcher = PLUGIN_ROOTS.map((root) => launcherCommand(platform, root)).find((one) =>
    isDeepStrictEqual(one, { command, args: args.slice(0, one.args.length) }),
  );
  return launcher && { command: 'node', args: args.slice(launcher.args.length) };
}

/**
 * The opening ends with a quote and a space, so `/bin/sh "./runtime/launch.sh" stop.js` becomes
 * `node stop.js`. A line without a known opening comes back unchanged for the caller to refuse.
 */
function plainLine(line: string, platform: string, roots: string[]): string {
  const opening = roots.map((root) => launcherCommandLine(platform, root)).find((one) => line.startsWith(one));
  return opening ? `node ${line.slice(opening.length)}` : line;
}

/** Reads Node's arguments out of what may be a bootstrap, and proves that it is one by making it again. */
function bootstrappedArguments(command: unknown, args: unknown[], platform: string): string[] {
  // On win32 the arguments are in the first single-quoted text of the script. Elsewhere they
  // follow `-c`, the script and `vextal`, hence `slice(3)`.
  const encoded = platform === 'win32' ? (/'([^']*)'/.exec(String(args.at(-1)))?.[1] ?? '') : undefined;
  const found = encoded === undefined ? args.slice(3) : parseJson(Buffer.from(encoded, 'base64').toString());
  if (Array.isArray(found) && found.every((one) => typeof one === 'string')) {
    // Only an exact rebuild counts, so a changed script, option or name fails here, as does base64
    // written in another way.
    if (isDeepStrictEqual({ command, args }, codexBootstrap(platform, found))) return found;
  }
  throw new Error('Invalid managed Codex bootstrap');
}

function startsSameServer(toml: string, manifest: unknown): boolean {
  const server = isRecord(manifest) && isRecord(manifest.mcpServers) && manifest.mcpServers.vextal;
  if (!isRecord(server) || !isForCodex(server)) return false;
  const lines = toml.split(/\r?\n/);
  return ['command', 'args'].every((key) => {
    // Reads lines, not TOML, so tables are not told apart: a second `command = ` line anywhere
    // fails, and so does other spacing around the `=`.
    const found = lines.filter((line) => line.startsWith(`${key} = `));
    return found.length === 1 && found[0] === `${key} = ${JSON.stringify(server[key])}`;
  });
}
