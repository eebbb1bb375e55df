/** Stored runs hold a project's knowledge: whatever is touched here is first closed to everyone but its owner. */
import { readdir, readFile } from 'node:fs/promises';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';

/** The names of run files and markers. Those of temporary files differ. */
export const RECORD_NAME = /^[0-9a-f-]+\.json$/i;

const beingProtected = new Map<string, Promise<void>>();

/** Takes the folders outermost first. Those that are missing will be made private. */
export async function protectFolders(...folders: string[]): Promise<void> {
  try {
    for (const folder of folders) await protectFolder(folder);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

/** All runs pass through the same few folders; those that come at the same time share one call. */
function protectFolder(folder: string): Promise<void> {
  const call = beingProtected.get(folder) ?? setMode(folder, 0o700).finally(() => beingProtected.delete(folder));
  beingProtected.set(folder, call);
  return call;
}

/** The names of the given form in a folder; none when it is missing. */
export async function listPrivateFolder(folder: string, form: RegExp): Promise<string[]> {
  try {
    await protectFolder(folder);
    return (await readdir(folder)).filter((name) => form.test(name));
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

/**
 * The record in a file for as long as it lives. A file whose record has expired is deleted. So is one that cannot be
 * read or that `check` throws on, and then this fails with the reason.
 */
export async function readUnexpired<Stored extends { expires_at: number }>(
  path: string,
  check: (value: unknown) => Stored,
): Promise<Stored | undefined> {
  const discard = () => removeFile(path).catch(() => {});
  try {
    await setMode(path, 0o600);
    const stored = check(JSON.parse(await readFile(path, 'utf8')));
    if (stored.expires_at > Date.now()) return stored;
  } catch (error) {
    if (isMissing(error)) return undefined;
    await discard();
    throw error;
  }
  await discard();
  return undefined;
}

function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT';
}
