import { basename } from 'node:path';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { PlanWatcher } from '../plans/plan-watcher.ts';
import { planSettleMs } from '../plans/push-plans.ts';
import { KeyedTimers } from './keyed-timers.ts';
import { SelfWrites } from './self-writes.ts';

/** So that the file is sure to count as settled when its pass comes. */
const SETTLE_MARGIN_MS = 1000;

/** Notices the user's edits of plan files, and says when one has been quiet for long enough to be pushed. */
export class LocalEdits {
  readonly selfWrites = new SelfWrites();
  readonly #folder: string;
  readonly #log: Logger;
  readonly #onSettled: () => void;
  readonly #settleTimers = new KeyedTimers();
  #watcher: PlanWatcher | undefined;
  #stopped = false;

  constructor(folder: string, log: Logger, onSettled: () => void) {
    this.#folder = folder;
    this.#log = log;
    this.#onSettled = onSettled;
  }

  /** Whether a change is on its way to `onSettled`. `stop` forgets that, so ask before. */
  get pending(): boolean {
    return this.#settleTimers.size > 0 || (this.#watcher?.busy ?? false);
  }

  start(): void {
    this.#watcher = new PlanWatcher(this.#folder, this.#log, (paths) => void this.#onLocalEdits(paths));
  }

  /** For when the folder may have been made since the start. */
  renewWatch(): void {
    if (!this.#stopped) this.#watcher?.renew();
  }

  /** For a file that a pass found too fresh. */
  awaitSettling(path: string): void {
    if (!this.#settleTimers.has(path)) this.#armSettleTimer(path);
  }

  stop(): void {
    this.#stopped = true;
    this.#settleTimers.cancelAll();
    this.#watcher?.close();
  }

  async #onLocalEdits(paths: string[]): Promise<void> {
    const edited = await this.selfWrites.editedAmong(paths);
    if (edited.length === 0) return;
    this.#log.info(`local plan edits detected: ${edited.map((path) => basename(path)).join(', ')}`);
    for (const path of edited) this.#armSettleTimer(path);
  }

  #armSettleTimer(path: string): void {
    if (!this.#stopped) this.#settleTimers.arm(path, planSettleMs() + SETTLE_MARGIN_MS, this.#onSettled);
  }
}
