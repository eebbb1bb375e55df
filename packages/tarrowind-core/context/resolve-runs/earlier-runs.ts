import { ageOf } from '@tarrowind/shared/age.ts';
import type { DeliveryReports } from './deliveries/reports.ts';
import type { LiveResolveRuns } from './live-runs.ts';
import { isInScope, type LookupScope } from './requests/lookup-key.ts';
import type { ResolveRun, StoredRun } from './run.ts';
import { type LookupMarker, markerOf } from './storage/lookup-markers.ts';
import type { RunStorage } from './storage/run-storage.ts';

/** Makes a stored run live again, or refuses to. */
type Revival = (stored: StoredRun) => ResolveRun | undefined | Promise<ResolveRun | undefined>;

/** Finds runs that somebody else started, whether they are in memory or only on disk. */
export class EarlierRuns {
  readonly #runs: LiveResolveRuns;
  readonly #storage: RunStorage;
  readonly #reports: DeliveryReports;

  constructor(runs: LiveResolveRuns, storage: RunStorage, reports: DeliveryReports) {
    this.#runs = runs;
    this.#storage = storage;
    this.#reports = reports;
  }

  /** One marker for each run of the scope that is no older than the limit. */
  async inScope(scope: LookupScope, maxAgeMs: number): Promise<LookupMarker[]> {
    const stored = await this.#storage.readLookupMarkers(scope);
    const live = this.#runs.all().flatMap((run) => (isInScope(run.lookup, scope) && markerOf(run)) || []);
    const byId = new Map([...live, ...stored].map((marker) => [marker.resolve_id, marker]));
    return [...byId.values()].filter(({ created_at }) => ageOf(created_at) <= maxAgeMs);
  }

  /** The run in memory, else what `revive` makes of the stored one. It is not executed. */
  find(resolveId: string, revive: Revival): Promise<ResolveRun | undefined> {
    return this.#runs.exclusively(resolveId, async () => {
      const live = this.#runs.get(resolveId);
      if (live) return live;
      const stored = await this.#storage.load(resolveId);
      const run = stored && (await revive(stored));
      if (run) {
        this.#runs.add(run);
        this.#reports.queueDeliveryFlush(run);
      }
      return run;
    });
  }
}
