/** A model that waits for a delegated request is parked in that one call, instead of paying for a turn a second. */
import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { canonicalDigest } from '../../../records/digests.ts';
import { type ObservationCheckpoint, verifyDelegatedCheckpoint } from '../../../run-loop/delegated-checkpoint.ts';
import type { ModelTool } from '../../../run-loop/tool.ts';
import { type JournalEntry, journalKey } from '../../../store/operation-journal.ts';
import type { ModelRun } from './model-run.ts';

const LOOK_AGAIN_MS = 1000;

const PARKING_NOTE =
  ' In this native model task, observe parks until the original reviewed result is available or an error/Stop occurs, without further model turns. Request other children and finish independent work before observing. After restart, only a protected confirmed observation can continue under the same live original lease and unchanged approval, context and model. Other interrupted work requires attention; generic Resume cannot restore child tools.';

/** The delegation tool, whose "observe" returns only when there is something to see. */
export function parkingObservations(model: ModelRun, tool: ModelTool): ModelTool {
  return {
    ...tool,
    description: tool.description + PARKING_NOTE,
    // Every look goes through the wrapped tool, and this loop ends only by returning a result or
    // by throwing.
    async execute(data, call) {
      // For other actions this is no request id, so the first result is returned and the loop runs
      // once.
      const requestId = isRecord(data) && data.action === 'observe' && data.requestId;
      for (;;) {
        // Each look gets its own copy, so a tool that alters its arguments affects neither the
        // pending check nor the next look.
        const result = await tool.execute(structuredClone(data), call);
        if (!isUuid(requestId) || !tool.isPendingObservation?.(data, result)) return result;
        // Kept before the pause, so that a restart during the wait finds the checkpoint in the
        // saved run.
        await keepCheckpoint(model, call.operationId, requestId);
        // Aborting the call rejects the sleep, which ends the wait at once.
        await sleep(LOOK_AGAIN_MS, undefined, { signal: call.signal });
        // The next look counts as a new effect of the same call: the route is checked and the call
        // admitted again, and a failure there ends the wait.
        await model.beforeEffect(call.operationId);
        await model.current();
      }
    },
  };
}

/**
 * Runs on every round but saves once: after that `workflowWait` is set and it returns at once. A
 * run without a workflow binding keeps nothing.
 */
async function keepCheckpoint(model: ModelRun, operationId: string, childRequestId: string): Promise<void> {
  const { run, route } = model;
  if (!run.workflowBinding || run.workflowWait) return;
  const entry = await run.store.read<JournalEntry>(journalKey(route.modelRunId, operationId));
  if (!entry) return;
  const checkpoint: ObservationCheckpoint = {
    version: 1,
    binding: structuredClone(run.workflowBinding),
    runId: run.snapshot.id,
    modelRunId: route.modelRunId,
    requestDigest: canonicalDigest(run.request),
    contextDigest: canonicalDigest(model.frozen),
    destination: route.destination,
    operation: entry.operation,
    childRequestId,
  };
  // The same check decides later whether the look may be taken up again. A checkpoint that fails
  // it now is not saved, and the wait simply goes on.
  if (!(await verifyDelegatedCheckpoint(run.store, run, checkpoint))) return;
  // It stays on the run until the journal completes this very operation.
  run.workflowWait = checkpoint;
  await model.services.records.save(run);
}
