import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { type Watch, watch } from '@tarrowind/shared/files/watch.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

const STABLE_MS = 750;
const POLL_MS = 100;
const BATCH_QUIET_MS = 1500;

/** Reports added and changed plan files in batches, once their writers have finished. At rest it runs no timer. */
export class PlanWatcher {
  readonly #folder: string;
  readonly #log: Logger;
  readonly #onBatch: (paths: string[]) => void;
  /** The files that may still be being written, each with its last size and the time since which it has had it. */
  readonly #growing = new Map<string, { size: number; since: number }>();
  readonly #batch = new Set<string>();
  #watch: Watch | undefined;
  #pollTimer: NodeJS.Timeout | undefined;
  #batchTimer: NodeJS.Timeout | undefined;

  constructor(folder: string, log: Logger, onBatch: (paths: string[]) => void) {
    this.#folder = folder;
    this.#log = log;
    this.#onBatch = onBatch;
    log.info(`watching ${folder} for plan edits`);
    this.renew();
  }

  /** Whether it has seen a change that it has not reported yet. */
  get busy(): boolean {
    return this.#growing.size > 0 || this.#batch.size > 0;
  }

  /** Watches the folder that is there now. A watch cannot wait for a folder, nor outlive one that is made anew. */
  renew(): void {
    const warn = (error: unknown) => this.#log.warn(`plan watcher error: ${errorMessage(error)}`);
    const onLoss = (error: unknown) => {
      this.#watch = undefined;
      warn(error);
    };
    this.#watch?.look();
    try {
      this.#watch ??= watch(this.#folder, (name) => this.#onEvent(name), onLoss);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') warn(error);
    }
  }

  close(): void {
    this.#watch?.close();
    clearTimeout(this.#pollTimer);
    clearTimeout(this.#batchTimer);
    this.#growing.clear();
    this.#batch.clear();
  }

  #onEvent(name: string | null): void {
    if (!name?.endsWith('.md')) return;
    this.#growing.set(join(this.#folder, name), { size: -1, since: performance.now() });
    this.#pollSoon();
  }

  #pollSoon(): void {
    this.#pollTimer ??= setTimeout(() => this.#poll(), POLL_MS).unref();
  }

  async #poll(): Promise<void> {
    for (const [path, last] of this.#growing) {
      const status = await stat(path).catch(() => undefined);
      if (this.#growing.get(path) !== last) continue;
      if (!status?.isFile()) this.#growing.delete(path);
      else if (status.size !== last.size) this.#growing.set(path, { size: status.size, since: performance.now() });
      else if (performance.now() - last.since >= STABLE_MS) this.#addToBatch(path);
    }
    this.#pollTimer = undefined;
    if (this.#growing.size > 0) this.#pollSoon();
  }

  #addToBatch(path: string): void {
    this.#growing.delete(path);
    this.#batch.add(path);
    clearTimeout(this.#batchTimer);
    this.#batchTimer = setTimeout(() => {
      const paths = [...this.#batch];
      this.#batch.clear();
      this.#onBatch(paths);
    }, BATCH_QUIET_MS).unref();
  }
}
