import { join } from 'node:path';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { toResolveError } from '../failures.ts';
import type { LookupScope } from '../requests/lookup-key.ts';
import type { RunRecord, StoredRun } from '../run.ts';
import { type LookupMarker, LookupMarkers } from './lookup-markers.ts';
import { protectFolders, readUnexpired } from './private-files.ts';
import { pruneExpiredStorage } from './prune.ts';
import { decodeRun, encodeRun } from './run-file.ts';
import { WriteQueue } from './write-queue.ts';

const PRUNE_PERIOD_MS = 5 * 60_000;

/** Keeps runs across a restart, until they expire. Nothing here fails: a problem is logged, and the run is absent. */
export class RunStorage {
  readonly #log: Logger;
  readonly #folder = process.env.VEXTAL_RESOLVE_RUN_DIR || userConfigPath('resolve-runs');
  readonly #markers: LookupMarkers;
  readonly #runWrites = new WriteQueue((run) => this.#persist(run));
  /** A queue of their own, because no hook needs to wait for a marker. */
  readonly #markerWrites = new WriteQueue((run) => this.#markers.persistLookupMarker(run));
  readonly #pruning = new SingleFlight<void>();
  readonly #pruneTimer = setInterval(() => this.#queueStoragePrune(), PRUNE_PERIOD_MS).unref();
  #warned = false;

  constructor(log: Logger) {
    this.#log = log;
    this.#markers = new LookupMarkers(log, this.#folder);
    this.#queueStoragePrune();
  }

  /** Tells whether the run, as it is now or later, has reached its file. */
  queuePersist(run: RunRecord): Promise<boolean> {
    return this.#runWrites.queue(run);
  }

  /** For what a crash may lose: the run's file follows within a moment, or with its next write. */
  persistSoon(run: RunRecord): void {
    this.#runWrites.queueSoon(run);
  }

  async load(resolveId: string): Promise<StoredRun | undefined> {
    try {
      await protectFolders(this.#folder);
      return await readUnexpired(this.#runFile(resolveId), (value) => decodeRun(value, resolveId));
    } catch (failure) {
      this.#log.debug(`ignored corrupt resolve phase storage: ${toResolveError(failure).message}`);
      return undefined;
    }
  }

  readLookupMarkers(scope: LookupScope): Promise<LookupMarker[]> {
    return this.#markers.read(scope);
  }

  async stop(): Promise<void> {
    clearInterval(this.#pruneTimer);
    await this.#runWrites.settled();
    await Promise.all([this.#markerWrites.settled(), this.#pruning.current]);
  }

  async #persist(run: RunRecord): Promise<boolean> {
    // Its file would be deleted unread, and may by now be that of a new run for the same turn.
    if (run.expires_at <= Date.now()) return true;
    try {
      const file = this.#runFile(run.identity.resolve_id);
      const closed = protectFolders(this.#folder);
      // A hook waits for this.
      const written = replaceFile(file, encodeRun(run), { flush: false, beforeCommit: () => closed });
      await Promise.all([closed, written]);
    } catch (failure) {
      const { message } = toResolveError(failure);
      this.#log.debug(`resolve phase persistence unavailable: ${message}`);
      if (!this.#warned)
        this.#log.warn(`prompts go without context while ${this.#folder} cannot be written: ${message}`);
      this.#warned = true;
      return false;
    }
    this.#markerWrites.queueSoon(run);
    return true;
  }

  #queueStoragePrune(): void {
    void this.#pruning.run(() =>
      pruneExpiredStorage(this.#folder).catch((failure) =>
        this.#log.debug(`resolve storage pruning unavailable: ${toResolveError(failure).code}`),
      ),
    );
  }

  #runFile(resolveId: string): string {
    return join(this.#folder, `${resolveId}.json`);
  }
}
