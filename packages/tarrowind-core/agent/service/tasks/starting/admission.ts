/*
 * Turns an unchecked start request into a saved, indexed and dispatched run. A request waits in
 * the admission queue, then its folder, policies, workflow slot, owner, budget and endpoints are
 * checked before a run is built in memory. Inside the exclusive section of the run index, that run
 * is either matched with one already saved under the same id or launched. Cancellation and the
 * slot are looked at more than once, because either can change during the awaits in between.
 * Dispatch comes last, after the record and the index are written.
 */
import { randomUUID } from 'node:crypto';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../../connections/approval.ts';
import { invocationUuid, sameRecord } from '../../../records/digests.ts';
import type { Folder } from '../../access/folders.ts';
import type { Ground } from '../../access/ground.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import type { ModelConnections } from '../../connections/model-connections.ts';
import type { Dispatcher } from '../../execution/dispatch.ts';
import type { WorkingTreeReservations } from '../../execution/working-tree-reservations.ts';
import { RUN_INDEX, readRetiredIds } from '../../records/run-index.ts';
import type { RunRecords } from '../../records/run-records.ts';
import {
  abortWith,
  isSameOwner,
  type LocalAgentRecord,
  type NativeRun,
  type NativeRunRequest,
  newAttempt,
  type Owner,
  ownerOf,
  runKey,
  type SavedRun,
} from '../../run/run.ts';
import { type Capacity, cliWorkingRoot } from '../capacity.ts';
import { endSlotWithRun, type SlotToken, type WorkflowSlot, type WorkflowSlots } from '../slots.ts';
import type { Retirement } from './retirement.ts';
import { assertModelFits, checkedBudget, checkedRunRequest } from './run-request.ts';

export const KEY_REUSED = 'The start request key was already used with different input';
const CANCELLED = 'The native run was cancelled before admission';

export interface StartOptions {
  /** Aborts the run too, until it has ended. */
  signal?: AbortSignal | undefined;
  slotToken?: SlotToken | undefined;
}

interface AdmissionOptions extends StartOptions {
  localAgent?: LocalAgentRecord;
  /** Whom the caller has checked. */
  expected?: Owner;
}

export interface AdmissionParts {
  ground: Ground;
  authority: LiveAuthority;
  records: RunRecords;
  connections: ModelConnections;
  capacity: Capacity;
  workflowSlots: WorkflowSlots;
  retirement: Retirement;
  reservations: WorkingTreeReservations;
  dispatcher: Dispatcher;
}

/** The one door through which every run comes to be. A request that comes again gets the same run. */
export class RunAdmission {
  readonly #parts: AdmissionParts;

  constructor(parts: AdmissionParts) {
    this.#parts = parts;
  }

  /** A run without a saved agent. */
  start(request: unknown, options: StartOptions = {}): Promise<{ runId: string }> {
    // Copied before the wait in the queue, so a caller that changes its object afterwards does not
    // change what is checked and run.
    const copy = structuredClone(request);
    return this.#parts.ground.queue.admitted(() => this.startAdmitted(copy, options));
  }

