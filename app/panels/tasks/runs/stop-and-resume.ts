/*
 * Stops or resumes a task on the host, then reads its status and the roster again to learn how it
 * ended. Both actions run their host call inside act with their own message for a failure, and
 * both skip the closing reading once the folder has changed. Sign-out is handled apart: a run that
 * belongs to a former user is cancelled without a word.
 */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { agentFolder, ready } from '../../models/folder/folder-state.ts';
import { refreshRoster } from '../workspace/refresh-roster.ts';
import { capacity, findAgent, signIn } from '../workspace/workspace-state.ts';
import { dropRead, readAfresh } from './read.ts';
import { act, hasBrokenOff, isStopping, keepKnown, note } from './run-facts.ts';
import type { TaskRunEntry } from './task-run.ts';

const STOP_UNCONFIRMED = 'Stop could not be confirmed. The last output is preserved; try Stop again.';
const RESUME_UNCONFIRMED = 'Couldn’t confirm recovery. Checking this same task again shortly.';

/** Asks the host to stop the task. Its state changes only when a status says so. Never rejects. */
export async function cancelRun(run: TaskRunEntry): Promise<void> {
  if (!run.confirmed.value || isStopping(run)) return;
  const isCurrent = agentFolder.ask();
  // Set as the last step of the work below, so a cancel that rejects leaves it false and no
  // reading follows. An answer with cancelled false still counts, and the status is read to find
  // out why.
  let answered = false;
  dropRead(run);
  await act(run, 'stop', STOP_UNCONFIRMED, async () => {
    const { cancelled } = await bridge.nativeAgent.cancel(run.id);
    const connectionMessage = cancelled
      ? 'Stop requested. Waiting for confirmed task status.'
      : 'No running task was confirmed. Checking its status.';
    note(run, { stopRequested: cancelled, connectionMessage });
    answered = true;
  });
  if (answered && isCurrent()) await catchUp(run);
}

/** For a task of a user who has signed out since. There is nobody to tell of a failure. */
export function stopUnasked(runId: string): void {
  bridge.nativeAgent.cancel(runId).catch(() => {});
}

export function recoveryOf(run: TaskRunEntry) {
  return hasBrokenOff(run) ? run.said.value?.recovery : undefined;
}

export function mayResume(run: TaskRunEntry): boolean {
  const agent = findAgent(run.agentId);
  if (!ready.value || !agent || run.doing.value.has('resume') || recoveryOf(run)?.state !== 'available') return false;
  const { active, limit } = capacity.value;
  // Both limits are strict: with maxConcurrentRuns at 2, an agent with one active task may resume
  // another and an agent with two may not.
  return !agent.paused && agent.activeTasks.length < agent.maxConcurrentRuns && active < limit;
}

/** Has the host go on with an interrupted task, under the same id. Never rejects. */
export async function resumeRun(run: TaskRunEntry): Promise<void> {
  if (!mayResume(run)) return;
  const [isCurrent, isSameUser] = [agentFolder.ask(), signIn.ask()];
  dropRead(run);
  run.state.value = 'recovering';
  keepKnown(run);
  await act(run, 'resume', RESUME_UNCONFIRMED, async () => {
    const resumed = await bridge.nativeAgent.resumeLocalAgent({ cwd: run.root, agentId: run.agentId, runId: run.id });
    // The user comes first: after a sign-out the run is cancelled under the id that the host
    // returned, whichever it is. For the same user a different id counts as a failed resume.
    if (!isSameUser()) stopUnasked(resumed.runId);
    else if (resumed.runId !== run.id) throw new Failure(UNEXPLAINED);
  });
  // Unlike after a stop, this follows a failed resume too, because the state already says
  // "recovering" and needs a status to correct it.
  if (isCurrent()) await catchUp(run);
}

async function catchUp(run: TaskRunEntry): Promise<void> {
  await readAfresh(run);
  await refreshRoster();
}
