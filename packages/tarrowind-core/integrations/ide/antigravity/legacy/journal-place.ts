/** Where the migration's journal and backups lie. */
import { join } from 'node:path';
import { resolveAntigravityLegacyPath, resolveHomeDirectory } from '../../../files/home-paths.ts';

export const BACKUP_ROOT = ['.gemini', 'config', 'vextal-tarrowind-backups'];

const RELATIVE_HOME = [...BACKUP_ROOT, '.antigravity-tarrowind-transaction.json'].join('/');

export const journalPath = (realHome: string) => join(realHome, RELATIVE_HOME);

/** Null when there is no journal. Fails if a link lies on the way. */
export const journalStatus = (realHome: string) => resolveAntigravityLegacyPath(realHome, RELATIVE_HOME);

export function transactionFolder(home: string, create: boolean): Promise<string> {
  return resolveHomeDirectory(home, BACKUP_ROOT, create, 'Antigravity transaction journal');
}
