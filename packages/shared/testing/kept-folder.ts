import {
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { toldInodes } from './instant-files.ts';
import { temporaryFolder } from './temporary-folder.ts';

interface KeptEntry {
  path: string;
  mode: number;
  inode: bigint;
  /** A file's bytes, or where a link leads. A folder has none. */
  contents: Buffer | string | undefined;
}

/**
 * A folder as it stood at one moment, to be laid out in its place again and again. Journals know their files by their
 * inodes, so under `instantFiles` each copy tells those of the original. That stays aside until the disposal, lest a
 * new file be given one of them.
 */
export class KeptFolder implements Disposable {
  readonly folder: string;
  readonly #aside = temporaryFolder();
  readonly #entries: KeptEntry[] = [];

  /** Takes the folder away. */
  constructor(folder: string) {
    this.folder = folder;
    renameSync(folder, join(this.#aside, 'original'));
    this.#keep('');
  }

  layOut(): void {
    const umask = process.umask(0);
    try {
      const copies = new Map<bigint, string>();
      for (const { path, mode, inode, contents } of this.#entries) {
        const twin = copies.get(inode);
        if (twin) linkSync(twin, path);
        else if (contents === undefined) mkdirSync(path, mode);
        else if (typeof contents === 'string') symlinkSync(contents, path);
        else writeFileSync(path, contents, { mode });
        copies.set(inode, path);
        toldInodes.set(lstatSync(path, { bigint: true }).ino, inode);
      }
    } finally {
      process.umask(umask);
    }
  }

  [Symbol.dispose](): void {
    rmSync(this.#aside, { recursive: true, force: true });
  }

  #keep(name: string): void {
    const original = join(this.#aside, 'original', name);
    const status = lstatSync(original, { bigint: true });
    const entry = { path: join(this.folder, name), mode: Number(status.mode) & 0o7777, inode: status.ino };
    if (status.isDirectory()) {
      this.#entries.push({ ...entry, contents: undefined });
      for (const child of readdirSync(original)) this.#keep(join(name, child));
    } else if (status.isSymbolicLink()) this.#entries.push({ ...entry, contents: readlinkSync(original) });
    else if (status.isFile()) this.#entries.push({ ...entry, contents: readFileSync(original) });
    else throw new Error(`This can be no part of a kept folder: ${original}`);
  }
}
