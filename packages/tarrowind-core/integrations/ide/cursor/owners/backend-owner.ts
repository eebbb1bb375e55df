/** Whether Cursor's own marketplace has our plugin installed, by the record in its global state. */
import { isAbsolute, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';

export type BackendOwnership = 'active' | 'inactive' | 'unknown';

type Computer = Pick<IntegrationSession, 'home' | 'platform' | 'env'>;

// The database can be gigabytes and the query holds the event loop. A range goes by the index, where LIKE reads it all.
const INSTALLED_IDS = `SELECT value FROM ItemTable
  WHERE key >= 'cursor.plugins.installedIds.' AND key < 'cursor.plugins.installedIds/'`;

// Cursor locks the database whenever it writes, and a change that met such a moment would be rolled back for it. We wait
// ourselves, since SQLite would hold the event loop meanwhile.
const TRIES_WHILE_LOCKED = 8;
const LOCKED_PAUSE_MS = 50;
const SQLITE_BUSY = 5;

/** Never fails. */
export async function readCursorBackendOwnership(computer: Computer): Promise<BackendOwnership> {
  const path = join(settingsFolder(computer), 'Cursor', 'User', 'globalStorage', 'state.vscdb');
  for (let tries = 1; ; tries++) {
    try {
      return await readDatabase(path);
    } catch (error) {
      const isLocked = isRecord(error) && error.errcode === SQLITE_BUSY;
      if (!isLocked || tries === TRIES_WHILE_LOCKED) return 'unknown';
      await sleep(LOCKED_PAUSE_MS);
    }
  }
}

async function readDatabase(path: string): Promise<BackendOwnership> {
  if (!(await linkStatus(path))?.isFile()) return 'unknown';
  const { DatabaseSync } = await import('node:sqlite');
  using database = new DatabaseSync(path, { readOnly: true });
  for (const { value } of database.prepare(INSTALLED_IDS).all()) {
    const installed = typeof value === 'string' && parseJson(value);
    if (!Array.isArray(installed)) return 'unknown';
    if (installed.some(isOurPlugin)) return 'active';
  }
  return 'inactive';
}

export async function assertBackendOwnerActive(computer: Computer, refusal: string): Promise<void> {
  if ((await readCursorBackendOwnership(computer)) !== 'active') throw new Error(refusal);
}

function isOurPlugin(entry: unknown): boolean {
  if (!isRecord(entry) || String(entry.id) !== buildSettings.cursorMarketplacePluginId) return false;
  return Array.isArray(entry.sources) && entry.sources.some((source) => ['user', 'team', 'project'].includes(source));
}

function settingsFolder({ home, platform, env }: Computer): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  const [named, usual] = platform === 'win32' ? [env.APPDATA, 'AppData/Roaming'] : [env.XDG_CONFIG_HOME, '.config'];
  return named && isAbsolute(named) ? named : join(home, usual);
}
