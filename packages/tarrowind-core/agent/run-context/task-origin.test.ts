/*
 * Checks how a stored task origin is read, when it is refused, and which sentence and flags are
 * derived from it. Most cases change one field of a sound origin, so that a refusal can be traced
 * to that field.
 */
import { expect, it } from 'vitest';
import { describeTaskOrigin, readTaskOrigin } from './task-origin.ts';

/**
 * Upper-case digits are deliberate input: the id must be accepted and returned unchanged. The
 * refusals below alter its version digit and its variant digit.
 */
const id = '0A1B2C3D-0000-4000-B000-000000000000';
/**
 * An empty `recorded_at` is still sound, because only its type is checked.
 */
const origin = { source: 'tarrowind_task', run_id: id, operation_id: 'op', state: 'completed', recorded_at: '' };

it('reads only the known fields of a sound origin', () => {
  // The numeric `settled_at` is left out without spoiling the rest of the origin.
  expect(readTaskOrigin({ task_origin: { ...origin, settled_at: 5, more: 1 } })).toStrictEqual(origin);
});

it.each([
  { source: 'other' },
  { run_id: id.replace('-4', '-9') },
  { run_id: id.replace('-B', '-C') },
  { operation_id: '' },
  { state: 'lost' },
  { recorded_at: null },
])('refuses an origin with %j', (change) => {
  // No bare run id is present to fall back on, so a refused origin leaves nothing to describe.
  expect(describeTaskOrigin({ task_origin: { ...origin, ...change } }, 1)).toBeUndefined();
});

// Version 1.5 is not an integer, so the first sentence names no version.
it.each([
  ['completed', undefined, 1.5, `Saved from completed task ${id}`],
  ['completed', 'today', 2, `Saved from accepted task ${id}, version 2`],
  ['pending', undefined, 2, `From task ${id}, which has not completed, version 2`],
  ['failed', 'today', 3, `From a task that did not complete (failed, task ${id}), version 3; accepted by a person`],
])('describes a %s task accepted %s', (state, accepted_at, version, summary) => {
  expect(describeTaskOrigin({ task_origin: { ...origin, state }, accepted_at }, version)).toMatchObject({
    summary,
    verified: state === 'completed',
  });
});

it('counts a hold only while the document is proposed', () => {
  const held = (status: string) => describeTaskOrigin({ task_origin: origin, task_hold: true, status }, 1)?.held;
  expect([held('proposed'), held('active')]).toEqual([true, false]);
});

it('falls back on a bare run id, unverified', () => {
  // The state reads "completed" although nothing proves it; `verified` is what tells the two cases
  // apart.
  expect(describeTaskOrigin({ custom: { native_run_id: id } }, 4)).toMatchObject({
    state: 'completed',
    verified: false,
    summary: `Saved by task ${id}, version 4; the task outcome was not recorded by Vextal`,
  });
});