  /** From inside the admission queue. */
  async startAdmitted(given: unknown, options: AdmissionOptions): Promise<{ runId: string }> {
    const { folders, policy } = this.#parts.ground;
    const provider = options.localAgent?.definition.execution?.provider;
    assertWanted(options);
    const request = checkedRunRequest(given, provider !== undefined);
    const folder = await folders.open(request.cwd);
    // The opened folder's path replaces the given one, so that the slot, the saved request and a
    // later repeat are all compared by the same path.
    request.cwd = folder.cwd;
    policy.assertCapturePolicy(folder.identity, request.allowMemoryWrites);
    if (provider) policy.assertCliPolicy(folder.identity);
    // Called here just for its refusal, before any endpoint is asked. `#launch` looks the slot up
    // again when it needs it.
    this.#slotOf(folder, request, options);
    if (options.expected && !isSameOwner(options.expected, folder.identity))
      throw new Error('Local agent identity changed');

    request.budget = checkedBudget(request.budget);
    // A missing routing mode counts as a comparison: two models with memory writes and no mode are
    // refused, while the same request with `fallback` passes.
    if (request.routingMode !== 'fallback' && request.models.length > 1 && request.allowMemoryWrites) {
      throw new Error('Comparison runs are read-only');
    }
    const run = await newRun(folder, request, await this.#destinationsOf(folder.identity, request), provider);
    if (options.localAgent) run.localAgent = structuredClone(options.localAgent);
    // The lookup and the launch share one section. Apart, two requests with the same id could both
    // find nothing saved, and the index read for one launch could be stale by the time it is
    // written.
    await folder.store.exclusive(RUN_INDEX, async () => {
      assertWanted(options);
      if (!(await this.#wasStarted(run))) await this.#launch(folder, run, options);
    });
    return { runId: run.snapshot.id };
  }

  /**
   * Gives one fingerprint per model, in the order of the request, and none for a CLI's run, which
   * has no models. A follow-up later compares the first one with the endpoint as it is then.
   */
  async #destinationsOf(identity: FolderIdentity, request: NativeRunRequest): Promise<string[]> {
    const { connections } = this.#parts;
    const destinations = [];
    for (const { endpointId, model } of request.models) {
      const { endpoint } = await connections.endpoint(identity, endpointId);
      assertModelFits(model, endpoint);
      if (endpoint.funding === 'credits') await connections.credit.creditAdmission(identity, request);
      if (request.localOnly && !endpoint.localInference)
        throw new Error('This task requires an endpoint explicitly approved for local inference');
      destinations.push(endpointFingerprint(endpoint));
    }
    return destinations;
  }

  /** Fails when the id is taken by another request, or was retired. */
  async #wasStarted(run: NativeRun): Promise<boolean> {
    const { id } = run.snapshot;
    const live = this.#parts.ground.runs.get(id);
    // A live run in another folder or of another owner already settles that the key was reused. A
    // live match settles nothing by itself: the saved record below decides.
    if (live && (!isSameOwner(live, run) || live.cwd !== run.cwd)) throw new Error(KEY_REUSED);
    const saved = await run.store.read<SavedRun>(runKey(id));
    if (saved) {
      // For the agent, only its presence is compared; the request must match in full. The same id
      // with another task is therefore an error, not a second run.
      if (!isSameOwner(saved, run) || !saved.localAgent !== !run.localAgent || !sameRecord(saved.request, run.request))
        throw new Error(KEY_REUSED);
      return true;
    }
    // Retiring a run removes its record, so without this list a late repeat of its request would
    // look new and run again.
    if ((await readRetiredIds(run.store)).includes(id))
      throw new Error('This task identifier was retired; it cannot be executed again');
    return false;
  }

  async #launch(folder: Folder, run: NativeRun, options: AdmissionOptions): Promise<void> {
    const { ground, records, capacity, retirement, dispatcher } = this.#parts;
    const { localAgent, request, attempt } = run;
    const slot = this.#slotOf(folder, request, options);
    // Comes before the retirement, so that a start refused for capacity has not cost an old run
    // its record.
    capacity.checkCapacity(
      { ...ownerOf(run), scope: localAgent?.scope, agent: localAgent?.definition, cliRoot: run.cli?.workspaceRoot },
      options.slotToken,
    );
    // The parent's id is passed on so that making room does not retire the very task that this run
    // continues.
    const index = await retirement.indexWithRoom(run.store, localAgent?.conversation?.parentRunId);
    if (slot) takeAlong(slot, run);

    const unlink = abortWith(options.signal, attempt.controller);
    try {
      assertWanted(options);
      await this.#reserveWorkingTree(run);
      await records.save(run);
      // The record is written before the index names it, so a crash between the two leaves no
      // entry that points to nothing.
      await run.store.write(RUN_INDEX, [...index, run.snapshot.id]);
      // The writes above took time, so folder, queue and slot are asked once more. After this
      // await nothing else is awaited before the dispatch, so the answers still hold then.
      await folder.check();
      ground.queue.assertRunning();
      if (this.#slotOf(folder, request, options)?.lifecycle.signal.aborted)
        throw new Error('Workflow reservation stopped');
    } catch (failure) {
      await dispatcher.releaseUnusedReservation(run);
      unlink();
      throw failure;
    }
    if (slot) endSlotWithRun(slot, attempt);
    ground.runs.add(run);
    // Not awaited: the caller gets the run's id while the work goes on. The caller's signal stays
    // linked until the dispatch settles.
    void dispatcher.dispatch(run).finally(unlink);
  }

  async #reserveWorkingTree(run: NativeRun): Promise<void> {
    const { authority, reservations } = this.#parts;
    if (!run.cli) return;
    // Authority is checked on both sides of taking the tree, as it may be lost during the wait.
    // The flag is set before the second check, so a refusal there finds the reservation marked as
    // held.
    await authority.check(run);
    await reservations.take(run.snapshot.id, run.cli.workspaceRoot);
    run.cli.reservationHeld = true;
    await authority.check(run);
  }

  /** Fails unless the caller's slot, if it names one, is still the one for this very run. */
  #slotOf(
    { identity, cwd }: Folder,
    request: NativeRunRequest,
    { slotToken, localAgent }: AdmissionOptions,
  ): WorkflowSlot | undefined {
    if (!slotToken) return undefined;
    const slot = this.#parts.workflowSlots.get(slotToken, request.clientRequestId);
    // A slot that is gone fails here too, since `undefined` never equals a path.
    if (slot?.cwd !== cwd || !isSameOwner(slot, identity) || !sameRecord(slot.agent, localAgent?.definition)) {
      throw new Error('Workflow capacity reservation changed');
    }
    return slot;
  }
}

function assertWanted({ signal }: StartOptions): void {
  if (signal?.aborted) throw new Error(CANCELLED);
}

async function newRun(
  { identity, cwd, store }: Folder,
  request: NativeRunRequest,
  destinations: string[],
  provider: CodingCliId | undefined,
): Promise<NativeRun> {
  // With a request key the key is the run's id, which is how a repeat is recognised. Without one
  // each request gets a random id and counts as new.
  const id = request.clientRequestId ?? randomUUID();
  return {
    ...ownerOf(identity),
    snapshot: { id, state: 'starting', text: '', results: [] },
    cwd,
    request,
    childIds: request.models.map((_, index) => invocationUuid(`${id}:selection:${index}`)),
    destinations,
    artifacts: [],
    ...(provider && {
      cli: { provider, dispatched: false, launchAttempted: false, workspaceRoot: await cliWorkingRoot(cwd) },
    }),
    store,
    attempt: newAttempt({ authorizeLiveStop: identity.authorizeLiveStop }),
  };
}

function takeAlong({ tools, guard, recovery }: WorkflowSlot, run: NativeRun): void {
  run.attempt.isStage = true;
  run.attempt.workflowTools = tools;
  if (recovery) run.workflowBinding = structuredClone(recovery.binding);
  if (guard) run.workflowControlled = true;
  if (!guard && !recovery) return;
  // Recovery's guard runs first; if it throws, the workflow's own guard is not asked.
  run.attempt.workflowGuard = async () => {
    await recovery?.guard();
    await guard?.();
  };
}
