import { readFile } from 'node:fs/promises';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

/** Tells the user's edits from the sync's own writes, which the plan watcher reports alike. */
export class SelfWrites {
  readonly #hashes = new Map<string, string>();

  /** Takes what the files hold now for the sync's own. */
  async recordSelfWrites(paths: string[]): Promise<void> {
    for (const path of paths) {
      const hash = await hashOf(path);
      if (hash) this.#hashes.set(path, hash);
    }
  }

  /** The files that can be read and hold something else. */
  async editedAmong(paths: string[]): Promise<string[]> {
    const edited: string[] = [];
    for (const path of paths) {
      const hash = await hashOf(path);
      if (hash && hash !== this.#hashes.get(path)) edited.push(path);
    }
    return edited;
  }
}

function hashOf(path: string): Promise<string | undefined> {
  return readFile(path).then(sha256Hex, () => undefined);
}
