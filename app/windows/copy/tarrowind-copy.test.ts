/*
 * Exercises the catalogue through its public object, mostly with tables of inputs and the text
 * expected for each. The cases sit at the edges: unlisted keys, names that objects inherit, values
 * of the wrong type and the bounds of numbers. Importing the module also defines the global that
 * the first test reads.
 */
import { expect, test } from 'vitest';
import { TarrowindCopy as copy } from './tarrowind-copy.ts';

test('a page can replace neither the catalogue nor a member of it', () => {
  // It may be that of an earlier test file in this process, which cannot be replaced either.
  const catalogue = Reflect.get(globalThis, 'TarrowindCopy');
  // Compares names only, because the global may hold another instance with functions of its own.
  expect(Object.keys(catalogue)).toEqual(Object.keys(copy));
  // Reflect.set reports a refusal as false, where a plain assignment in a module would throw.
  expect(Reflect.set(globalThis, 'TarrowindCopy', {})).toBe(false);
  expect(Reflect.set(catalogue, 'error', String)).toBe(false);
  expect(Reflect.get(globalThis, 'TarrowindCopy')).toBe(catalogue);
});

// The first row needs no restart and has no instruction, so its note is empty. In the last row the
// instruction only causes a note to appear; its own text stays out of it.
test.each([
  [{ hostId: 'cursor', action: 'uninstall' }, /^$/],
  [{ hostId: 'cursor', action: 'uninstall', restartRequired: true }, /^Save your work, then restart Cursor/],
  [{ hostId: 'codex', action: 'uninstall', restartRequired: true }, /^Start a new Codex task to finish/],
  [{ hostId: 'codex', action: 'install', restartRequired: true }, /^Start a new Codex task when .* with \/hooks\.$/],
  [{ hostId: 'other', action: 'repair', activationInstruction: 'rm -rf' }, /^Restart your agent when/],
])('the note of the plan %j', (plan, note) => {
  expect(copy.planSummary(plan).note).toMatch(note);
});

test('a plan shows only a strict version, and steps only for an install', () => {
  const update = (targetVersion: string) => copy.planSummary({ hostId: 'codex', action: 'update', targetVersion }).copy;
  expect(update('1.2.3-rc.1')).toMatch(/^Install Vextal 1.2.3-rc.1 for Codex/);
  // The leading "v" fails the strict pattern, so the version disappears together with the space
  // before it.
  expect(update('v1.2.3')).toMatch(/^Install Vextal for Codex/);
  expect(copy.planSummary({ action: 'install' }).steps).toEqual([
    expect.stringMatching(/prompts are then sent .* every folder/),
    expect.any(String),
  ]);
  // An unlisted action shares the install dialog's title and button but not its steps.
  expect(copy.planSummary({ action: 'other' })).toMatchObject({ steps: [], button: 'Install Vextal' });
});

// The first two rows show that the phrase about a new task is found in any letter case, while the
// same words apart from each other do not count. "toString" must not find an inherited member.
test.each([
  [
    { kind: 'succeeded', detail: 'Start a NEW Codex task' },
    'Restart Codex when you’re ready. Approve Vextal if asked.',
  ],
  [{ kind: 'succeeded', detail: 'A new and better task' }, 'The Vextal update is installed.'],
  [{ kind: 'blocked', detail: 'EBUSY' }, 'The update hasn’t been installed yet.'],
  [{ kind: 'skipped-inspection-unavailable', detail: 'EBUSY' }, 'Codex is busy.'],
  [{ kind: 'skipped-host-not-detected' }, 'Open Codex, then'],
  [{ kind: 'toString' }, 'Check this agent’s connection'],
])('the automatic update %j', (result, line) => {
  expect(copy.activity('codex', result)).toContain(line);
});

test.each([
  [null, ''],
  [{ phase: 'canceled' }, 'Scan cancelled.'],
  [{ phase: 'failed', message: '/home/me broke' }, 'The folder scan didn’t finish. Try Scan now again.'],
  [{ phase: 'constructor' }, 'Checking scan progress…'],
])('the scan %j', (status, line) => {
  expect(copy.scanStatus(status)).toBe(line);
});

// A bare string is no record and gives nothing. The array holds a listed word but is no string, so
// it gets the general sentence about access.
test.each([
  ['guard_limit', /^$/],
  [{ reason: 'guard_limit' }, /^The task reached one of its limits and stopped. Review the saved work/],
  [{ reason: 'guard_limit', limit: 'cost' }, /^The task reached its cost limit and stopped. Review/],
  [{ reason: 'access_changed', detail: 'signed_out' }, /stopped. Nothing more ran.* Sign in again first.$/],
  [{ reason: 'access_changed', detail: ['signed_out'] }, /^Access to Vextal changed/],
  [{ reason: '__proto__' }, /does not recognize yet/],
])('the stop cause %j', (cause, text) => {
  expect(copy.nativeStopCause(cause)).toMatch(text);
});

// Zero is a valid percentage and must not be taken for a missing one. 150, 12.5 and 1,000,001 are
// refused, not rounded or cut to the maximum.
test.each([
  [{ kind: 'budget_warning', percent: 0, limit: 'tokens' }, ': 0% of the total tokens limit'],
  [{ kind: 'budget_warning', percent: 150 }, 'at least 80% of the task limit'],
  [{ kind: 'budget_warning', percent: 12.5 }, 'at least 80%'],
  [{ kind: 'repeated_steps', count: 1_000_001 }, 'ran several times'],
  [{ kind: 'delegation_refused', limit: 'valueOf' }, 'a delegation limit was reached'],
])('the guard notice %j', (notice, text) => {
  expect(copy.nativeGuardNotice(notice)).toContain(text);
});

test.each([
  [5_400_000, /^$/],
  [5_341_000, /in 90 minutes and/],
  [10_000, /in 1 minute and/],
  [0, /has expired/],
  [Number.NaN, /^$/],
])('a role with %d ms left', (left, text) => {
  // The current time is counted back from a fixed end, so the result does not depend on the clock.
  // With NaN left, that time is NaN as well and no warning appears.
  const end = '2030-01-01T00:00:00.000Z';
  expect(copy.nativeRoleExpiry(end, Date.parse(end) - left)).toMatch(text);
});
