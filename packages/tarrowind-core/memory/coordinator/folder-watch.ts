import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { type Watch, watch, watchByLooking } from '@tarrowind/shared/files/watch.ts';

/** On Windows nobody can rename a folder while one inside it is watched. So what lies in a project is looked at there. */
const HOLDS_FOLDERS_ABOVE = process.platform === 'win32';
const LEVELS = 3;
/** For each agent's folder. The system has only so many watches to give, and the regular pass finds the rest. */
const MOST_WATCHES = 500;

/**
 * Tells that a file, or something in a folder, came, changed or went. A folder that is made later is told of itself;
 * what happens inside it is heard from the next `follow` on, which the pass that it starts brings about.
 */
export class FolderWatch {
  readonly #onChange: () => void;
  readonly #levels: number;
  #watchers: Pick<Watch, 'close'>[] = [];

  constructor(onChange: () => void, levels = LEVELS) {
    this.#onChange = onChange;
    this.#levels = levels;
  }

  /**
   * Watches these folders and files as they are now, and no others. One call at a time.
   *
   * @param projects what people may rename at any time
   */
  async follow(folders: string[], files: string[] = [], projects: string[] = []): Promise<void> {
    const previous = this.#watchers;
    const inProject = (path: string) => projects.some((project) => isSameOrInside(path, project));
    const lookedAt = HOLDS_FOLDERS_ABOVE ? [...folders, ...files].filter(inProject) : [];
    this.#watchers = lookedAt.map((path) => watchByLooking(path, this.#onChange));
    for (const folder of folders) {
      if (!lookedAt.includes(folder) && !(await this.#watchTree(folder))) this.#awaitName(folder);
    }
    for (const file of files) if (!lookedAt.includes(file)) this.#awaitName(file);
    for (const watcher of previous) watcher.close();
  }

  /** Links inside are not followed. False when the folder is not there. */
  async #watchTree(top: string): Promise<boolean> {
    const found = [{ path: top, level: 1 }];
    for (const { path, level } of found) {
      if (!this.#watch(path) && path === top) return false;
      if (level === this.#levels) continue;
      const entries: Dirent[] = await readdir(path, { withFileTypes: true }).catch(() => []);
      const inner = entries.filter((entry) => entry.isDirectory()).slice(0, MOST_WATCHES - found.length);
      found.push(...inner.map(({ name }) => ({ path: join(path, name), level: level + 1 })));
    }
    return true;
  }

  /** In the nearest folder above that exists, listens for the one name that leads on. */
  #awaitName(path: string): void {
    const parent = dirname(path);
    if (parent !== path && !this.#watch(parent, basename(path))) this.#awaitName(parent);
  }

  #watch(folder: string, onlyName?: string): boolean {
    // Windows gives no name when there was too much to tell.
    const onEvent = (name: string | null) => {
      if (onlyName === undefined || name === null || name === onlyName) this.#onChange();
    };
    try {
      this.#watchers.push(watch(folder, onEvent, this.#onChange));
      return true;
    } catch {
      return false;
    }
  }
}
