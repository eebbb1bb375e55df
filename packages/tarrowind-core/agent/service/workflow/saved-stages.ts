/*
 * Answers questions about saved workflow runs from the store, the run index and the state of the
 * live service. Methods that read a folder first assert that this process still owns the service,
 * then open the folder. Recovery and the wait check accept only a parked run whose binding and
 * checkpoint hold. The two observations serve roles that must know that a run failed or never
 * began. A caller that works on a handoff takes its lease first and asserts it as it goes.
 */
import { join } from 'node:path';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { acquireOwnerLock } from '../../../engine/instance/owner-lock.ts';
import { canonicalDigest, sameRecord } from '../../records/digests.ts';
import { verifyDelegatedCheckpoint } from '../../run-loop/delegated-checkpoint.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import { RUN_INDEX, readRetiredIds, readRunIndex } from '../records/run-index.ts';
import type { TaskSummaries } from '../records/task-summaries.ts';
import { isParked, isSameOwner, runKey, type SavedRun } from '../run/run.ts';
import type { WorkflowSlots } from '../tasks/slots.ts';

const INDEX_DAMAGED = 'Original workflow index requires review';

/** Each member must equal the saved binding's member of that name. */
export type BindingMembers = Record<string, unknown>;

export interface WorkflowOwnershipLease {
  assertOwned(): Promise<void>;
  release(): Promise<void>;
}

/** What became of the runs of a workflow's stages, for a role that starts again. What cannot be confirmed is false. */
export class SavedStages {
  readonly #ground: Ground;
  readonly #workflowSlots: WorkflowSlots;
  readonly #summaries: TaskSummaries;
  readonly #assertProcessOwnership: () => Promise<void>;

  constructor(
    ground: Ground,
    workflowSlots: WorkflowSlots,
    summaries: TaskSummaries,
    assertProcessOwnership: () => Promise<void>,
  ) {
    this.#ground = ground;
    this.#workflowSlots = workflowSlots;
    this.#summaries = summaries;
    this.#assertProcessOwnership = assertProcessOwnership;
  }

