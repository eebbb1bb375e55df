import { Worker } from 'node:worker_threads';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { WatchNews, WatchOrder } from './watching-thread.ts';

/** The sources whose folders are watched. The thread that does it runs only while there is one. */
export class WatchedFolders {
  readonly #log: Logger;
  readonly #onChange: (sourceId: string) => void;
  readonly #roots = new Map<string, string>();
  /** Those whose watch has a gap, as for an unplugged disk. They are watched afresh at the next chance. */
  readonly #failed = new Set<string>();
  #thread: Worker | undefined;

  constructor(log: Logger, onChange: (sourceId: string) => void) {
    this.#log = log;
    this.#onChange = onChange;
  }

  watch({ sourceId, root, autoRefresh, lastScanAt }: LocalSource): void {
    if (!autoRefresh && !lastScanAt) return;
    if (!this.#failed.delete(sourceId) && this.#roots.get(sourceId) === root) return;
    this.#roots.set(sourceId, root);
    this.#thread ??= this.#startThread();
    this.#thread.postMessage({ sourceId, root } satisfies WatchOrder);
  }

  async forget(sourceId: string): Promise<void> {
    this.#roots.delete(sourceId);
    if (this.#roots.size === 0) return this.close();
    this.#thread?.postMessage({ sourceId } satisfies WatchOrder);
  }

  async close(): Promise<void> {
    const thread = this.#thread;
    this.#thread = undefined;
    this.#roots.clear();
    await thread?.terminate();
  }

  #startThread(): Worker {
    const thread = new Worker(new URL('./watching-thread.ts', import.meta.url));
    thread.on('message', ({ sourceId, failure }: WatchNews) => {
      if (!this.#roots.has(sourceId)) return;
      if (failure === undefined) this.#onChange(sourceId);
      else this.#noteFailure(sourceId, failure);
    });
    thread.on('error', (error) => {
      if (this.#thread === thread) this.#thread = undefined;
      for (const sourceId of this.#roots.keys()) this.#noteFailure(sourceId, error);
    });
    // After the listeners, which would hold the process again.
    thread.unref();
    return thread;
  }

  /** At the system's limit of watches, every further folder fails: one line is enough. */
  #noteFailure(sourceId: string, failure: unknown): void {
    if (this.#failed.has(sourceId)) return;
    this.#failed.add(sourceId);
    this.#log.warn(`local source not watched: ${scrubLocalPathError(failure, this.#roots.get(sourceId))}`);
  }
}
