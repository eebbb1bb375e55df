/** Antigravity's files of servers and hooks, as they are and as they will be without our legacy entries. */
import { join } from 'node:path';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES } from '../../../files/bounded-reads.ts';
import { type FileIdentity, identityOf, permissionsOf } from '../../../files/entry-identity.ts';
import { resolveAntigravityLegacyPath } from '../../../files/home-paths.ts';
import { type JsonPath, withoutJsonEntries } from '../../../files/json-without.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { areForeignSettings } from '../../foreign-settings.ts';
import { isOwnedLegacyHookGroup, isOwnedLegacyMcpEntry, mentionsOwnedWiring } from './owned-entries.ts';

/**
 * Decides in `readLegacyAntigravityConfig` which finder reads a file: this path goes to
 * `findLegacyHooks`, the other two to `findLegacyServer`.
 */
const HOOKS_FILE = '.gemini/antigravity/hooks.json';
export const LEGACY_FILES = ['.gemini/config/mcp_config.json', '.gemini/antigravity/mcp_config.json', HOOKS_FILE];

export interface LegacyConfigFile {
  absolutePath: string;
  relativeHomePath: string;
  identity: FileIdentity;
  mode: number;
  original: Buffer;
  /** Null when nothing else is in the file, which then goes. */
  migrated: Buffer | null;
}

/** Undefined for a file with nothing of ours in it. `home` is the home as the entries spell it. */
export async function readLegacyAntigravityConfig(
  realHome: string,
  relativeHomePath: string,
  home: string,
): Promise<LegacyConfigFile | undefined> {
  const absolutePath = join(realHome, relativeHomePath);
  const refusal = (what: string) => new PathFailure(`Legacy Antigravity configuration ${what}`, absolutePath);
  // Comes before the refusals below, so a file judged foreign is passed over and does not stop the
  // plan.
  if (await areForeignSettings(absolutePath, mentionsOwnedWiring)) return undefined;
  const seen = await resolveAntigravityLegacyPath(realHome, relativeHomePath);
  // The size is checked before the read, so an oversized file is refused without being loaded.
  if (seen && (!seen.isFile() || seen.size > MAX_METADATA_BYTES)) throw refusal('is unsafe');
  // An empty file has nothing of ours. Further on, its empty text would be refused as invalid
  // JSON.
  if (!seen?.size) return undefined;
  const original = await readSeenFile(absolutePath, seen);
  if (!original) throw refusal('changed while being inspected');
  const config = parseJson(original.toString('utf8'));
  if (config === undefined) throw refusal('is invalid JSON');
  const ours = (relativeHomePath === HOOKS_FILE ? findLegacyHooks : findLegacyServer)(config, absolutePath, home);
  if (ours.length === 0) return undefined;
  // Cuts the entries out of the bytes, not out of `config`. A parsed 12345678901234567890 would
  // lose its last digits, and a key such as "1" would move to the front.
  const migrated = withoutJsonEntries(original, ours, 'Legacy Antigravity configuration');
  return { absolutePath, relativeHomePath, identity: identityOf(seen), mode: permissionsOf(seen), original, migrated };
}

function recordOr(value: unknown, what: string, path: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new PathFailure(`Legacy Antigravity ${what} has an unrecognized shape`, path);
}

/**
 * Looks only at the key `vextal`; a server under another name stays, whatever it runs. An absent
 * `mcpServers` counts as an empty map and gives no paths.
 */
function findLegacyServer(config: unknown, path: string, home: string): JsonPath[] {
  const { mcpServers = {} } = recordOr(config, 'MCP configuration', path);
  const { vextal } = recordOr(mcpServers, 'MCP server map', path);
  if (vextal === undefined) return [];
  if (isOwnedLegacyMcpEntry(vextal, home)) return [['mcpServers', 'vextal']];
  throw new PathFailure('Refusing to replace an unrecognized Vextal MCP entry', path);
}

function findLegacyHooks(config: unknown, path: string, home: string): JsonPath[] {
  const { hooks = {} } = recordOr(config, 'hooks configuration', path);
  const ours: JsonPath[] = [];
  // Lets a value stay in the file, unless it mentions our wiring without having the exact form.
  // Then the whole read fails, as it can neither be removed as ours nor kept as the user's.
  function leave(value: unknown): void {
    if (mentionsOwnedWiring(value))
      throw new PathFailure('Refusing to replace an unrecognized Vextal hook entry', path);
  }
  for (const [event, groups] of Object.entries(recordOr(hooks, 'hook map', path))) {
    if (!Array.isArray(groups)) {
      leave(groups);
      continue;
    }
    for (const [index, group] of groups.entries()) {
      // The index is the group's place in the file as read, and nothing is taken out during the
      // loop. With the user's group first and ours second under `Stop`, the path is ['hooks',
      // 'Stop', 1].
      if (isOwnedLegacyHookGroup(event, group, home)) ours.push(['hooks', event, index]);
      else leave(group);
    }
  }
  return ours;
}
