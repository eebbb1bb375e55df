/** The file by which a retired import says that it has been made to run our own plugin, and in which version. */
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../../../files/bounded-reads.ts';
import { isStrictVersion } from '../../../versions.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME } from '../../managed-roots.ts';
import type { LegacyDirectoryEntry } from './legacy-entries.ts';

export const OVERLAY_MARKER = '.vextal-tarrowind-overlay.json';

/** Named while the other files are being written: the import is still known for ours, and its overlay for stale. */
export const UNFINISHED_OVERLAY_VERSION = '0.0.0';

const CONSTANTS = {
  schemaVersion: 1,
  backendPluginId: buildSettings.cursorMarketplacePluginId,
  localPluginRelativeHome: CURSOR_PLUGIN_RELATIVE_HOME,
};

export const overlayMarker = (targetVersion: string) => ({ ...CONSTANTS, targetVersion });

/** The version that an import's marker names; undefined unless it has a valid one. */
export async function readOverlayVersion(directory: string): Promise<string | undefined> {
  return versionIn((await readTextWithIdentity(join(directory, OVERLAY_MARKER), MAX_METADATA_BYTES))?.text);
}

export function cursorOverlayFilesMatch(directories: readonly LegacyDirectoryEntry[], version: string | null): boolean {
  return directories.every(({ files }) => {
    const marker = files.find(({ relativePath }) => relativePath === OVERLAY_MARKER);
    return versionIn(marker?.original.toString()) === version;
  });
}

function versionIn(text = ''): string | undefined {
  const marker = parseJson(text);
  if (!isRecord(marker) || Object.entries(CONSTANTS).some(([key, value]) => marker[key] !== value)) return undefined;
  return isStrictVersion(marker.targetVersion) ? marker.targetVersion : undefined;
}
