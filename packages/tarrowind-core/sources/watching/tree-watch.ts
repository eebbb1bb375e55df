/** Hears of what comes, changes and goes below a folder, also once the folder was away or was made anew. */
import { lstatSync, readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { type Watch, watch } from '@tarrowind/shared/files/watch.ts';

/**
 * Whether the system itself watches all that lies below a folder. Elsewhere each folder gets a watch of its own: Node's
 * goes deaf in a folder that is made anew, and fails at one that it may not read, such as a database's.
 */
const SEES_WHOLE_TREES = process.platform === 'darwin' || process.platform === 'win32';
/** The system has only so many watches to give, and the person's editor needs them too. */
const MOST_FOLDERS = 10_000;
/** No scan starts within minutes of a change, so until then nothing is missed. */
const LOOK_MS = 60_000;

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
  readonly #watchers = new Map<string, Watch>();
  readonly #looks: NodeJS.Timeout;
  #isDeaf = false;
  /** Whether the next look has to find the folders anew. */
  #isStale = false;

  constructor(root: string, listener: Listener) {
    this.#root = root;
    this.#listener = listener;
    this.#looks = setInterval(() => this.#look(), LOOK_MS);
    this.#renew();
  }

  close(): void {
    clearInterval(this.#looks);
    this.#unwatchAll();
  }

  /** At rest this asks only for the root's status, which the system knows without waking the disk. */
  #look(): void {
    this.#watchers.get('')?.look();
    if (this.#isStale) this.#renew();
  }

  #renew(): void {
    this.#isStale = false;
    const previous = [...this.#watchers];
    try {
      this.#follow('');
      if (this.#isDeaf) this.#listener.onEvent('', true);
      this.#isDeaf = false;
      // What has no new watch by now was moved or removed.
      for (const [folder, watcher] of previous) if (this.#watchers.get(folder) === watcher) this.#unwatch(folder);
    } catch (error) {
      this.#fail(error);
    }
  }

  #fail(error: unknown): void {
    this.#unwatchAll();
    if (!this.#isDeaf) this.#listener.onFailure(error);
    this.#isDeaf = true;
    // At the system's limit, each try would take the last watches from the person's other programs.
    this.#isStale = errorCode(error) !== 'ENOSPC';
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
    const onEvent = (name: string | null, cameOrWent: boolean) => {
      // Windows gives no name when there was too much to tell.
      if (name) this.#take(join(folder, name), cameOrWent);
      else this.#listener.onEvent('', true);
    };
    // The loss of any other folder is told by the one above it.
    const onLoss = folder ? undefined : (error: unknown) => this.#fail(error);
    const watcher = watch(join(this.#root, folder), onEvent, onLoss, { recursive: SEES_WHOLE_TREES });
    // Only now, so that nothing is missed in between.
    this.#unwatch(folder);
    this.#watchers.set(folder, watcher);
  }

  #unwatchAll(): void {
    for (const folder of this.#watchers.keys()) this.#unwatch(folder);
  }

  #unwatch(folder: string): void {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
  }

  #take(path: string, cameOrWent: boolean): void {
    // Of too much, some is not told.
    if (cameOrWent && !SEES_WHOLE_TREES) this.#isStale = true;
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
