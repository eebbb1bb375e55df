/*
 * Keeps the user's choice on automatic downloads in a small JSON file. Reading checks type, size
 * and exact shape before the value is used, and turns a failure into an answer instead of an
 * error. Writing passes its errors on, which lets the caller take back the choice it has shown.
 */
import { readFile, stat } from 'node:fs/promises';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

const MAX_BYTES = 16 * 1024;

interface AppUpdateSettings {
  schemaVersion: 1;
  automaticDownload: boolean;
}

/** Whether updates download by themselves: yes until the user has chosen, no when their choice cannot be read. */
export async function readAppUpdateSettings(path: string, log: Logger): Promise<boolean> {
  try {
    const status = await stat(path);
    // Checked before reading, so an oversized file is not loaded into memory; 16 KiB is far more
    // than the one short line written below.
    if (!status.isFile() || status.size === 0 || status.size > MAX_BYTES) {
      throw new Failure(UNEXPLAINED, 'settings file has an invalid type or size');
    }
    const settings: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (!isSettings(settings)) throw new Failure(UNEXPLAINED, 'settings file has an unsupported shape');
    return settings.automaticDownload;
  } catch (error) {
    // A missing file means that nothing has been chosen yet. Other errors, bad JSON included, give
    // false, so a damaged "off" does not turn downloads on.
    if (errorCode(error) === 'ENOENT') return true;
    log.debug(`app update settings ignored: ${errorMessage(error)}`);
    return false;
  }
}

export function writeAppUpdateSettings(path: string, automaticDownload: boolean): Promise<void> {
  const settings: AppUpdateSettings = { schemaVersion: 1, automaticDownload };
  return replaceFile(path, `${JSON.stringify(settings)}\n`);
}

/**
 * An unknown key or another schemaVersion is refused, so a new field must be added here and to the
 * writer together.
 */
function isSettings(value: unknown): value is AppUpdateSettings {
  return (
    isRecord(value) &&
    hasExactKeys(value, ['schemaVersion', 'automaticDownload']) &&
    value.schemaVersion === 1 &&
    typeof value.automaticDownload === 'boolean'
  );
}
