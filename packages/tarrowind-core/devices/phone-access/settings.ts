/** The folders in which the web and phone clients may work. This is all of phone access that every start loads. */
import { realpath } from 'node:fs/promises';
import type { RemoteControlSettings } from '@tarrowind/shared/app-records/remote-control.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';

export const MAX_FOLDERS = 100;
const MAX_FILE_BYTES = 8192;

const settingsPath = () => userConfigPath('remote-control.json');

/** Never fails: a file that is anything but plainly on reads as off. */
export async function readRemoteControlSettings(): Promise<RemoteControlSettings> {
  const file = await readBoundedFileNoFollow(settingsPath(), MAX_FILE_BYTES);
  const stored = file.kind === 'ok' ? parseJson(file.text) : undefined;
  const listed = isRecord(stored) && stored.enabled === true ? stored.workspace_roots : undefined;
  const roots = Array.isArray(listed) ? listed.filter(isAbsolutePath).slice(0, MAX_FOLDERS) : [];
  return { enabled: roots.length > 0, workspace_roots: roots };
}

export async function writeRemoteControlSettings({ enabled, workspace_roots }: RemoteControlSettings): Promise<void> {
  const roots = [...new Set(workspace_roots)];
  const text = `${JSON.stringify({ enabled: enabled && roots.length > 0, workspace_roots: roots }, null, 2)}\n`;
  // A file too long to be read would end phone access in every folder.
  if (roots.length > MAX_FOLDERS || !roots.every(isAbsolutePath) || Buffer.byteLength(text) > MAX_FILE_BYTES) {
    throw new Failure(projectFailures.phoneFoldersFull, 'Invalid remote project folders.');
  }
  await replaceFile(settingsPath(), text).catch((cause) => {
    throw new Failure(sentenceOf(cause) ?? projectFailures.phoneNotSaved, errorMessage(cause), { cause });
  });
}

export async function remoteControlEnabled(): Promise<boolean> {
  return (await readRemoteControlSettings()).enabled;
}

/** Whether this very folder is allowed; one below an allowed folder is not. Never fails. */
export async function remoteReportingAllowed(folder: string): Promise<boolean> {
  const { enabled, workspace_roots } = await readRemoteControlSettings();
  if (!enabled) return false;
  const real = await realFolder(folder);
  if (real === undefined) return false;
  // They were stored by their real paths, so the others matter only where one has become a link since.
  return workspace_roots.includes(real) || (await Promise.all(workspace_roots.map(realFolder))).includes(real);
}

/** Undefined also on a silent drive. */
export async function realFolder(path: unknown): Promise<string | undefined> {
  if (!isAbsolutePath(path) || !(await driveAnswers(path))) return undefined;
  return realpath(path).catch(() => undefined);
}
