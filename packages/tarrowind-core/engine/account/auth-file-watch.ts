import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

const POLL_MS = 1000;

type OnChange = (reason: 'auth-file-changed' | 'auth-file-poll') => void;

/** Tells when one of the sign-in files may have changed: by watching where that works, else every second. */
export class AuthFileWatch {
  readonly #log: Logger;
  readonly #onChange: OnChange;
  readonly #watchers = new Set<FSWatcher>();
  #poll: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(log: Logger, onChange: OnChange) {
    this.#log = log;
    this.#onChange = onChange;
  }

  /** The folders are watched, since the files come and go and are replaced whole. */
  async start(files: string[]): Promise<void> {
    for (const [folder, paths] of Map.groupBy(files, (file) => dirname(file))) {
      try {
        await ensureFolder(folder);
        if (!this.#stopped) this.#watch(folder, new Set(paths.map((path) => basename(path))));
      } catch (error) {
        this.#log.warn(`auth file watch failed for ${folder}: ${errorMessage(error)}`);
        this.#startPolling();
      }
    }
  }

  stop(): void {
    this.#stopped = true;
    clearInterval(this.#poll);
    for (const watcher of this.#watchers) watcher.close();
    this.#watchers.clear();
  }

  #watch(folder: string, names: Set<string>): void {
    const giveUp = (why: string) => {
      this.#log.warn(`auth file watch stopped for ${folder}: ${why}`);
      watcher.close();
      this.#watchers.delete(watcher);
      this.#startPolling();
    };
    const watcher = watch(folder, { persistent: false }, (event, name) => {
      if (!name || names.has(name)) this.#onChange('auth-file-changed');
      // Linux reports the loss of the folder like this, not as an error, and is silent ever after.
      else if (event === 'rename' && name === basename(folder)) giveUp('the folder was moved or removed');
    });
    watcher.on('error', (error) => giveUp(error.message));
    this.#watchers.add(watcher);
  }

  #startPolling(): void {
    if (!this.#stopped) this.#poll ??= setInterval(() => this.#onChange('auth-file-poll'), POLL_MS).unref();
  }
}
