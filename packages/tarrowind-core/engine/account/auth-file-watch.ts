import { readFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { type Watch, watch } from '@tarrowind/shared/files/watch.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

const POLL_MS = 1000;
const LOOK_MS = 60_000;

type OnChange = (reason: 'auth-file-changed' | 'auth-file-poll') => void;

/** Tells when one of the sign-in files may have changed: by watching where that works, else every second. */
export class AuthFileWatch {
  readonly #log: Logger;
  readonly #onChange: OnChange;
  readonly #watches = new Set<Watch>();
  readonly #polling = new SingleFlight<void>();
  #files: string[] = [];
  #looks: NodeJS.Timeout | undefined;
  #poll: NodeJS.Timeout | undefined;
  #polled: string | undefined;
  #stopped = false;

  constructor(log: Logger, onChange: OnChange) {
    this.#log = log;
    this.#onChange = onChange;
  }

  /** The folders are watched, since the files come and go and are replaced whole. */
  async start(files: string[]): Promise<void> {
    this.#files = files;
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
    clearInterval(this.#looks);
    for (const each of this.#watches) each.close();
  }

  #watch(folder: string, names: Set<string>): void {
    const onEvent = (name: string | null) => {
      if (!name || names.has(name)) this.#onChange('auth-file-changed');
    };
    const watching = watch(folder, onEvent, (error) => {
      this.#log.warn(`auth file watch stopped for ${folder}: ${error.message}`);
      this.#watches.delete(watching);
      this.#startPolling();
    });
    this.#watches.add(watching);
    this.#looks ??= setInterval(() => {
      for (const each of this.#watches) each.look();
    }, LOOK_MS).unref();
  }

  #startPolling(): void {
    // One at a time, or a drive that says nothing would hold all threads that read files.
    const poll = () => void this.#polling.run(() => this.#pollFiles());
    if (!this.#stopped) this.#poll ??= setInterval(poll, POLL_MS).unref();
  }

  /** Tells of changes only: at each, the service is asked about the sign-in, also about one that it has refused. */
  async #pollFiles(): Promise<void> {
    const contents = await Promise.all(this.#files.map((file) => readFile(file, 'utf8').catch(errorCode)));
    const polled = contents.join();
    if (polled === this.#polled) return;
    this.#polled = polled;
    this.#onChange('auth-file-poll');
  }
}
