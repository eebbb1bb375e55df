/*
 * Follows one wrapped action through a pending, a failed and a successful run, checking its busy
 * flag and the shared error text.
 */
import { expect, test, vi } from 'vitest';
import { action } from './action.ts';
import { errorPlace } from './error-place.ts';

test('runs once at a time, and tells of a failure only in the app’s own words until the next run', async () => {
  const place = errorPlace();
  const first = Promise.withResolvers<void>();
  const work = vi.fn((_id: number) => first.promise);
  const { run, busy } = action(work, place, 'That didn’t work.');

  // Left without await so that the second run meets the first still pending; its argument 2 must
  // never reach the work.
  const running = run(1);
  await run(2);
  expect([busy.value, work.mock.calls]).toEqual([true, [[1]]]);

  first.reject(new Error('boom in /home/ada/secret'));
  await running;
  expect([busy.value, place.text.value]).toEqual([false, 'That didn’t work.']);

  work.mockResolvedValue();
  await run(3);
  expect([busy.value, place.text.value]).toEqual([false, '']);
});
