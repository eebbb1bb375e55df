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
import { join, relative } from 'node:path';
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
 * inodes, so under `instantFiles` each copy tells those of the original.
 */
export class FolderCopy implements Disposable {
  readonly folder: string;
  readonly #entries: KeptEntry[] = [];

  constructor(folder: string, original = folder) {
    this.folder = folder;
    this.#keep(original, '');
  }

  /** The paths of its files and links. */
  get names(): string[] {
    return this.#entries.flatMap(({ path, contents }) => (contents === undefined ? [] : relative(this.folder, path)));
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

  /** A copy is only in memory. */
  [Symbol.dispose](): void {}

  #keep(root: string, name: string): void {
    const original = join(root, name);
    const status = lstatSync(original, { bigint: true });
    const inode = toldInodes.get(status.ino) ?? status.ino;
    const entry = { path: join(this.folder, name), mode: Number(status.mode) & 0o7777, inode };
    if (status.isDirectory()) {
      this.#entries.push({ ...entry, contents: undefined });
      for (const child of readdirSync(original)) this.#keep(root, join(name, child));
    } else if (status.isSymbolicLink()) this.#entries.push({ ...entry, contents: readlinkSync(original) });
    else if (status.isFile()) this.#entries.push({ ...entry, contents: readFileSync(original) });
    else throw new Error(`This can be no part of a kept folder: ${original}`);
  }
}

/** Takes the folder away, and keeps it aside until the disposal, lest a new file be given one of its inodes. */
export class KeptFolder extends FolderCopy {
  readonly #aside: string;

  constructor(folder: string) {
    const aside = temporaryFolder();
    renameSync(folder, join(aside, 'original'));
    super(folder, join(aside, 'original'));
    this.#aside = aside;
  }

  override [Symbol.dispose](): void {
    rmSync(this.#aside, { recursive: true, force: true });
  }
}
