import {
  type Dirent,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  realpathSync,
  type Stats,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { isIgnoredName } from './ignored-names.ts';

/** Nobody writes a larger source file by hand, and a dump of gigabytes would end the worker. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;

/** A package begins in the folder that holds one of these, whatever its language. */
const MANIFEST =
  /^(?:package\.json|go\.mod|pyproject\.toml|cargo\.toml|pom\.xml|build\.gradle(?:\.kts)?|requirements\.txt|gemfile|composer\.json|.+\.(?:cs|fs|vb)proj)$/i;

/** What comes with the code of others: its licence, or a form that nobody writes by hand. */
const OF_OTHERS = /(?:^|[/.-])licen[cs]e(?:\.(?:txt|md))?$|\.min\.\w+$/i;

/** A link counts as linked only while it stays inside the root; any other is "other", like a pipe or a device. */
type EntryKind = 'file' | 'folder' | 'linked file' | 'linked folder' | 'other';

export interface Walk {
  /** Names to pass over beside the ignored ones. */
  skip?: readonly string[];
  /** Folders that are not entered, by their paths. */
  without?: readonly string[];
  /** Whether to enter a folder that lies `depth` levels below the start. */
  enters?(depth: number): boolean;
}

/**
 * The scanned folder, of which each folder is listed once however many walks pass it. Paths are relative, with "/";
 * the root is "". What cannot be listed or read is absent. It works synchronously: the worker has nothing else to do.
 */
export class FolderTree {
  /** Without links, as the compiler will name it. */
  readonly root: string;
  /** Whether the root was gone when something was looked at: more than that may be missing from the scan. */
  wasAway = false;
  readonly #listings = new Map<string, ReadonlyMap<string, EntryKind>>();
  /** Whether each `vendor` holds dependencies. */
  readonly #vendors = new Map<string, boolean>();

  /** Fails for a root that is gone or closed: an empty scan would wipe what the service knows of it. */
  constructor(root: string) {
    this.root = realpathSync.native(root);
    this.#listings.set('', this.#list(''));
  }

  absolute(path: string): string {
    return join(this.root, path);
  }

  entries(folder: string): ReadonlyMap<string, EntryKind> {
    let listing = this.#listings.get(folder);
    if (!listing) {
      listing = (this.isFolder(folder) && this.#orAbsent(() => this.#list(folder))) || new Map();
      this.#listings.set(folder, listing);
    }
    return listing;
  }

  kindOf(path: string): EntryKind | undefined {
    const slash = path.lastIndexOf('/');
    return this.entries(path.slice(0, Math.max(slash, 0))).get(path.slice(slash + 1));
  }

  isFolder(path: string): boolean {
    const kind = this.kindOf(path);
    return kind === 'folder' || kind === 'linked folder';
  }

  isFile(path: string): boolean {
    const kind = this.kindOf(path);
    return kind === 'file' || kind === 'linked file';
  }

  isNestedRepository(folder: string): boolean {
    const dotGit = pathIn(folder, '.git');
    // By an empty one, Codex guards a folder of this repository while it works there.
    return this.isFolder(dotGit) ? this.entries(dotGit).size > 0 : this.kindOf(dotGit) !== undefined;
  }

  holdsManifest(folder: string): boolean {
    return this.entries(folder)
      .entries()
      .some(([name, kind]) => kind === 'file' && MANIFEST.test(name));
  }

  /** Undefined for all that `read` would not read. */
  status(path: string): Stats | undefined {
    return this.isFile(path) ? this.#orAbsent(() => readableStatus(this.absolute(path))) : undefined;
  }

  read(path: string): string | undefined {
    return this.status(path) && this.#orAbsent(() => readFileSync(this.absolute(path), 'utf8'));
  }

  /** The text of the first of these files of a folder that can be read. */
  readFirst(folder: string, names: readonly string[]): string | undefined {
    return names
      .values()
      .map((name) => this.read(pathIn(folder, name)))
      .find((text) => text !== undefined);
  }

  /** The files below a folder, depth first, found only as far as they are asked for. */
  *files(folder: string, walk: Walk = {}, depth = 1): Generator<string, undefined> {
    for (const [name, kind] of this.entries(folder)) {
      if (isIgnoredName(name) || walk.skip?.includes(name)) continue;
      const path = pathIn(folder, name);
      if (kind === 'file' || kind === 'linked file') yield path;
      if (kind !== 'folder' || walk.enters?.(depth) === false || walk.without?.includes(path)) continue;
      if (this.isNestedRepository(path) || this.#holdsDependencies(path)) continue;
      yield* this.files(path, walk, depth + 1);
    }
  }

  /** Whether a file lies in a folder that a walk passes over, since it holds the code of others. */
  isDependency(path: string): boolean {
    return path
      .matchAll(/(?:^|\/)vendor(?=\/)/g)
      .some(({ 0: found, index }) => this.#holdsDependencies(path.slice(0, index + found.length)));
  }

  /** Go, PHP, Ruby and Rust keep them in a package's `vendor`. Further in, it may be what a shop has for its vendors. */
  #holdsDependencies(folder: string): boolean {
    if (nameOf(folder) !== 'vendor') return false;
    const known = this.#vendors.get(folder);
    if (known !== undefined) return known;
    const parent = folder.slice(0, -'/vendor'.length);
    const holds =
      parent === '' || this.holdsManifest(parent) || this.files(folder).some((path) => OF_OTHERS.test(path));
    this.#vendors.set(folder, holds);
    return holds;
  }

  #orAbsent<T>(look: () => T): T | undefined {
    const found = orAbsent(look);
    if (found === undefined) this.wasAway ||= !existsSync(this.root);
    return found;
  }

  #list(folder: string): Map<string, EntryKind> {
    const entries = readdirSync(this.absolute(folder), { withFileTypes: true });
    return new Map(entries.map((entry) => [entry.name, this.#kindOfEntry(entry)]));
  }

  #kindOfEntry(entry: Dirent): EntryKind {
    const path = join(entry.parentPath, entry.name);
    // Windows also lists as a link what OneDrive keeps.
    const itself = entry.isSymbolicLink() ? orAbsent(() => lstatSync(path)) : entry;
    if (itself?.isFile()) return 'file';
    if (itself?.isDirectory()) return 'folder';
    const target = itself?.isSymbolicLink() && orAbsent(() => realpathSync.native(path));
    const status = target && isSameOrInside(target, this.root) ? orAbsent(() => statSync(target)) : undefined;
    if (status?.isFile()) return 'linked file';
    return status?.isDirectory() ? 'linked folder' : 'other';
  }
}

/** The status of a regular file of a sane size: reading a pipe or a device would never end. */
export function readableStatus(absolutePath: string): Stats | undefined {
  const status = orAbsent(() => statSync(absolutePath, { throwIfNoEntry: false }));
  return status?.isFile() && status.size <= MAX_FILE_BYTES ? status : undefined;
}

export function pathIn(folder: string, name: string): string {
  return folder ? `${folder}/${name}` : name;
}

export function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

/** From the last dot of the name, as it is spelled; empty for a name that only begins with one. */
export function extensionOf(path: string): string {
  const dot = path.lastIndexOf('.');
  return dot > path.lastIndexOf('/') + 1 ? path.slice(dot) : '';
}

function orAbsent<T>(look: () => T): T | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}
