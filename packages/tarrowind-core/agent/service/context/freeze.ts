/** Fixes a run's context before it calls any model or coding CLI. */

import { contextStageError } from '@tarrowind/shared/agent/context-failures.ts';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { withRetry } from '../../retry.ts';
import type { ContextDocument } from '../../run-context/context-document.ts';
import type { InventorySelection } from '../../run-context/inventory-selection.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import type { RunRecords } from '../records/run-records.ts';
import type { CliRun, NativeRun } from '../run/run.ts';
import { ContextReader } from './context-reader.ts';
import { boundaryOf, type FrozenContext, frozenContextKey, hasSameBoundary, localBundle } from './frozen-context.ts';
import { cachedSelection, cacheSelection, isRetryableNetworkError } from './offline-context.ts';
import { bindContext, type ContextReceipt, openSession, type Session } from './register-session.ts';

/**
 * What is settled before any receipt exists: `resolve` supplies it for a CLI run, and
 * `localContext` builds it from its own selection. `frozenContext` turns either one into the
 * stored form.
 */
interface Chosen {
  documents: ContextDocument[];
  bundle: ResolvePayload;
  limitedEnrichment: boolean;
}

const CHANGED = 'Context inventory changed before session registration';

/**
 * Makes a run's context at most once per stored key. The first successful `freeze` writes it under
 * the run's id, and a later one returns that copy without selecting, resolving or opening a
 * session again.
 */
export class ContextFreezer {
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;

  constructor(records: RunRecords, authority: LiveAuthority) {
    this.#records = records;
    this.#authority = authority;
  }

  /** A run that is executed again gets what was stored. A failure names the stage in which it happened. */
  async freeze(run: NativeRun): Promise<FrozenContext> {
    // Made outside the callback so that the catch below can still read the stage that the work had
    // reached when it failed.
    const reader = new ContextReader(run, this.#authority);
    const startedAt = performance.now();
    try {
      return await this.#authority.throughOutage(run, () => this.#freezeContext(reader));
    } catch (failure) {
      throw contextStageError(reader.marker.stage, failure);
    } finally {
      run.snapshot.timing ??= {};
      // Being in `finally`, this also times a failed freeze and one answered from the store. The
      // cap keeps the number within `LONGEST_TIMER_MS`, however long an outage was waited out.
      run.snapshot.timing.contextMs = Math.min(Math.round(performance.now() - startedAt), LONGEST_TIMER_MS);
    }
  }

  async #freezeContext(reader: ContextReader): Promise<FrozenContext> {
    const { run } = reader;
    const key = frozenContextKey(run.snapshot.id);
    await reader.enter('cache');
    const stored = await run.store.read<FrozenContext>(key);
    // The key holds only the run's id, so account, project, subject and folder are compared before
    // the copy is used. A saved context whose `cwd` differs, for example, ends in an error and is
    // not rebuilt.
    if (stored && !hasSameBoundary(stored, run))
      throw new Error('Saved context belongs to a different execution boundary');
    if (stored) return stored;
    // A local run is retried as a whole, so each try selects documents anew. A hosted run resolves
    // once and repeats only its session and binding, which is why `hostedContext` places its own
    // `onceSteady`.
    const frozen = await (run.cli ? hostedContext(reader, run.cli) : onceSteady(reader, () => localContext(reader)));
    // Set before the write, so that a failure to save is reported as a storage failure and not
    // under the stage that loading ended in.
    reader.marker.stage = 'storage';
    await this.#records.artifact(run, key, frozen);
    return frozen;
  }
}

async function hostedContext(reader: ContextReader, cli: CliRun): Promise<FrozenContext> {
  // Outside the retried part: when the project changes during registration, a new session is
  // opened for these same documents.
  const chosen = await reader.resolve(cli);
  const bind = async () => bindContext(reader, await openSession(reader), chosen.documents);
  return frozenContext(reader.run, chosen, await onceSteady(reader, bind));
}

/** While an agent's memory is first synced, the project changes several times a second. A task waits for the end of that. */
function onceSteady<T>(reader: ContextReader, load: () => Promise<T>): Promise<T> {
  // Only a failure in which the reader recognises a change of the project is retried here. Others
  // pass straight to the caller, and the run's abort signal is handed on so that a stop can end
  // the waiting.
  const isRetryable = (failure: unknown) => reader.whatChanged(failure) !== undefined;
  return withRetry(load, { signal: reader.run.attempt.controller.signal, isRetryable });
}

