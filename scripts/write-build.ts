import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

const DAY_MS = 24 * 60 * 60_000;
const ENTRY = /^main\.js$|\.html$/;

export interface BuiltFile {
  name: string;
  contents: string | Uint8Array;
}

/**
 * Writes what was built. An app may be running from the folder, and it or an open window may load a part only later. So
 * parts are named for their contents, and a new build leaves those of the one before, and whatever is at most a day older.
 */
export async function writeBuild(folder: string, files: readonly BuiltFile[]): Promise<void> {
  const names = new Set(files.map(({ name }) => name));
  const entries = files.filter(({ name }) => ENTRY.test(name));
  // Each start writes all files, so those of the build before are as old as its entries.
  const before = Math.min(...(await Promise.all(entries.map(({ name }) => timeOf(join(folder, name))))));
  const there = new Set(await readdir(folder).catch(() => []));
  // The entries come last: where they are, the whole build is.
  for (const { name, contents } of [...files.filter((file) => !entries.includes(file)), ...entries]) {
    await replaceFile(join(folder, name), contents, { mode: 0o644, flush: false });
  }
  // A start that changes nothing is no new build.
  if (names.isSubsetOf(there)) return;
  for (const name of there.difference(names)) {
    const path = join(folder, name);
    if ((await timeOf(path)) < before - DAY_MS) await rm(path, { recursive: true, force: true });
  }
}

/** When a file was written, or 0 where there is none. */
function timeOf(path: string): Promise<number> {
  return lstat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
}
