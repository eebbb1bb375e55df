/** What follows from a task's entry, and the ways to change its marks. */
import type { WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { isLive } from '../workspace/run-states.ts';
import { knownRuns, type RunNotes, type RunWork, runs, type TaskRunEntry } from './task-run.ts';

export const MAX_TURNS = 20;

export function labelOf({ said, outline }: TaskRunEntry): string {
  const task = said.value?.localTask;
  return task?.label || task?.task || outline.label || 'Saved task';
}

/** Until its status has been read, nobody knows of a recalled task that it is at work. */
export function isAtWork({ state, outline, said }: TaskRunEntry): boolean {
  return isLive(state.value) && (!outline.recalled || said.value !== undefined);
}

/** Such a task can be resumed, unless its status says what is in the way. */
export function hasBrokenOff({ state }: TaskRunEntry): boolean {
  return state.value === 'needs_attention' || state.value === 'error';
}

/** The last status of a task that has ended may still carry one. */
export function waitingApproval({ state, said }: TaskRunEntry): WaitingApproval | undefined {
  return isLive(state.value) ? said.value?.approval : undefined;
}

export function isStopping({ doing, notes }: TaskRunEntry): boolean {
  return doing.value.has('stop') || notes.value.stopRequested === true;
}

export function earlierTurnId({ said }: TaskRunEntry): string | undefined {
  return said.value?.localTask?.continueFromRunId;
}

/** The task with those of its earlier turns that the window holds, oldest first. */
export function conversationOf(last: TaskRunEntry): TaskRunEntry[] {
  const turns: TaskRunEntry[] = [];
  let turn: TaskRunEntry | undefined = last;
  while (turn && !turns.includes(turn) && turns.length < MAX_TURNS) {
    turns.unshift(turn);
    turn = runs.value.get(earlierTurnId(turn) ?? '');
  }
  return turns;
}

/** Why a decision failed stands beside the question, for as long as the task still asks it. */
export function refusalOfDecision(run: TaskRunEntry): string | undefined {
  const { refusal } = run.notes.value;
  return refusal?.approvalId && refusal.approvalId === waitingApproval(run)?.id ? refusal.text : undefined;
}

/** A note that is given as undefined is taken away. */
export function note(run: TaskRunEntry, change: RunNotes): void {
  run.notes.value = { ...run.notes.value, ...change };
}

/** Marks the task for as long as the work takes. A second work of the same kind is ignored, not queued. */
export async function whileDoing(run: TaskRunEntry, kind: RunWork, work: () => Promise<void>): Promise<void> {
  if (run.doing.value.has(kind)) return;
  run.doing.value = new Set([...run.doing.value, kind]);
  try {
    await work();
  } finally {
    run.doing.value = new Set([...run.doing.value].filter((other) => other !== kind));
  }
}

/**
 * Does what the user asked of a task that the host knows. Never rejects.
 * @param fallback tells of a failure that has no sentence of its own
 */
export function act(
  run: TaskRunEntry,
  kind: Exclude<RunWork, 'start'>,
  fallback: string,
  work: () => Promise<void>,
): Promise<void> {
  const approvalId = kind === 'answer' ? waitingApproval(run)?.id : undefined;
  return whileDoing(run, kind, async () => {
    note(run, { refusal: undefined });
    await work().catch((failure) => {
      note(run, { refusal: { text: TarrowindCopy.error(failure, { fallback }), approvalId } });
    });
  });
}

/** For after every change of the state that the host has told of. */
export function keepKnown({ id, state }: TaskRunEntry): void {
  if (isLive(state.value)) knownRuns.add(id);
  else knownRuns.delete(id);
}
