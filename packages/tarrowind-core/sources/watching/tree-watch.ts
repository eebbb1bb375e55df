/** Hears of what comes, changes and goes below a folder, also once the folder was away or was made anew. */
import { type BigIntStats, type FSWatcher, lstatSync, readdirSync, statSync, watch } from 'node:fs';
import { extname, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { isSameFile } from '@tarrowind/shared/files/link-status.ts';

/**
 * Whether the system itself watches all that lies below a folder. Elsewhere each folder gets a watch of its own: Node's
 * goes deaf in a folder that is made anew, and fails at one that it may not read, such as a database's.
 */
const SEES_WHOLE_TREES = process.platform === 'darwin' || process.platform === 'win32';
const LOOKED_FOR_EVERY_MS = 5000;
const RENEWED_AFTER_MS = 1000;
/** Watching a large tree anew takes a good part of a second, and someone who works in it saves all the time. */
const REST_PER_WORK = 100;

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
  #watchers = new Map<string, FSWatcher>();
  /** The root as it was last watched. */
  #watched: BigIntStats | undefined;
  #isDeaf = false;
  #renewal: NodeJS.Timeout | undefined;
  #lastWorkMs = 0;

  constructor(root: string, listener: Listener) {
    this.#root = root;
    this.#listener = listener;
    this.#renew();
  }

  close(): void {
    clearTimeout(this.#renewal);
    this.#renewal = undefined;
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #renew(): void {
    const start = performance.now();
    this.#renewal = undefined;
    const previous = this.#watchers;
    this.#watchers = new Map();
    let failure: unknown;
    try {
      this.#followRoot();
    } catch (error) {
      failure = error;
    }
    // Only now, so that nothing is missed in between.
    for (const watcher of previous.values()) watcher.close();
    this.#lastWorkMs = performance.now() - start;
    if (failure) this.#fail(failure);
  }

  #followRoot(): void {
    const root = statSync(this.#root, { bigint: true });
    this.#follow('');
    const hasGap = this.#isDeaf || (this.#watched !== undefined && !isSameFile(root, this.#watched));
    this.#isDeaf = false;
    this.#watched = root;
    if (hasGap) this.#listener.onEvent('', true);
  }

  #renewIn(ms: number): void {
    this.#renewal ??= setTimeout(() => this.#renew(), Math.max(ms, this.#lastWorkMs * REST_PER_WORK));
  }

  #fail(error: unknown): void {
    this.close();
    if (!this.#isDeaf) this.#listener.onFailure(error);
    this.#isDeaf = true;
    // At the system's limit, each try would take the last watches from the person's other programs.
    if (errorCode(error) !== 'ENOSPC') this.#renewIn(LOOKED_FOR_EVERY_MS);
  }

  #follow(folder: string): void {
    const path = join(this.#root, folder);
    const watcher = watch(path, { recursive: SEES_WHOLE_TREES }, (kind, name) => {
      // Windows gives no name when there was too much to tell.
      if (name) this.#take(join(folder, name), kind);
      else this.#listener.onEvent('', true);
    });
    this.#watchers.get(folder)?.close();
    this.#watchers.set(folder, watcher);
    watcher.on('error', (error) => this.#fail(error));
    if (SEES_WHOLE_TREES) return;
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      if (!entry.isDirectory() || this.#listener.ignores(entry.name)) continue;
      try {
        this.#follow(join(folder, entry.name));
      } catch (error) {
        // One that is gone again or may not be read is left out.
        if (errorCode(error) === 'ENOSPC') throw error;
      }
    }
  }

  #take(path: string, kind: string): void {
    const isNews = kind === 'rename';
    // The root itself may be another folder now, which is told under its own name; and of too much, some is not told.
    if (isNews && !SEES_WHOLE_TREES) this.#renewIn(RENEWED_AFTER_MS);
    if (path.split(/[\\/]/).some(this.#listener.ignores)) return;
    const isNewFolder = isNews && !SEES_WHOLE_TREES && this.#followNew(path);
    this.#listener.onEvent(path, isNewFolder || (isNews && !extname(path)));
  }

  /** False for what is no folder. */
  #followNew(path: string): boolean {
    try {
      if (!lstatSync(join(this.#root, path)).isDirectory()) return false;
      this.#follow(path);
      return true;
    } catch {
      // It is gone again, or the renewal will fail as well and say so.
      return false;
    }
  }
}
