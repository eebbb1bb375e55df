/** Codex is inspected every few minutes and has something to recover almost never; this tells which, and loads little. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { BACKUPS_SEGMENTS, RECORD_NAME } from './cache/record.ts';

export const LEGACY_JOURNAL_FOLDER = ['.config', 'vextal'];
export const LEGACY_JOURNAL_NAME = '.codex-tarrowind-legacy-migration.json';

/** False only if neither an update's record nor a migration's journal is there, nor any file on its way to being one. */
export async function mayHaveUnfinishedWork(home: string): Promise<boolean> {
  const holds = (folder: string[], name: string) =>
    readdir(join(home, ...folder)).then(
      (names) => names.some((found) => found.includes(name)),
      (error) => errorCode(error) !== 'ENOENT',
    );
  return (await holds(BACKUPS_SEGMENTS, RECORD_NAME)) || holds(LEGACY_JOURNAL_FOLDER, LEGACY_JOURNAL_NAME);
}
