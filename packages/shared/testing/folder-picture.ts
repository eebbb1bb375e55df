import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../sha256.ts';

/** Every entry below a folder, by its path with "/": "folder 700", "file 600 <SHA-256>" or "link <target>". */
export type FolderPicture = Record<string, string>;

const UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;

/**
 * What two runs of one transaction must agree on: no times, no inodes, and "<id>" for a UUID in a name or the folder's
 * own path in a file. A path that matches `ignore` is left out with all below it.
 */
export function pictureOf(folder: string, ignore?: RegExp): FolderPicture {
  const picture: FolderPicture = {};
  function enter(prefix: string): void {
    for (const name of readdirSync(join(folder, prefix)).sort()) {
      const way = prefix + name;
      if (ignore?.test(way)) continue;
      const entry = describe(join(folder, way), folder);
      const key = way.replace(UUID, '<id>');
      // Two names that differ only in their ids are still two entries.
      picture[key] = [...(picture[key]?.split(' & ') ?? []), entry].sort().join(' & ');
      if (entry.startsWith('folder')) enter(`${way}/`);
    }
  }
  enter('');
  return picture;
}

function describe(path: string, root: string): string {
  const status = lstatSync(path);
  const mode = (status.mode & 0o777).toString(8);
  if (status.isSymbolicLink()) return `link ${readlinkSync(path).replace(root, '<id>')}`;
  if (!status.isFile()) return `${status.isDirectory() ? 'folder' : 'other'} ${mode}`;
  return `file ${mode} ${sha256Hex(readFileSync(path, 'latin1').replaceAll(root, '<id>'))}`;
}
