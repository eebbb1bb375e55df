/** Where Cursor keeps what it imported of the Claude Code plugin. All paths are from the home, joined by "/". */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { UUID_V4 } from '../../../files/home-paths.ts';
import type { LegacyDirectoryEntry } from './legacy-entries.ts';

export const RETIRED_CACHE_ROOT = '.cursor/plugins/cache/vextal-ai/vextal';
export const RETIRED_REGISTRATION_ROOT = `.cursor/plugins/marketplaces/${buildSettings.pluginCodeHost}/vextal-ai/vextal-claude-plugin`;

const REVISION = '[0-9a-f]{40}';
const HOLD = `\\.vextal-tarrowind-hold-${UUID_V4}-\\d+`;
const CACHE = RETIRED_CACHE_ROOT.replaceAll('.', '\\.');
const REGISTRATION = RETIRED_REGISTRATION_ROOT.replaceAll('.', '\\.');

const REVISION_NAME = new RegExp(`^${REVISION}$`);
const IMPORT = new RegExp(`^(?:${CACHE}/${REVISION}|${REGISTRATION}/${REVISION}/vextal)$`);
const HOLDING = new RegExp(`^(?:${CACHE}/\\.${REVISION}|${REGISTRATION}/${REVISION}/\\.vextal)${HOLD}$`);

export const isRevisionName = (name: string) => REVISION_NAME.test(name);
export const isRetiredImportPath = (path: string) => IMPORT.test(path);
export const isRetiredImportHoldingPath = (path: string) => HOLDING.test(path);

export function retiredImportPaths(snapshot: { directories: readonly LegacyDirectoryEntry[] }): string[] {
  const paths = snapshot.directories.map(({ relativeHomePath }) => relativeHomePath);
  return paths.filter(isRetiredImportPath).sort();
}

export function assertHoldingAllowList(paths: readonly string[]): void {
  if (!paths.every(isRetiredImportHoldingPath)) {
    throw new Error('retired Cursor plugin import holding allowlist is invalid');
  }
}
