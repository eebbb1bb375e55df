/** A run's searches and reads of project memory: live for a local agent, within the frozen context for any other. */
import { contextStageError } from '@tarrowind/shared/agent/context-failures.ts';
import { codedError, nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import type { MemoryActivity, RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import type { ContextDocument } from '../../run-context/context-document.ts';
import type { Lookup } from '../../run-context/inventory-selection.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import type { RunRecords } from '../records/run-records.ts';
import { isStopped, type NativeRun } from '../run/run.ts';
import { accessChange } from '../run/stop-causes.ts';
import { ContextReader, type Unsteady } from './context-reader.ts';

/**
 * Creates the counters on first use and returns the snapshot's own object, so a caller's increment
 * changes the snapshot directly and needs only a save.
 */
export function memoryActivity({ snapshot }: NativeRun): MemoryActivity {
  snapshot.memory ??= { searches: 0, reads: 0, queued: 0, saved: [], state: 'reading' };
  return snapshot.memory;
}

/**
 * Returns documents, or null when they could not be read consistently, and throws when the run
 * must end. Before a failed live lookup throws, it puts the reason on the snapshot, unless the run
 * was already stopped.
 */
export class MemoryLookup {
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;

  constructor(records: RunRecords, authority: LiveAuthority) {
    this.#records = records;
    this.#authority = authority;
  }

  /** Null when the project's memory would not hold still. */
  async lookupMemory(
    run: NativeRun,
    lookup: Lookup,
    frozen: ContextDocument[],
    countsAsRead = true,
  ): Promise<ContextDocument[] | null> {
    const documents = run.localAgent ? await this.#live(run, lookup, frozen) : amongFrozen(frozen, lookup);
    // Leaves before the counters, so an unsteady lookup is neither counted nor saved.
    if (!documents) return null;
    const activity = memoryActivity(run);
    // A search counts even when it finds nothing. A read counts only when a document came back and
    // the caller did not mark it as a continuation.
    if ('query' in lookup) activity.searches++;
    else if (countsAsRead && documents.length > 0) activity.reads++;
    await this.#records.save(run);
    return documents;
  }

  async #live(run: NativeRun, lookup: Lookup, frozen: ContextDocument[]): Promise<ContextDocument[] | null> {
    // Stays undefined for a search, so a search can return newer documents without ending the run.
    // Only a lookup by id can touch something the run already relies on.
    const [reliedOn] = 'documentId' in lookup ? amongFrozen(frozen, lookup) : [];
    let found = await this.#attempt(run, lookup);
    // A non-array is the kind of change that was seen. One more try is made, and its outcome
    // stands.
    if (!Array.isArray(found)) found = await this.#attempt(run, lookup);
    // Access is checked again after the reading, before anything found is handed out.
    await this.#authority.current(run);
    const documents = Array.isArray(found) ? found : null;
    // If the frozen copy has version id A and the live one B, the source has moved; so it has when
    // the second try reports `version`. Another kind of change leaves `documents` null, which
    // means unavailable.
    const hasMoved = found === 'version' || documents?.some(({ versionId }) => versionId !== reliedOn?.versionId);
    if (!reliedOn || !hasMoved) return documents;
    const change = codedError('NATIVE_INVENTORY_FAILURE', 'A frozen context source changed.', {
      reason: 'inventory_changed',
    });
    await this.#explainStop(run, change, { reason: 'context_changed' });
    throw change;
  }

  async #attempt(run: NativeRun, lookup: Lookup): Promise<ContextDocument[] | Unsteady> {
    const reader = new ContextReader(run, this.#authority);
    try {
      return (await this.#authority.throughOutage(run, () => reader.select(lookup))).documents;
    } catch (failure) {
      // A recognised change is returned as a value, so that `#live` can try again. Other failures
      // are thrown.
      const change = reader.whatChanged(failure);
      if (change) return change;
      // A lookup that a stop cut short is not why the run ends.
      if (!isStopped(run))
        await this.#explainStop(run, contextStageError(reader.marker.stage, failure), accessChange(failure));
      throw failure;
    }
  }

  #explainStop(run: NativeRun, failure: unknown, cause: RunStopCause | undefined): Promise<void> {
    // Error and cause are set together and saved before the caller throws, so the stored snapshot
    // already explains the end.
    run.snapshot.error = nativeErrorMessage(failure);
    if (cause) run.snapshot.stopCause = cause;
    return this.#records.save(run);
  }
}

/**
 * An id gives one match or an empty list. A query is matched as one whole phrase across title and
 * body, and must arrive in lower case because only the document's text is lowered here.
 */
function amongFrozen(frozen: ContextDocument[], lookup: Lookup): ContextDocument[] {
  if ('documentId' in lookup) return frozen.filter(({ id }) => id === lookup.documentId);
  return frozen.filter(({ title, body }) => `${title}\n${body}`.toLowerCase().includes(lookup.query));
}
