/*
 * Stops a run in one of two ways. One that executes is aborted after its own live check and ends
 * later by itself, so the answer is only "requested". Any other is loaded within the queue and, if
 * still open, saved as aborted.
 */
import type { Told } from '@tarrowind/shared/agent/exchange.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { Ground } from '../access/ground.ts';
import type { RunRecords } from '../records/run-records.ts';
import type { AgentTable } from '../requests/table.ts';
import { isUnderWay, type NativeRun } from '../run/run.ts';

const UNAVAILABLE = 'Run unavailable in this session';

/** The user's Stop. For a run that executes it needs neither the service nor a turn in the queue, so it always works. */
export async function cancel(
  { runs, queue }: Ground,
  records: RunRecords,
  runId: unknown,
): Promise<Told<AgentTable['cancel']>> {
  if (!isUuid(runId)) throw new Error(UNAVAILABLE);
  const live = runs.get(runId);
  const attempt = live?.attempt;
  if (live && attempt?.execution) {
    // A missing check counts as a refusal. The run is looked up again because it may have been
    // forgotten or replaced during the wait.
    if (!(await attempt.authorizeLiveStop?.()) || runs.get(runId) !== live) throw new Error(UNAVAILABLE);
    // The execution that was to be stopped may have ended meanwhile, or a resume may have put a
    // new attempt in its place, which this Stop must not hit.
    if (live.attempt !== attempt || !attempt.execution) return { cancelled: false };
    stop(live);
    return { cancelled: true, state: 'requested' };
  }

  return queue.admitted(async () => {
    const run = await records.loadAuthorizedRun(runId);
    const { snapshot } = run;
    stop(run);
    const isOpen = isUnderWay(snapshot) || snapshot.state === 'error' || snapshot.state === 'needs_attention';
    // A completed run keeps its state. A failed one becomes aborted and loses its error and cause,
    // which would contradict the new state.
    if (isOpen && !run.attempt.execution) {
      snapshot.state = 'aborted';
      delete snapshot.error;
      delete snapshot.stopCause;
      await records.save(run);
    }
    return { cancelled: true };
  });
}

function stop(run: NativeRun): void {
  // Set before the abort, because abort listeners run synchronously and may already read it.
  run.usageStopRequested = true;
  run.attempt.controller.abort();
}
