/*
 * Resumes an interrupted model run by giving it a new attempt and dispatching it again. The run is
 * loaded and authorized first, then its kind, owner and agent are checked, and #restart applies
 * the conditions that may have changed since it was started. A resumption that names an agent must
 * also pass the proof from Recoveries; one without an agent id skips that proof but not the checks
 * on notes, pausing and capacity.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import type { Dispatcher } from '../execution/dispatch.ts';
import type { RunRecords } from '../records/run-records.ts';
import { isSameOwner, type NativeRun, newAttempt, ownerOf } from '../run/run.ts';
import type { Capacity } from './capacity.ts';
import { notesObstacle, type Recoveries } from './recovery.ts';

const REFUSALS = {
  unsaved_notes: 'Pending memory saves require review before this task can resume',
  notes_not_allowed: 'Memory permission changed; review this task before resuming',
};

/** Executes a model run again under its own id. Its journal replays what was done, and refuses what is uncertain. */
export class RunResumer {
  readonly #ground: Ground;
  readonly #records: RunRecords;
  readonly #capacity: Capacity;
  readonly #dispatcher: Dispatcher;
  readonly #recoveries: Recoveries;

  constructor(ground: Ground, records: RunRecords, capacity: Capacity, dispatcher: Dispatcher, recoveries: Recoveries) {
    this.#ground = ground;
    this.#records = records;
    this.#capacity = capacity;
    this.#dispatcher = dispatcher;
    this.#recoveries = recoveries;
  }

  /** With an agent's id, only that agent's own task is resumed, and only when its records prove it safe. */
  resume(runId: unknown, cwd: unknown, agentId?: string): Promise<{ runId: string }> {
    const { queue, folders, policy } = this.#ground;
    return queue.admitted(async () => {
      const run = await this.#records.loadAuthorizedRun(runId, cwd);
      const folder = await folders.open(run.cwd);
      // Workflow and CLI runs are turned away here, before the shortcut for completed runs, so
      // even a finished one gets a refusal.
      assertReplayable(run);
      policy.assertCapturePolicy(folder.identity, run.request.allowMemoryWrites);
      if (!isSameOwner(folder.identity, run)) throw new Error('Execution identity changed');
      if (agentId && (run.localAgent?.definition.id !== agentId || run.localAgent.scope !== folder.scope)) {
        throw needsReview('Only the original named local agent task with no pending memory saves can be resumed');
      }
      // A run that already has an execution, or is completed, is not dispatched again. The caller
      // still gets its id, so a repeated request does no second piece of work.
      if (run.attempt.execution || run.snapshot.state === 'completed') await folder.check();
      else await this.#restart(run, folder, agentId !== undefined);
      return { runId: run.snapshot.id };
    });
  }

  async #restart(run: NativeRun, folder: Folder, needsProof: boolean): Promise<void> {
    const { state } = run.snapshot;
    if (needsProof && state !== 'needs_attention' && state !== 'error')
      throw needsReview('This task state cannot be resumed');
    // The agent is loaded as it is now, not as the run recorded it, so that a pause or a changed
    // memory mode since the start counts.
    const agent = run.localAgent && (await savedAgent(folder, run.localAgent.definition.id));
    if (run.localAgent && (!agent || agent.paused)) throw new Error('This local agent is paused or unavailable');
    // Asked ahead of the proof, which would also stop on notes, so that the user gets the specific
    // sentence from REFUSALS.
    const obstacle = notesObstacle(run, agent);
    if (obstacle) throw needsReview(REFUSALS[obstacle]);
    this.#capacity.checkCapacity({ ...ownerOf(run), scope: folder.scope, agent });
    // Recoveries answers undefined for some runs it has nothing to say about. That is no proof
    // either, so anything but available is refused.
    if (needsProof && (await this.#recoveries.of(run))?.state !== 'available') {
      throw needsReview('This task requires review and reconciliation before it can resume');
    }
    // The folder is checked last, after the awaits above, and the new attempt takes its
    // authorizeLiveStop from this check.
    const { authorizeLiveStop } = await folder.check();
    await this.#dispatcher.dispatchAgain(run, newAttempt({ authorizeLiveStop }));
  }
}

/** For what trying again will not change. */
function needsReview(message: string): AgentRefusal {
  return new AgentRefusal('NATIVE_CONTINUATION_UNCERTAIN', message);
}

function assertReplayable({ workflowBinding, workflowControlled, cli }: NativeRun): void {
  if (workflowBinding || workflowControlled) {
    throw new Error('This workflow requires its original approved host and lease; generic Resume cannot restore it.');
  }
  if (!cli) return;
  throw new AgentRefusal(
    'NATIVE_CLI_REVIEW',
    'CLI tasks may have changed files. Review the result and explicitly start a new task or continue a completed conversation; interrupted work cannot be replayed.',
  );
}
