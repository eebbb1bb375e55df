/** The facts in one record of an agent's list of plugins, under each of the names that agents give them. */
import { extractSemver } from '../versions.ts';

export type ListedRecord = Record<string, unknown>;

export const NOT_INSTALLED = /uninstalled|not[- ]?installed/i;

export function firstStringField(record: ListedRecord, ...keys: string[]): string | undefined {
  const value = keys.map((key) => record[key]).find((field) => typeof field === 'string' || typeof field === 'number');
  return value?.toString();
}

function firstBooleanField(record: ListedRecord, ...keys: string[]): boolean | undefined {
  for (const value of keys.map((key) => record[key])) {
    if (value === true || value === 1 || value === 'true') return true;
    if (value === false || value === 0 || value === 'false') return false;
  }
  return undefined;
}

export const installedFlag = (record: ListedRecord) =>
  firstBooleanField(record, 'installed', 'isInstalled', 'is_installed');

export const enabledFlag = (record: ListedRecord) =>
  firstBooleanField(record, 'enabled', 'isEnabled', 'is_enabled', 'active');

export const statusOf = (record: ListedRecord) => firstStringField(record, 'status', 'state') ?? '';

export function versionOf(record: ListedRecord): string | null {
  const keys = ['version', 'installedVersion', 'installed_version', 'currentVersion', 'current_version'];
  return extractSemver(firstStringField(record, ...keys) ?? '');
}

/** An installation for some project is the user's own affair: our commands can neither update nor remove it. */
export function isForProject({ scope }: ListedRecord): boolean {
  return scope === 'project' || scope === 'local';
}

/** Claude Code lists a plugin once for each scope that has it. The user's own is the one that we manage. */
export function preferUserScope(records: ListedRecord[]): ListedRecord[] {
  const ofUser = records.filter((record) => record.scope === 'user');
  return ofUser.length > 0 ? ofUser : records;
}