async function localContext(reader: ContextReader): Promise<FrozenContext> {
  const { run } = reader;
  const first = await selectOrRecall(reader);
  // Called without a receipt, this gives the context of a run that goes on without a session.
  const frozen = ({ documents }: InventorySelection, receipt?: ContextReceipt) => {
    const bundle = localBundle(documents, run.request.budget.maxTokens);
    return frozenContext(run, { documents, bundle, limitedEnrichment: false }, receipt);
  };
  // Work on a feature must be on the service's record, and so must a task whose first selection is known to be stale.
  let needsSession = run.request.featureId !== undefined;
  try {
    const session = await openSession(reader);
    const isStale = session.manifestHash !== first.selection.manifestHash;
    // Stays true from here on. If the first selection has hash A and the session reports B, a
    // later network failure may no longer fall back to A, since A is known to be out of date.
    needsSession ||= isStale;
    const selection = isStale ? await selectAgain(reader, session) : first.selection;
    const receipt = await bindContext(reader, session, selection.documents, selection);
    // A selection recalled from the cache that still matches the session is already stored, so
    // only one obtained from the reader is written.
    if (first.isFresh || isStale) {
      await reader.enter('storage');
      await cacheSelection(run, selection);
    }
    return frozen(selection, receipt);
  } catch (failure) {
    // Going on without a session needs both conditions: nothing demands the service's record, and
    // the failure is a retryable network error. A refusal or a changed inventory is thrown on.
    if (needsSession || !isRetryableNetworkError(failure)) throw failure;
    await reader.enter('storage');
    return frozen(first.selection);
  }
}

async function selectOrRecall(reader: ContextReader): Promise<{ selection: InventorySelection; isFresh: boolean }> {
  try {
    return { selection: await reader.select(), isFresh: true };
  } catch (failure) {
    if (!isRetryableNetworkError(failure)) throw failure;
    const { stage } = reader.marker;
    await reader.enter('cache');
    // An unreadable cache counts as an empty one, so the network failure that led here is the one
    // reported.
    const selection = await cachedSelection(reader.run).catch(() => undefined);
    if (selection) return { selection, isFresh: false };
    // Puts back the stage of the failed selection, because entering the cache stage would
    // otherwise mislabel the failure thrown next.
    reader.marker.stage = stage;
    throw failure;
  }
}

/** Once, and only while nothing of the run rests on the first selection. */
async function selectAgain(reader: ContextReader, session: Session): Promise<InventorySelection> {
  const { snapshot, artifacts } = reader.run;
  // Once a result or an artifact exists, or the run has left `starting`, a second selection could
  // contradict what was already produced, so the run fails instead.
  const isUntouched = snapshot.state === 'starting' && snapshot.results.length === 0 && artifacts.length === 0;
  if (!isUntouched || !isSha256Hex(session.manifestHash)) throw new Error(CHANGED);
  const selection = await reader.select();
  // The second selection must match the very session already opened, because the receipt will bind
  // these documents to it.
  if (selection.manifestHash === session.manifestHash) return selection;
  throw codedError('NATIVE_INVENTORY_FAILURE', CHANGED, { reason: 'inventory_changed' });
}

function frozenContext(run: NativeRun, chosen: Chosen, receipt?: ContextReceipt): FrozenContext {
  const { documents, bundle, limitedEnrichment } = chosen;
  // Without a receipt the hash is computed from the documents themselves. `sessionId` is split off
  // because it sits beside the context, not within its provenance.
  const { sessionId, ...provenance } = receipt ?? {
    sessionId: null,
    auditId: null,
    bundleId: null,
    manifestHash: sha256Hex(JSON.stringify(documents)),
    generation: 1,
  };
  // Replaces the resolver's or the local bundle's `audit_id` in a copy, leaving the chosen bundle
  // as it was.
  const audited = receipt ? { ...bundle, audit_id: receipt.auditId } : bundle;
  const context = { ...provenance, source: run.cli ? 'hosted' : 'local', bundle: audited } as const;
  return { ...boundaryOf(run), context, documents, sessionId, limitedEnrichment };
}
