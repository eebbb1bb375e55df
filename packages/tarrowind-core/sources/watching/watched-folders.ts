import { Worker } from 'node:worker_threads';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { WatchNews, WatchOrder } from './watching-thread.ts';

/** The sources whose folders are watched. The thread that does it runs only while there is one. */
export class WatchedFolders {
  readonly #log: Logger;
  readonly #onChange: (sourceId: string) => void;
  readonly #roots = new Map<string, string>();
  #thread: Worker | undefined;

  constructor(log: Logger, onChange: (sourceId: string) => void) {
    this.#log = log;
    this.#onChange = onChange;
  }

  /** Begins anew where it is watched already. */
  watch({ sourceId, root, autoRefresh, lastScanAt }: LocalSource): void {
    if (!autoRefresh && !lastScanAt) return;
    this.#roots.set(sourceId, root);
    if (this.#thread) order(this.#thread, { sourceId, root });
    else this.#startThread();
  }

  async forget(sourceId: string): Promise<void> {
    this.#roots.delete(sourceId);
    if (this.#roots.size === 0) return this.close();
    if (this.#thread) order(this.#thread, { sourceId });
  }

  async close(): Promise<void> {
    const thread = this.#thread;
    this.#thread = undefined;
    this.#roots.clear();
    // It may hang on a network drive that is away.
    await waitAtMost(1000, thread?.terminate());
  }

  #startThread(): void {
    const thread = new Worker(new URL('./watching-thread.ts', import.meta.url));
    this.#thread = thread;
    thread.on('message', ({ sourceId, failure }: WatchNews) => {
      const root = this.#roots.get(sourceId);
      if (root === undefined) return;
      if (failure === undefined) this.#onChange(sourceId);
      else this.#log.warn(`local source not watched: ${scrubLocalPathError(failure, root)}`);
    });
    // Its folders are watched again from the next order on.
    thread.on('error', (error) => {
      if (this.#thread === thread) this.#thread = undefined;
      this.#log.warn(`local sources not watched: ${scrubLocalPathError(error)}`);
    });
    // After the listeners, which would hold the process again.
    thread.unref();
    for (const [sourceId, root] of this.#roots) order(thread, { sourceId, root });
  }
}

function order(thread: Worker, what: WatchOrder): void {
  thread.postMessage(what);
}
