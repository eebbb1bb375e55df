/*
 * Keeps at most one timer per source and starts an automatic scan when it fires and the conditions
 * hold. A noted change sets the timer; when it fires, the source is looked up again and either
 * scanned or put off with a new timer. Failed scans go the same way, so a change stays pending
 * until a scan is accepted, the source is forgotten or its automatic refresh is off.
 */
import { ageOf } from '@tarrowind/shared/age.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { RunningScans } from '../scans/running-scans.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { SourceStore } from '../source-store.ts';

const CHANGE_DEBOUNCE_MS = 300_000;
const AUTOMATIC_SCAN_SPACING_MS = 1_800_000;
const AUTOMATIC_DEFER_MS = 60_000;
const REQUIRED_IDLE_SECONDS = 60;

interface Surroundings {
  log: Logger;
  store: SourceStore;
  scans: Pick<RunningScans, 'isScanning' | 'scan'>;
  power: { systemIdleSeconds(): number; onBatteryPower(): boolean } | undefined;
}

/** Scans a changed source again once its folder is quiet, the person is away and the computer is plugged in. */
export class AutomaticScans {
  readonly #around: Surroundings;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  #stopped = false;

  constructor(around: Surroundings) {
    this.#around = around;
  }

  noteChange(sourceId: string): void {
    const { store } = this.#around;
    const source = store.find(sourceId);
    if (!source) return;
    source.lastChangedAt = new Date().toISOString();
    // With automatic refresh off, the new time stays in memory until another write of the store
    // carries it.
    if (!source.autoRefresh) return;
    // Each change starts the five minutes anew: changes at 12:00 and 12:04 lead to a first try at
    // 12:09.
    this.#deferAutomatic(sourceId, CHANGE_DEBOUNCE_MS);
    void store.persistOrLog();
  }

  forget(sourceId: string): void {
    clearTimeout(this.#timers.get(sourceId));
    this.#timers.delete(sourceId);
  }

  stop(): void {
    // Set before the timers are cleared, so that a scan which fails later cannot set a new one.
    this.#stopped = true;
    for (const sourceId of this.#timers.keys()) this.forget(sourceId);
  }

  #runAutomatic(sourceId: string): void {
    const { log, store, scans } = this.#around;
    this.forget(sourceId);
    const source = store.find(sourceId);
    if (!source?.autoRefresh) return;
    const sinceLastScan = ageOf(Date.parse(source.lastScanAt ?? ''));
    // What changed during a scan may have come too late for it.
    if (scans.isScanning(sourceId) || !this.#isUnnoticed()) {
      this.#deferAutomatic(sourceId);
    } else if (sinceLastScan < AUTOMATIC_SCAN_SPACING_MS) {
      // Waits only for the rest of the half hour: ten minutes after a scan, 1,800,000 - 600,000
      // leaves 1,200,000 ms.
      this.#deferAutomatic(sourceId, AUTOMATIC_SCAN_SPACING_MS - sinceLastScan);
    } else {
      scans.scan(sourceId, 'automatic').catch((error) => {
        log.debug(`automatic local scan deferred: ${scrubLocalPathError(error, source.root)}`);
        this.#deferAutomatic(sourceId);
      });
    }
  }

  #isUnnoticed(): boolean {
    const { power } = this.#around;
    // Without power readings, no scan is held back on their account.
    return !power || (!power.onBatteryPower() && power.systemIdleSeconds() >= REQUIRED_IDLE_SECONDS);
  }

  #deferAutomatic(sourceId: string, delayMs = AUTOMATIC_DEFER_MS): void {
    this.forget(sourceId);
    if (this.#stopped) return;
    // At least a second, so that a tiny remainder does not make it fire again at once.
    this.#timers.set(sourceId, setTimeout(() => this.#runAutomatic(sourceId), Math.max(delayMs, 1000)).unref());
  }
}
