import { mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

/** Files by their path below a folder, with their text. */
export type FolderContents = Record<string, string>;

/** Writes files below a folder, with the folders they need. */
export function writeFiles(folder: string, files: FolderContents): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/** Every file below a folder, but for those whose path matches `ignore`. A symbolic link reads as "-> target". */
export function readFiles(folder: string, ignore?: RegExp): FolderContents {
  const files: FolderContents = {};
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path);
    if (ignore?.test(name)) continue;
    if (entry.isFile()) files[name] = readFileSync(path, 'utf8');
    if (entry.isSymbolicLink()) files[name] = `-> ${readlinkSync(path)}`;
  }
  return files;
}
