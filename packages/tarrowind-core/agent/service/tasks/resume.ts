import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { sameRecord } from '../../records/digests.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import type { Dispatcher } from '../execution/dispatch.ts';
import type { RunRecords } from '../records/run-records.ts';
import { isSameOwner, type NativeRun, newAttempt, ownerOf } from '../run/run.ts';
import type { Capacity } from './capacity.ts';
import { recovery } from './recovery.ts';

/** Executes a model run again under its own id. Its journal replays what was done, and refuses what is uncertain. */
export class RunResumer {
  readonly #ground: Ground;
  readonly #records: RunRecords;
  readonly #capacity: Capacity;
  readonly #dispatcher: Dispatcher;

  constructor(ground: Ground, records: RunRecords, capacity: Capacity, dispatcher: Dispatcher) {
    this.#ground = ground;
    this.#records = records;
    this.#capacity = capacity;
    this.#dispatcher = dispatcher;
  }

  /** With an agent's id, only that agent's own task is resumed, and only when its records prove it safe. */
  resume(runId: unknown, cwd: unknown, agentId?: string): Promise<{ runId: string }> {
    const { queue, folders, policy } = this.#ground;
    return queue.admitted(async () => {
      const run = await this.#records.loadAuthorizedRun(runId, cwd);
      const folder = await folders.open(run.cwd);
      assertReplayable(run);
      policy.assertCapturePolicy(folder.identity, run.request.allowMemoryWrites);
      if (!isSameOwner(folder.identity, run)) throw new Error('Execution identity changed');
      if (agentId && !isTaskAsStarted(run, folder, agentId)) {
        throw needsReview('Only the original named local agent task with no pending memory saves can be resumed');
      }
      if (run.attempt.execution || run.snapshot.state === 'completed') await folder.check();
      else await this.#restart(run, folder, agentId !== undefined);
      return { runId: run.snapshot.id };
    });
  }

  async #restart(run: NativeRun, folder: Folder, needsProof: boolean): Promise<void> {
    const { state } = run.snapshot;
    if (needsProof && state !== 'needs_attention' && state !== 'error')
      throw needsReview('This task state cannot be resumed');
    if (run.pendingMemories?.length)
      throw needsReview('Pending memory saves require review before this task can resume');
    const agent = run.localAgent && (await savedAgent(folder, run.localAgent.definition.id));
    if (run.localAgent && (!agent || agent.paused)) throw new Error('This local agent is paused or unavailable');
    if (agent && run.request.allowMemoryWrites && agent.memoryMode !== 'read-write') {
      throw needsReview('Memory permission changed; review this task before resuming');
    }
    this.#capacity.checkCapacity({ ...ownerOf(run), scope: folder.scope, agent });
    if (needsProof && (await recovery(run))?.state !== 'available') {
      throw needsReview('This task requires review and reconciliation before it can resume');
    }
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

function isTaskAsStarted({ localAgent, request, cwd }: NativeRun, folder: Folder, agentId: string): boolean {
  if (!localAgent?.preference || localAgent.definition.id !== agentId || localAgent.scope !== folder.scope)
    return false;
  const { endpointId, model, budget, localOnly } = localAgent.preference;
  const isOnSavedModel = !request.routingMode && sameRecord(request.models, [{ endpointId, model }]);
  return isOnSavedModel && request.cwd === cwd && sameRecord(request.budget, budget) && request.localOnly === localOnly;
}
