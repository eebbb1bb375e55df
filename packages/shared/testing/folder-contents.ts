import { mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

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
  function enter(prefix: string): void {
    for (const entry of readdirSync(join(folder, prefix), { withFileTypes: true })) {
      const name = join(prefix, entry.name);
      if (entry.isDirectory()) enter(name);
      if (ignore?.test(name)) continue;
      if (entry.isFile()) files[name] = readFileSync(join(folder, name), 'utf8');
      if (entry.isSymbolicLink()) files[name] = `-> ${readlinkSync(join(folder, name))}`;
    }
  }
  enter('');
  return files;
}
