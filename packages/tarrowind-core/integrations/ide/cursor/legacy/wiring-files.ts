/**
 * Knows the entries that the old extension wrote into `hooks.json` and `mcp.json`. One that merely looks like them may
 * hold the user's own changes, so it stops the migration.
 */
import { isAbsolute, join } from 'node:path';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { hasExactKeys, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type JsonPath, withoutJsonEntries } from '../../../files/json-without.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { isStrictVersion } from '../../../versions.ts';
import type { LegacyFile } from '../owners/legacy-entries.ts';
import { CURSOR_EXTENSIONS, isLegacyExtensionName } from '../owners/legacy-extension.ts';

/** The file's new bytes; null when nothing of it is left; undefined when it holds nothing of ours. */
type Stripped = Buffer | null | undefined;

/**
 * Script and timeout must both fit the event: a `stop` hook with a timeout of 10 is not taken for
 * ours.
 */
const LEGACY_HOOKS = new Map([
  ['sessionStart', { file: 'session-start.js', timeout: 10 }],
  ['beforeSubmitPrompt', { file: 'before-submit-prompt.js', timeout: 10 }],
  ['preToolUse', { file: 'pre-tool-use.js', timeout: 5 }],
  ['afterFileEdit', { file: 'after-file-edit.js', timeout: 10 }],
  ['stop', { file: 'stop.js', timeout: 15 }],
]);
const LEGACY_CAPABILITIES = 'mcp,cli,hooks,rules,scribe,resolve';
// In JSON text, each backslash of a Windows path is two.
const EXTENSION_MENTION = /\.cursor[\\/]+extensions[\\/]+vextal\.vextal-cursor-/i;

/** `home` is the home as configured, which is how the extension wrote it. */
export function stripLegacyHooks(file: LegacyFile, home: string): Stripped {
  const { hooks } = readDocument(file, 'hooks.json');
  if (hooks === undefined) return undefined;
  if (!isRecord(hooks)) throw new PathFailure('Cursor hooks.json hook map has an unsafe shape', file.absolutePath);
  // The places are collected first and cut out in one go, so each index refers to the list as it
  // stands in the file. With ours first in `stop`, the path is `hooks`, `stop`, 0.
  const legacy: JsonPath[] = [];
  for (const [event, value] of Object.entries(hooks)) {
    const isList = Array.isArray(value);
    // A value that is no list is wrapped so that it gets searched as well, but it is never
    // accepted as ours.
    for (const [index, entry] of (isList ? value : [value]).entries()) {
      if (isList && isLegacyHook(event, entry, home)) legacy.push(['hooks', event, index]);
      else if (EXTENSION_MENTION.test(JSON.stringify(entry))) {
        throw new Error(`Cursor ${event} contains an unrecognized legacy Vextal hook`);
      }
    }
  }
  return legacy.length > 0 ? withoutJsonEntries(file.original, legacy, 'Cursor hooks.json') : undefined;
}

export function stripLegacyMcpServer(file: LegacyFile, home: string): Stripped {
  // The default covers a missing map only; an explicit null fails the check below.
  const { mcpServers = {} } = readDocument(file, 'mcp.json');
  if (!isRecord(mcpServers)) throw new PathFailure('Cursor mcp.json server map has an unsafe shape', file.absolutePath);
  // The key alone decides: whatever stands under `vextal` is either exactly ours or refused, and
  // other servers are not looked at.
  if (mcpServers.vextal === undefined) return undefined;
  if (!isLegacyServer(mcpServers.vextal, home))
    throw new Error('Cursor mcp.json contains an unrecognized vextal server');
  return withoutJsonEntries(file.original, [['mcpServers', 'vextal']], 'Cursor mcp.json');
}

/**
 * Wider than the checks above, in any case and anywhere in the text. A hit only means that the
 * file needs a closer look.
 */
export const mentionsUs = (text: string) => /vextal/i.test(text);

function readDocument({ original, relativeHomePath, absolutePath }: LegacyFile, name: string) {
  const document = parseJson(original.toString('utf8'));
  if (document === undefined)
    throw new Error(`Cursor ${relativeHomePath} is invalid JSON; Tarrowind left it untouched`);
  if (!isRecord(document)) throw new PathFailure(`Cursor ${name} has an unsafe shape`, absolutePath);
  return document;
}

/**
 * Accepts a command such as `node
 * "/home/me/.cursor/extensions/vextal.vextal-cursor-1.4.0/cursor-plugin/dist/hooks/stop.js"` and
 * nothing around it. One more argument or one more key makes it a changed entry, which the caller
 * then refuses.
 */
function isLegacyHook(event: string, entry: unknown, home: string): boolean {
  const hook = LEGACY_HOOKS.get(event);
  if (!hook || !isRecord(entry) || !hasExactKeys(entry, ['command', 'timeout'])) return false;
  const script = typeof entry.command === 'string' && /^node "([^"\r\n]+)"$/.exec(entry.command)?.[1];
  return entry.timeout === hook.timeout && isExtensionFile(script, `dist/hooks/${hook.file}`, home);
}

function isLegacyServer(server: unknown, home: string): boolean {
  if (!isRecord(server) || !hasExactKeys(server, ['command', 'args', 'env'])) return false;
  const { command, args, env } = server;
  if (command !== 'node' || !Array.isArray(args) || args.length !== 1 || !isRecord(env)) return false;
  // The host is required, and the other two may be missing. Whatever else is set lands in
  // `others`, which has to be empty: an added `TOKEN` would be lost with the entry.
  const { VEXTAL_HOST: host, VEXTAL_AGENT_CAPABILITIES: capabilities, VEXTAL_AGENT_VERSION: version, ...others } = env;
  return (
    isExtensionFile(args[0], 'dist/mcp-server.js', home) &&
    host === 'cursor' &&
    (capabilities === undefined || capabilities === LEGACY_CAPABILITIES) &&
    (version === undefined || isStrictVersion(version)) &&
    hasExactKeys(others, [])
  );
}

/**
 * The path is made relative to the extensions folder and split at its first part.
 * `vextal.vextal-cursor-1.4.0/cursor-plugin/dist/mcp-server.js` gives the folder's name to test
 * and the rest to compare in full, so a file deeper down or beside it does not match.
 */
function isExtensionFile(path: unknown, file: string, home: string): boolean {
  if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0')) return false;
  const [folder = '', ...rest] = posixRelative(join(home, CURSOR_EXTENSIONS), path).split('/');
  return isLegacyExtensionName(folder) && rest.join('/') === `cursor-plugin/${file}`;
}
