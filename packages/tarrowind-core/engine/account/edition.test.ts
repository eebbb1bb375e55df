/*
 * Checks how the edition check keeps, shares and falls back on the service's answers, and how a
 * gated feature is refused. Each test builds a client from mocks, with a fresh account id, and
 * asks through it on a clock that only the test moves. The number of calls that reach the mocked
 * service tells a kept answer from a new request.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test, vi } from 'vitest';
import { assertFeatureNotGated, gatedFeatureMessage, isGatedFeatureError, isSyncTierAccount } from './edition.ts';

/** Answers are kept for the whole process, so each client has an account of its own. */
function clientAnswering(answer: () => Promise<{ active: boolean } | null>) {
  // Until a test replaces it, nothing is known of the account, so a request that fails ends in a
  // no.
  const knownEdition = vi.fn(async (_: string): Promise<{ active: boolean } | undefined> => undefined);
  return { defaultAccountId: randomUUID(), ferylStatus: vi.fn(answer), knownEdition };
}

beforeEach(() => void vi.useFakeTimers());

test.each([{ active: true }, null])('the answer %j is asked for once in five minutes', async (status) => {
  const api = clientAnswering(async () => status);
  // Both calls come down to the same key, one through the default account and one by naming it, so
  // they share one open request.
  const answers = await Promise.all([isSyncTierAccount(api), isSyncTierAccount(api, api.defaultAccountId)]);
  vi.advanceTimersByTime(299_999);
  answers.push(await isSyncTierAccount(api));
  expect(answers).toEqual(Array(3).fill(status !== null));
  // No timer may remain, so the three-second limit is cleared once the answer is in.
  expect([api.ferylStatus.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);

  await isSyncTierAccount(api, randomUUID());
  // The answer is now exactly 300,000 ms old and no longer counts, which makes the third request
  // after those for the two accounts.
  vi.advanceTimersByTime(1);
  await isSyncTierAccount(api);
  expect(api.ferylStatus).toHaveBeenCalledTimes(3);
});

test.each([
  ['silence', () => new Promise<never>(() => {})],
  ['a failure', () => Promise.reject(new Error('down'))],
])('after %s what was last known holds, else it is a no, and the next call asks again', async (_, answer) => {
  const api = clientAnswering(answer);
  const ask = async () => {
    const asked = isSyncTierAccount(api);
    await vi.advanceTimersByTimeAsync(3000);
    return asked;
  };
  expect(await ask()).toBe(false);
  // The earlier no was not kept, since only an answer from the service is, so this takes effect on
  // the next call.
  api.knownEdition.mockImplementation(async (id) => ({ active: id === api.defaultAccountId }));
  expect(await ask()).toBe(true);
  api.ferylStatus.mockResolvedValue(null);
  // A null from the service is an answer too, and it outweighs the yes that was last known.
  expect(await isSyncTierAccount(api)).toBe(false);
});

test('a gated feature is refused in words for the user', async () => {
  await assertFeatureNotGated(null, 'plans');
  const api = clientAnswering(async () => ({ active: true }));
  const refusal = await assertFeatureNotGated(api, 'takeover').catch((error) => error);
  expect(refusal.message).toBe(
    `Moving memory into Vextal isn't part of Vextal Feryl. Feryl keeps your agents' own memory on and syncs it. To save something yourself, use "Add a note" in Vextal Feryl.`,
  );
  expect(gatedFeatureMessage('plans')).not.toContain('own memory');
  expect([refusal, { code: 'feryl_gated' }, new Error('x')].map(isGatedFeatureError)).toEqual([true, true, false]);
});
