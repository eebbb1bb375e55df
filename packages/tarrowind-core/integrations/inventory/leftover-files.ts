/**
 * What remains of our plugin in an agent's folders, for when its program is gone and cannot be asked. All is only read, so
 * links are followed.
 */
import { opendir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord, parseAgentSettings } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../files/bounded-reads.ts';
import { followInHome, realPathOrNull } from '../files/home-paths.ts';
import { mentionsLegacyCodexCache } from './legacy-cache-paths.ts';
import { PLUGIN_IDS } from './plugin-records.ts';

const MAX_ENTRIES = 512;
/** A table of `config.toml`. Its hooks' approvals have the plugin's name too, and outlast it. */
const REGISTERED_IN_CODEX = new RegExp(`^\\s*\\[plugins\\.["']${PLUGIN_IDS.codex}["']\\]`, 'm');

/** An entry that disables the plugin counts too. */
export async function claudeSettingsListProductPlugin(home: string): Promise<boolean> {
  const label = 'Claude Code settings';
  const path = await realPathOrNull(join(home, '.claude', 'settings.json'));
  if (!path) return false;
  if (!(await linkStatus(path))?.isFile()) throw new Error('Claude Code settings are not a safe regular file');
  const settings = await readSafeTextFile(path, MAX_METADATA_BYTES, label)
    .then(parseAgentSettings)
    .catch((cause) => {
      throw new Error(`Claude Code settings could not be safely inspected: ${errorMessage(cause)}`, { cause });
    });
  if (!isRecord(settings)) throw new Error('Claude Code settings must be an object');
  if (settings.enabledPlugins === undefined) return false;
  if (!isRecord(settings.enabledPlugins)) throw new Error('Claude Code enabledPlugins settings are invalid');
  return Object.hasOwn(settings.enabledPlugins, PLUGIN_IDS['claude-code']);
}

/** Claude Code keeps the folder of a version that it has removed, and marks it; such a one is not at work. */
export async function claudeCacheHasLiveVersion(home: string): Promise<boolean> {
  const segments = ['.claude', 'plugins', 'cache', 'vextal-ai', 'vextal'];
  for (const entry of await listFolder(home, segments, 'Claude Code Vextal plugin cache')) {
    if (!entry.isDirectory() || !(await linkStatus(join(entry.parentPath, entry.name, '.orphaned_at')))) return true;
  }
  return false;
}

export async function directoryHasEntries(home: string, segments: readonly string[], label: string): Promise<boolean> {
  return (await listFolder(home, segments, label)).length > 0;
}

async function listFolder(home: string, segments: readonly string[], label: string) {
  const folder = await followInHome(await realpath(home), join(home, ...segments), label);
  const seen = folder && (await linkStatus(folder));
  if (!seen) return [];
  if (!seen.isDirectory()) throw new Error(`${label} is not a safe directory`);
  const entries = [];
  for await (const entry of await opendir(folder)) {
    if (entries.push(entry) > MAX_ENTRIES) throw new Error(`${label} is unexpectedly large`);
  }
  const now = await linkStatus(folder);
  if (!now?.isDirectory() || !isSameFile(now, seen)) throw new Error(`${label} changed while it was being inspected`);
  return entries;
}

/**
 * An entry of the plugin counts as much. Versions in its cache prove nothing: they stay when it goes, for the tasks that
 * began before.
 */
export async function codexConfigMentionsLegacyCache(realHome: string, segments: readonly string[]): Promise<boolean> {
  const codexHome = join(realHome, ...segments);
  for (const name of ['config.toml', 'hooks.json']) {
    const path = await realPathOrNull(join(codexHome, name));
    const status = path && (await linkStatus(path));
    if (!status || (status.isFile() && status.size === 0n)) continue;
    const text = await readSafeTextFile(path, MAX_METADATA_BYTES, `Codex ${name}`);
    if (mentionsLegacyCodexCache(text, codexHome) || REGISTERED_IN_CODEX.test(text)) return true;
  }
  return false;
}
