/*
 * Checks that stopping a run's attempt aborts its slot's lifecycle, whether the abort precedes
 * endSlotWithRun or follows it; a repeated abort changes nothing.
 */
import { expect, test } from 'vitest';
import { newAttempt } from '../run/run.ts';
import { endSlotWithRun, type WorkflowSlot } from './slots.ts';

test.each(['before', 'after'])('a run that the user stops %s it took its slot ends that slot', (when) => {
  const [lifecycle, attempt] = [new AbortController(), newAttempt({})];
  if (when === 'before') attempt.controller.abort();
  endSlotWithRun({ lifecycle } as WorkflowSlot, attempt);
  attempt.controller.abort();
  expect(lifecycle.signal.aborted).toBe(true);
});
