/** The one exact record of our plugin in the list of Claude Code or Codex: what a removal or migration relies on. */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';
import { isStrictVersion } from '../versions.ts';
import { fingerprintJson } from './fingerprint-json.ts';
import { parseJsonLenient, searchJson } from './lenient-json.ts';
import {
  enabledFlag,
  firstStringField,
  installedFlag,
  type ListedRecord,
  NOT_INSTALLED,
  preferUserScope,
  statusOf,
  versionOf,
} from './record-fields.ts';

/**
 * The part after the `@` is the marketplace, which differs between the two agents. The search for
 * leftovers uses these ids too, and puts the one for Codex unescaped into a regular expression, so
 * a character with a special meaning there would change what it matches.
 */
export const PLUGIN_IDS = { 'claude-code': 'vextal@vextal-ai', codex: 'vextal@vextal' } as const;

export interface InstalledPluginRecord {
  pluginId: string;
  version: string;
  /** Equal in two readings only if the agent reports the same installation in both. */
  fingerprint: string;
  /** Claude Code alone reports one. */
  installPath: string | null;
}

/** The records in a parsed list that have our plugin's exact id and don't say that it is not installed. */
export function findProductPluginRecords(host: MarketplaceHostId, list: unknown): ListedRecord[] {
  const idField = host === 'codex' ? 'pluginId' : 'id';
  // The search goes to any depth but not into a record that it has taken, so a copy nested in a
  // match is not counted as a second one.
  const exact = searchJson(list, (value) =>
    isRecord(value) && value[idField] === PLUGIN_IDS[host] ? value : undefined,
  );
  // Only an outright `false` drops a record; one that says nothing stays. Dropping comes before
  // the choice by scope, so a user's record that is not installed cannot displace another that is.
  return preferUserScope([...exact].filter((record) => installedFlag(record) !== false));
}

export function readNativePluginInventory(host: MarketplaceHostId, output: string): InstalledPluginRecord {
  const list = parseJsonLenient(output);
  if (list === undefined) throw new Error(`The ${host} plugin inventory was not valid JSON`);
  // Two are enough to tell none, one and several apart.
  const [record, another] = findProductPluginRecords(host, list);
  if (!record) {
    const text = 'The exact Vextal plugin installed by Tarrowind is not present';
    // This case alone carries a failure specific to the agent; the other refusals here are plain
    // errors.
    throw new Failure(agentFailures[host].notInstalled, text);
  }
  if (another) throw new Error('Multiple installed records matched the exact Vextal plugin identity');
  const version = versionOf(record);
  if (!isStrictVersion(version)) throw new Error('The installed Vextal plugin has no safe semantic version');

  const pluginId = PLUGIN_IDS[host];
  const origin = host === 'codex' ? originInCodex(record) : originInClaudeCode(record);
  // The fingerprint covers the id, the version and the origin only. Switching the plugin off, for
  // example, leaves it unchanged.
  return {
    pluginId,
    version,
    fingerprint: fingerprintJson({ pluginId, version, ...origin }),
    installPath: 'installPath' in origin ? origin.installPath : null,
  };
}

function originInClaudeCode(record: ListedRecord): { scope: string; installPath: string } {
  const scope = firstStringField(record, 'scope');
  // A record of another scope gets this far only when there is none of the user's.
  if (scope !== 'user') throw new Error('Tarrowind removes only the user-scoped Claude Code Vextal plugin');
  const installPath = firstStringField(record, 'installPath', 'install_path', 'path');
  if (!installPath) throw new Error('Claude Code did not report the installed Vextal plugin path');
  return { scope, installPath };
}

function originInCodex(record: ListedRecord): { marketplaceName: string; source: unknown; marketplaceSource: unknown } {
  const marketplaceName = firstStringField(record, 'marketplaceName', 'marketplace_name', 'marketplace');
  if (marketplaceName !== 'vextal') throw new Error('Codex did not report Vextal under the canonical marketplace name');
  // Any shape of source will do, as it is only fingerprinted. `marketplaceSource` may be absent
  // and then enters the fingerprint as null.
  if (record.source === undefined) throw new Error('Codex did not report the installed Vextal plugin source');
  return { marketplaceName, source: record.source, marketplaceSource: record.marketplaceSource };
}

/** As `readNativePluginInventory`, but Codex must say outright that the plugin is installed and enabled. */
export function readCodexPluginInventory(output: string): InstalledPluginRecord {
  const list = parseJsonLenient(output);
  if (list === undefined) throw new Error('The Codex plugin inventory was not valid JSON');
  const [record, another] = findProductPluginRecords('codex', list);
  if (!record) throw new Error('The exact native vextal@vextal plugin is not installed');
  if (another) throw new Error('Codex reported multiple installed vextal@vextal plugin records');
  const status = statusOf(record);
  // A record without an `installed` flag passes the search above, so the flag is asked for again
  // here. The status is checked as well, because it may contradict the flags.
  if (
    !installedFlag(record) ||
    !enabledFlag(record) ||
    /disabled|inactive/i.test(status) ||
    NOT_INSTALLED.test(status)
  ) {
    throw new Error('The exact native vextal@vextal plugin is not installed and enabled');
  }
  // Reads the same output again, so the checks of version and origin apply here too and the
  // fingerprint is built in one place.
  return readNativePluginInventory('codex', output);
}
