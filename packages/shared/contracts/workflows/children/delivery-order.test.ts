/*
 * Pins how a persona maps to its delivery stage, how requests are sorted by age and which policy
 * id counts. The tables favour awkward input: odd case and spacing, missing values and unreadable
 * dates.
 */
import { expect, test } from 'vitest';
import { offsetTime, utcTime } from '../testing/records.ts';
import { deliveryStage, orderByCreation, requestPolicyId } from './delivery-order.ts';

test.each([
  [' QA-REVIEWER ', 'qa'],
  ['qa-test-engineer', 'qa'],
  ['designer', 'design'],
  ['constructor', null],
  ['', null],
  [undefined, null],
])('the persona %j delivers at %j', (persona, stage) => {
  expect(deliveryStage(persona)).toBe(stage);
});

// 13:00 at +01:00 is 12:00 in UTC, so instants are compared, not strings. An unreadable date
// parses to NaN, and the position then decides.
test.each([
  ['by their times', [utcTime, offsetTime, '2031-01-01T00:00:00Z'], [1, 0, 2]],
  ['as given when the times are the same', ['2030-01-01T13:00:00+01:00', utcTime], [0, 1]],
  ['as given when a time is missing or unreadable', [utcTime, undefined, 'soon'], [0, 1, 2]],
])('requests are ordered %s', (_, createdAt, order) => {
  // Freezing the array makes any attempt to sort it in place throw.
  const requests = Object.freeze(createdAt.map((created_at, position) => ({ created_at, position })));
  expect(orderByCreation(requests).map(({ position }) => position)).toEqual(order);
});

test("an item's own policy counts before the id that it names", () => {
  expect([{ policy: { id: 'a' }, policy_id: 'b' }, { policy_id: 'b' }, {}].map(requestPolicyId)).toEqual([
    'a',
    'b',
    '',
  ]);
});
