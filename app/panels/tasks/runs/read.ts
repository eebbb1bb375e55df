/** Learns from the host how a task stands. The window never decides that by itself. */
import { batch } from '@preact/signals';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { agentFolder, ready, root } from '../../models/folder/folder-state.ts';
import { persistView } from '../drafts/save-view.ts';
import { isLive } from '../workspace/run-states.ts';
import { continueFromRunId, selectedRunId } from '../workspace/workspace-state.ts';
import { conversationOf, earlierTurnId, keepKnown, MAX_TURNS, note } from './run-facts.ts';
import { addRun, dropRun, goneRuns, knownRuns, runs, type TaskOutline, type TaskRunEntry } from './task-run.ts';

const UNREACHED = 'Connection unavailable. Showing the last confirmed output; task status is unconfirmed.';
const NEEDS_ATTENTION = 'This task needs attention. Check its connection and limits.';

/** The one request of each task whose answer still counts. */
const reads = new WeakMap<TaskRunEntry, Promise<RunStatus>>();

/** Makes sure that the window has an entry for a task that the host knows, and reads it. Never rejects. */
export async function restoreRun(agentId: string, task: TaskOutline): Promise<void> {
  if (!ready.value) return;
  const run = runs.value.get(task.runId) ?? addRun(agentId, root.value, task);
  // The roster may list a task before its start is answered.
  if (!run.confirmed.value) {
    batch(() => {
      run.confirmed.value = true;
      run.state.value = task.state;
    });
  }
  keepKnown(run);
  await readRun(run);
}

/** Reads the status, unless that is under way, then the earlier turns that the window lacks. Never rejects. */
export async function readRun(run: TaskRunEntry): Promise<void> {
  if (reads.has(run) || !run.confirmed.value) return;
  const isCurrent = agentFolder.ask();
  await readStatus(run);
  while (isCurrent()) {
    const turns = conversationOf(run);
    const runId = earlierTurnId(turns[0] ?? run);
    if (!runId || runs.value.has(runId) || goneRuns.value.has(runId) || turns.length === MAX_TURNS) return;
    const outline = { runId, state: 'completed', label: 'Previous turn', recalled: true } as const;
    await readStatus(addRun(run.agentId, run.root, outline));
  }
}

/** For before an action: the answer to an earlier read would tell of the time before it. */
export function dropRead(run: TaskRunEntry): void {
  reads.delete(run);
}

/** For after an action. */
export function readAfresh(run: TaskRunEntry): Promise<void> {
  dropRead(run);
  return readRun(run);
}

async function readStatus(run: TaskRunEntry): Promise<void> {
  const isCurrent = agentFolder.ask();
  const read = bridge.nativeAgent.status(run.id, run.root);
  const counts = () => isCurrent() && reads.get(run) === read;
  reads.set(run, read);
  try {
    const status = await read;
    if (counts()) batch(() => take(run, status));
  } catch (failure) {
    if (counts()) batch(() => noteUnread(run, failure));
  }
  if (reads.get(run) === read) reads.delete(run);
}

function noteUnread(run: TaskRunEntry, failure: unknown): void {
  const isGone = TarrowindCopy.hostCode(failure) === 'NATIVE_RUN_UNAVAILABLE';
  if (isGone && run.outline.recalled && !run.said.value) forget(run);
  else note(run, { connectionMessage: TarrowindCopy.error(failure, { fallback: UNREACHED }) });
}

/** A recalled task that is gone is none: where it was selected, the composer starts a new one. */
function forget(run: TaskRunEntry): void {
  dropRun(run);
  knownRuns.delete(run.id);
  if (selectedRunId.value === run.id) selectedRunId.value = null;
  if (continueFromRunId.value === run.id) continueFromRunId.value = null;
  persistView();
}

function take(run: TaskRunEntry, status: RunStatus): void {
  const before = run.said.value;
  const localTask = status.localTask ?? before?.localTask;
  run.said.value = { ...status, text: status.text || before?.text || '', ...(localTask && { localTask }) };
  run.state.value = status.state;
  keepKnown(run);
  note(run, {
    lastUpdated: Date.now(),
    connectionMessage: undefined,
    error: failureOf(status),
    ...(!isLive(status.state) && { stopRequested: false }),
    ...(status.approval?.id !== before?.approval?.id && { approvalAnswered: false }),
  });
}

function failureOf({ state, error, recovery }: RunStatus): string | undefined {
  if (error === nativeCodeMessages.NATIVE_PRIVATE_MODE) return taskFailures.stoppedByPrivateMode;
  // What broke off because the user stopped the task is no failure.
  if (!error || state === 'aborted') return undefined;
  // This one asks to resume the task, which is not always possible.
  if (error === taskFailures.interrupted && recovery?.state !== 'available') return taskFailures.brokenOff;
  return TarrowindCopy.error(error, { fallback: NEEDS_ATTENTION });
}
