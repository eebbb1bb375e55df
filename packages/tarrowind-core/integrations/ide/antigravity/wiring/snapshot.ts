/** All legacy wiring of Antigravity as it is at the preview. What is not exactly ours stops the plan. */
import { randomUUID } from 'node:crypto';
import { lstat, realpath } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { telling } from '../../../failures.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import { namePath } from '../../../files/path-failure.ts';
import { BACKUP_ROOT } from '../legacy/journal-place.ts';
import { LEGACY_FILES, type LegacyConfigFile, readLegacyAntigravityConfig } from './config-files.ts';
import { LEGACY_DIRECTORIES, type LegacyDirectory, readLegacyAntigravityDirectory } from './owned-folders.ts';

export interface AntigravityLegacySnapshot {
  /** Also that of the transaction and its backup. */
  id: string;
  realHome: string;
  files: readonly LegacyConfigFile[];
  directories: readonly LegacyDirectory[];
}

/** Undefined when there is none. Only reads. */
export async function prepareAntigravityLegacyWiring(home: string): Promise<AntigravityLegacySnapshot | undefined> {
  const realHome = await realpath(home);
  if (!(await lstat(realHome)).isDirectory()) throw new Error('Antigravity legacy home is unsafe');
  const files: LegacyConfigFile[] = [];
  const directories: LegacyDirectory[] = [];
  for (const path of LEGACY_FILES) {
    const sentence = settingsInTheWay.of({ agent: 'Antigravity', file: basename(path) });
    const file = await readLegacyAntigravityConfig(realHome, path, resolve(home))
      .catch(namePath(join(realHome, path)))
      .catch(telling(sentence));
    if (file) files.push(file);
  }
  for (const path of LEGACY_DIRECTORIES) {
    const directory = await readLegacyAntigravityDirectory(realHome, path);
    if (directory) directories.push(directory);
  }
  if (files.length + directories.length === 0) return undefined;
  // A backup that cannot be written is better known before anything moves.
  await resolveHomeDirectory(realHome, BACKUP_ROOT, false, 'Antigravity legacy backup');
  return { id: randomUUID(), realHome, files, directories };
}
