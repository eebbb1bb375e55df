/** Hears of what comes, changes and goes below a folder, also once the folder was away or was made anew. */
import { type BigIntStats, type FSWatcher, lstatSync, readdirSync, statSync, watch } from 'node:fs';
import { extname, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { isSameFolder } from '@tarrowind/shared/files/link-status.ts';

/**
 * Whether the system itself watches all that lies below a folder. Elsewhere each folder gets a watch of its own: Node's
 * goes deaf in a folder that is made anew, and fails at one that it may not read, such as a database's.
 */
const SEES_WHOLE_TREES = process.platform === 'darwin' || process.platform === 'win32';
/** The system has only so many watches to give, and the person's editor needs them too. */
const MOST_FOLDERS = 10_000;
/** No scan starts within minutes of a change, so until then nothing is missed. */
const RENEWED_AFTER_MS = 60_000;

interface Listener {
  /** Whether to pass over whatever has this name, and all below it. */
  ignores(name: string): boolean;
  /** @param path from the root; empty when anything below it may have changed */
  onEvent(path: string, mayBeFolder: boolean): void;
  /** Told once, however long the folder cannot be watched. */
  onFailure(error: unknown): void;
}

export class TreeWatch {
  readonly #root: string;
  readonly #listener: Listener;
  /** By path from the root. */
  readonly #watchers = new Map<string, FSWatcher>();
  /** The root as it was last watched. */
  #watched: BigIntStats | undefined;
  #isDeaf = false;
  #renewal: NodeJS.Timeout | undefined;

  constructor(root: string, listener: Listener) {
    this.#root = root;
    this.#listener = listener;
    this.#renew();
  }

  close(): void {
    clearTimeout(this.#renewal);
    this.#renewal = undefined;
    for (const folder of this.#watchers.keys()) this.#unwatch(folder);
  }

  #renew(): void {
    this.#renewal = undefined;
    const previous = [...this.#watchers];
    try {
      const root = statSync(this.#root, { bigint: true });
      this.#follow('');
      const hasGap = this.#isDeaf || (this.#watched !== undefined && !isSameFolder(root, this.#watched));
      this.#isDeaf = false;
      this.#watched = root;
      if (hasGap) this.#listener.onEvent('', true);
      // What has no new watch by now was moved or removed.
      for (const [folder, watcher] of previous) if (this.#watchers.get(folder) === watcher) this.#unwatch(folder);
    } catch (error) {
      this.#fail(error);
    }
  }

  #renewLater(): void {
    this.#renewal ??= setTimeout(() => this.#renew(), RENEWED_AFTER_MS);
  }

  #fail(error: unknown): void {
    this.close();
    if (!this.#isDeaf) this.#listener.onFailure(error);
    this.#isDeaf = true;
    // At the system's limit, each try would take the last watches from the person's other programs.
    if (errorCode(error) !== 'ENOSPC') this.#renewLater();
  }

  /** With the folders in it, level by level: of too many, the deepest are left out. */
  #follow(top: string): void {
    const found = [top];
    for (const folder of found) {
      if (this.#watchers.size >= MOST_FOLDERS && !this.#watchers.has(folder)) continue;
      try {
        this.#watch(folder);
        if (SEES_WHOLE_TREES) return;
        for (const entry of readdirSync(join(this.#root, folder), { withFileTypes: true })) {
          if (entry.isDirectory() && !this.#listener.ignores(entry.name)) found.push(join(folder, entry.name));
        }
      } catch (error) {
        // One that is gone again or may not be read is left out.
        if (folder === top || errorCode(error) === 'ENOSPC') throw error;
      }
    }
  }

  #watch(folder: string): void {
    const watcher = watch(join(this.#root, folder), { recursive: SEES_WHOLE_TREES }, (kind, name) => {
      // Windows gives no name when there was too much to tell.
      if (name) this.#take(join(folder, name), kind === 'rename');
      else this.#listener.onEvent('', true);
    });
    watcher.on('error', (error) => this.#fail(error));
    // Only now, so that nothing is missed in between.
    this.#unwatch(folder);
    this.#watchers.set(folder, watcher);
  }

  #unwatch(folder: string): void {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
  }

  #take(path: string, cameOrWent: boolean): void {
    // The root itself may be another folder now, which is told under its own name; and of too much, some is not told.
    if (cameOrWent && !SEES_WHOLE_TREES) this.#renewLater();
    if (path.split(/[\\/]/).some(this.#listener.ignores)) return;
    const mayBeFolder = cameOrWent && (SEES_WHOLE_TREES ? !extname(path) : this.#isFolder(path));
    this.#listener.onEvent(path, mayBeFolder);
  }

  /** Or was one. A new one is followed. */
  #isFolder(path: string): boolean {
    const wasFolder = this.#watchers.has(path);
    try {
      if (!lstatSync(join(this.#root, path), { throwIfNoEntry: false })?.isDirectory()) return wasFolder;
      this.#follow(path);
    } catch (error) {
      if (errorCode(error) === 'ENOSPC') this.#fail(error);
    }
    return true;
  }
}
