/*
 * Feeds damaged, surplus or mistyped stored values to the readers of delivery records and checks
 * what is left. Most cases change one or more fields of a sound template, so a dropped or altered
 * entry can be put down to those fields.
 */
import { expect, test } from 'vitest';
import { cleanDocumentIds, parseDeliveryReports, parseDeliveryReservations } from './records.ts';

const reservation = { phase: 'hot', owner: 'mcp', request_id: '12345678', token: 't'.repeat(24), expires_at: 5.9 };
const report = { id: 'phase:hot', outcome: 'inline_hot', latency_ms: 1 };

// Four entries are stored and the cut to three comes first, so the failed one goes although it is
// sound. The fourth entry then replaces the second, as both are for the hot phase, and the Map
// keeps hot in its first place.
test('of the stored reservations the last three count, and the later of one phase', () => {
  const stored = [{ phase: 'failed' }, {}, { phase: 'full', suppress_committed_hot: 1 }, { owner: 'hook' }];
  expect([...parseDeliveryReservations(stored.map((changes) => ({ ...reservation, ...changes })))]).toEqual([
    ['hot', { ...reservation, owner: 'hook', expires_at: 5, suppress_committed_hot: false }],
    ['full', { ...reservation, phase: 'full', expires_at: 5, suppress_committed_hot: false }],
  ]);
  // A lone record outside an array counts as nothing stored.
  expect(parseDeliveryReservations(reservation).size).toBe(0);
});

test.each([
  { phase: 'warm' },
  { owner: 'user' },
  { request_id: '1234567' },
  { token: 't'.repeat(23) },
  { token: 't'.repeat(161) },
  { expires_at: 0 },
  { expires_at: '5' },
])('a stored reservation with %j is dropped', (changes) => {
  expect(parseDeliveryReservations([null, { ...reservation, ...changes }]).size).toBe(0);
});

// The cut comes before the check: of 20 entries the last 16 are numbers 4 to 15 and the four
// unsound ones, which leaves 12.
test('of the stored reports the sound ones among the last sixteen count', () => {
  const numbered = Array.from({ length: 16 }, (_, id) => ({ ...report, id: String(id) }));
  const unsound = [null, { ...report, outcome: 'delivered' }, { ...report, latency_ms: '1' }, { ...report, id: 1 }];
  expect(parseDeliveryReports([...numbered, ...unsound]).map(({ id }) => id)).toEqual(
    numbered.slice(4).map(({ id }) => id),
  );
});

test('the rest of a stored report is made sound', () => {
  const detail = { canary_cohort: 'c'.repeat(81), fallback_path: 4, hot_output_bytes: -2, output_capped: 1, more: 1 };
  const neutral = { hook_trusted: false, tarrowind_used: false, client_elapsed_ms: 0 };
  const sound = { ...report, visible_document_ids: [], attempts: 0, next_attempt_at: 0 };
  expect(
    parseDeliveryReports([
      { ...report, detail: [], attempts: -1, visible_document_ids: 'a' },
      { ...report, detail },
    ]),
  ).toEqual([
    { ...sound, detail: neutral },
    { ...sound, detail: { ...neutral, canary_cohort: 'c'.repeat(80), hot_output_bytes: 0 } },
  ]);
});

// After cleaning, 'b' and 600 numbers remain, and the cap of 500 keeps 'b' and the first 499.
test('document ids are cleaned before they are counted', () => {
  const many = Array.from({ length: 600 }, (_, id) => String(id));
  expect(cleanDocumentIds(['b', '', 'x'.repeat(201), 3, 'b', ...many])).toEqual(['b', ...many.slice(0, 499)]);
});
