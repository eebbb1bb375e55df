/*
 * Pins the limits and labels under which a run is shown, and the canonical JSON that digests are
 * made from. The clipping cases sit right at the 512,000-byte limit, where one unit more changes
 * the result.
 */
import { expect, test } from 'vitest';
import { canonicalJson, invocationUuid, operationCanonicalJson } from './digests.ts';
import { clipForDisplay, DisplayedText, isClipped, recordGuardNotice, taskLabel } from './run-display.ts';

/**
 * The two quotes are counted here, unlike in the function of the same name in run-display.ts.
 */
const jsonBytes = (text: string) => Buffer.byteLength(JSON.stringify(text));

test.each([
  ['x', 1],
  ['"', 2],
  ['\u0001', 6],
  ['😀', 4],
])('an answer of %j is clipped to the longest start that fits', (unit, bytes) => {
  // The quotes take 2 of the 512,000 bytes. A control character takes 6 as an escape, so 85,333 of
  // them fill the rest exactly.
  const fitting = unit.repeat(Math.floor(511_998 / bytes));
  expect(clipForDisplay(fitting)).toBe(fitting);
  const clipped = clipForDisplay(fitting + unit);
  expect([isClipped(clipped), clipped.isWellFormed()]).toEqual([true, true]);
  expect(jsonBytes(clipped)).toBeLessThanOrEqual(512_000);
  // One more unit would not have fitted beside the notice.
  expect(jsonBytes(clipped) + bytes).toBeGreaterThan(512_000);
  expect(clipForDisplay(clipped)).toBe(clipped);
});

test('an answer in pieces, even halves of characters, ends as the whole would', () => {
  const whole = 'a😀\n'.repeat(80_000);
  const shown = new DisplayedText();
  // 1001 is no multiple of the 4 units in the pattern, so every fourth cut halves an emoji. Each
  // half is then measured as a 6-byte escape, and the sum runs too high until the whole text is
  // measured again.
  for (let at = 0; at < whole.length; at += 1001) shown.append(whole.slice(at, at + 1001));
  expect(shown.text).toBe(clipForDisplay(whole));
});

test('a task is labelled by one line, and a workflow’s step by its own task', () => {
  const step = (task: string) => JSON.stringify({ kind: 'approved_native_workflow_step', input: { task } });
  expect(taskLabel(` ${step(' Fix\n\tthe\u0007 sum ')}`)).toBe('Fix the sum');
  expect(taskLabel(step(' \n'))).toContain('approved_native');
  // The emoji takes units 120 and 121, so it is dropped whole.
  expect(taskLabel(`${'x'.repeat(119)}😀`)).toBe('x'.repeat(119));
});

test('a notice replaces its like, and the ninth the oldest', () => {
  const snapshot: { guardNotices?: { kind: string; limit: number; at: string }[] } = {};
  // The second 3 moves to the end without adding to the eight; the 8 then pushes out the 0.
  for (const limit of [0, 1, 2, 3, 4, 5, 6, 7, 3, 8]) recordGuardNotice(snapshot, { kind: 'limit_reached', limit });
  expect(snapshot.guardNotices?.map(({ limit }) => limit)).toEqual([1, 2, 4, 5, 6, 7, 3, 8]);
});

test('the canonical forms, which stored digests rely on, order names by code units', () => {
  // JavaScript lists the key 9 before 10, but as text "10" sorts first.
  expect(canonicalJson({ b: [undefined], 10: 1, 9: { z: undefined }, A: null })).toBe(
    '{"10":1,"9":{},"A":null,"b":[null]}',
  );
  expect(() => operationCanonicalJson([undefined])).toThrow(TypeError);
  expect(invocationUuid('run:invocation:1')).toMatch(
    /^[0-9a-f]{8}-[0-9a-f]{4}-5[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
  );
});
