/** What the user wants of start at login, kept in the application data folder. Only the app changes it. */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const FILE_NAME = 'autostart-state.json';

export interface AutostartIntent {
  schemaVersion: 1;
  initialized: true;
  preferredEnabled: boolean;
  updatedAt: string;
}

/** Undefined before the first run. A bad file fails: taken for a first run, it would undo the user's "off". */
export async function readAutostartIntent(folder: string): Promise<AutostartIntent | undefined> {
  const path = join(folder, FILE_NAME);
  const status = await linkStatus(path);
  if (!status) return undefined;
  if (!status.isFile()) throw new Failure(UNEXPLAINED, 'Tarrowind autostart state is not a regular file');
  const intent: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isIntent(intent)) throw new Failure(UNEXPLAINED, 'Tarrowind autostart state is invalid');
  return intent;
}

export function writeAutostartIntent(folder: string, preferredEnabled: boolean): Promise<void> {
  const updatedAt = new Date().toISOString();
  const intent: AutostartIntent = { schemaVersion: 1, initialized: true, preferredEnabled, updatedAt };
  const temporary = join(folder, `.autostart-state.${randomUUID()}.tmp`);
  return replaceFile(join(folder, FILE_NAME), `${JSON.stringify(intent, null, 2)}\n`, { temporary });
}

function isIntent(value: unknown): value is AutostartIntent {
  return (
    isRecord(value) &&
    value.schemaVersion === 1 &&
    value.initialized === true &&
    typeof value.preferredEnabled === 'boolean' &&
    typeof value.updatedAt === 'string'
  );
}