  /** Keeps every other process, such as one left over, from working on the same handoff. */
  async acquireWorkflowOwnership(cwd: string, handoffId: string): Promise<WorkflowOwnershipLease> {
    if (!isUuid(handoffId)) throw new Error('Invalid original workflow');
    const { accountId, subject } = (await this.#open(cwd)).identity;
    // The lock's name is a digest of account, subject and handoff. The folder is not part of it,
    // so the same handoff opened from two folders of one owner still meets the same lock.
    const lock = await acquireOwnerLock(
      join(this.#ground.directory, 'workflow-owners', `${canonicalDigest([accountId, subject, handoffId])}.owner`),
    );
    if (!lock) throw new Error('The original workflow is still owned by another process');
    return {
      // Holding the lock file is not enough: the process must still own the service, and the queue
      // must still be running.
      assertOwned: async () => {
        await this.#assertProcessOwnership();
        await lock.assertOwned();
        this.#ground.queue.assertRunning();
      },
      release: lock.release,
    };
  }

  async canRestoreWorkflowWait(cwd: string, runId: string, members: BindingMembers): Promise<boolean> {
    // The id is tested first because it becomes part of a store key. A malformed one gives false
    // without opening the folder.
    return isUuid(runId) && (await restorable(await this.#open(cwd), runId, members)) !== undefined;
  }

  async recoverWorkflowAssignments(
    cwd: string,
    members: BindingMembers,
  ): Promise<{ id: string; run_id: string; created_at: string }[]> {
    const folder = await this.#open(cwd);
    const assignments = [];
    for (const runId of await readRunIndex(folder.store, INDEX_DAMAGED)) {
      // An idle role asks at every tick.
      const run = (await this.#summaries.of(folder.store, runId))?.parked
        ? await restorable(folder, runId, members)
        : undefined;
      // A run that fails any test is passed over without an error, so one unsound record does not
      // keep the others from being recovered. A damaged index, however, fails the whole call.
      if (!run?.workflowBinding || !run.localAgent) continue;
      const { handoffId, workflowRunId } = run.workflowBinding;
      assignments.push({ id: handoffId, run_id: workflowRunId, created_at: run.localAgent.createdAt });
    }
    return assignments;
  }

  async observeFailedWorkflowRun(
    cwd: string,
    runId: string,
    agentId: string,
    members: BindingMembers,
  ): Promise<boolean> {
    if (!isUuid(runId) || !isUuid(agentId)) return false;
    const folder = await this.#open(cwd);
    const run = await boundRun(folder, runId, members);
    const hasFailed = run?.snapshot.state === 'error' || run?.snapshot.state === 'aborted';
    // A saved failure does not count while the run is still executing here, as it may not have
    // finished its work. The agent must also be the one that the caller expects.
    if (!hasFailed || run.localAgent?.definition.id !== agentId || this.#ground.runs.isExecuting(runId)) return false;
    await folder.check();
    return true;
  }

  /** Whether a run of this id never was, and is not about to be. */
  async observeUnadmittedWorkflowRun(cwd: string, runId: string, agentId: string): Promise<boolean> {
    if (!isUuid(runId) || !isUuid(agentId)) return false;
    const folder = await this.#open(cwd);
    const { store } = folder;
    // Looks in each place where a run could show itself: live runs, reserved slots, the store, the
    // index and the retired ids. A trace in any of them gives false, and so does an agent that is
    // missing or paused.
    const observe = async () => {
      await this.#assertProcessOwnership();
      await folder.check();
      const agent = await savedAgent(folder, agentId);
      if (
        !agent ||
        agent.paused ||
        this.#ground.runs.get(runId) ||
        this.#workflowSlots.isReserved(runId) ||
        (await store.has(runKey(runId)))
      )
        return false;
      // When either list cannot be read, the run's absence cannot be shown. The error therefore
      // becomes false, not a failure of the call.
      const lists = await Promise.all([readRunIndex(store, INDEX_DAMAGED), readRetiredIds(store)]).catch(
        () => undefined,
      );
      if (!lists || lists.flat().includes(runId)) return false;
      await folder.check();
      return true;
    };
    // Runs under the index's exclusive lock, so that no run can be entered there by another holder
    // between the separate looks.
    return this.#ground.queue.admitted(() => store.exclusive(RUN_INDEX, observe));
  }

  async #open(cwd: string): Promise<Folder> {
    await this.#assertProcessOwnership();
    return this.#ground.folders.open(cwd);
  }
}

/**
 * Gives the run only if it is parked, has a workflow wait and its delegated checkpoint verifies.
 * The cheaper tests on the record come before the checkpoint is read.
 */
async function restorable(folder: Folder, runId: string, members: BindingMembers): Promise<SavedRun | undefined> {
  const run = await boundRun(folder, runId, members);
  if (!run?.workflowWait || !run.localAgent || !isParked(run)) return undefined;
  return (await verifyDelegatedCheckpoint(folder.store, run, run.workflowWait)) ? run : undefined;
}

async function boundRun(
  { store, identity, cwd }: Folder,
  runId: string,
  members: BindingMembers,
): Promise<SavedRun | undefined> {
  const run = await store.read<SavedRun>(runKey(runId));
  const binding = run?.workflowBinding;
  // The record must carry its own id and belong to this owner and folder. A binding of any version
  // but 1 is treated as no match.
  if (!run || binding?.version !== 1 || run.snapshot.id !== runId || !isSameOwner(run, identity) || run.cwd !== cwd)
    return undefined;
  // Only the members that the caller names are compared: with two named, both must equal the
  // binding's, and its other members are ignored. An empty set matches any bound run.
  return Object.entries(members).every(([name, value]) => sameRecord(binding[name], value)) ? run : undefined;
}
