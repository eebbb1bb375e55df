/*
 * Gives the state of a task its words and its tone, and tells whether the task is still going on.
 * Both tables are typed by `TaskState`, so a state added there does not compile until each has a
 * row for it.
 */
import type { RunState } from '@tarrowind/shared/agent/views/agents.ts';
import { rowOf } from '../../../windows/copy/row-of.ts';
import type { Tone } from '../../../windows/look/tone.ts';

/** Only the window knows the last two: a start that was not confirmed, and a saved task that is being read again. */
export type TaskState = RunState | 'uncertain' | 'recovering';

const LABELS: Record<TaskState, string> = {
  starting: 'Starting',
  running: 'Working',
  completed: 'Completed',
  limited: 'Limit reached',
  aborted: 'Stopped',
  needs_attention: 'Needs attention',
  error: 'Couldn’t finish',
  uncertain: 'Start unconfirmed',
  recovering: 'Checking saved progress',
};

const TONES: Record<TaskState, Tone> = {
  starting: 'accent',
  running: 'accent',
  completed: 'ok',
  limited: 'warn',
  aborted: 'muted',
  needs_attention: 'warn',
  error: 'danger',
  uncertain: 'warn',
  recovering: 'muted',
};

export function stateTone(state: TaskState): Tone {
  return TONES[state];
}

export function stateLabel(state: TaskState): string {
  // A state without a row, as a host may send one unknown here, reads as needing attention.
  return rowOf(LABELS, state) ?? LABELS.needs_attention;
}

export function isLive(state: TaskState): boolean {
  // `uncertain` does not count: nothing has confirmed that such a run began.
  return state === 'starting' || state === 'running' || state === 'recovering';
}
