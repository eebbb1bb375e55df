import { codedError, nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { expect, test, vi } from 'vitest';
import { AuthorityWatch } from './authority-watch.ts';

const offline = codedError('NATIVE_NETWORK_UNAVAILABLE', 'offline');

function watching() {
  const checks = { live: vi.fn(async () => {}).mockRejectedValue(offline), local: vi.fn(async () => {}) };
  return { ...checks, watch: new AuthorityWatch(checks) };
}

test('an outage is borne for two minutes, counted anew after each answer', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { watch, live } = watching();
  expect(await watch.check()).toBe(false);
  vi.advanceTimersByTime(119_000);
  live.mockResolvedValueOnce();
  expect(await watch.check()).toBe(true);
  live.mockRejectedValueOnce(nativeStatusError(503));
  expect(await watch.check()).toBe(false);
  vi.advanceTimersByTime(119_000);
  expect(await watch.check()).toBe(false);
  vi.advanceTimersByTime(2000);
  await expect(watch.check()).rejects.toBe(offline);
});

test('a finished agent’s outage is borne for ten minutes', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { watch, live } = watching();
  const { signal } = new AbortController();
  expect(await watch.check()).toBe(false);
  vi.advanceTimersByTime(599_000);
  live.mockRejectedValueOnce(offline).mockResolvedValueOnce();
  await watch.confirmed(signal);
  expect(await watch.check()).toBe(false);
  vi.advanceTimersByTime(601_000);
  await expect(watch.confirmed(signal)).rejects.toBe(offline);
});

test('a refusal is not borne, nor a sign-out during an outage', async () => {
  const { watch, live, local } = watching();
  live.mockRejectedValueOnce(nativeStatusError(403));
  await expect(watch.check()).rejects.toMatchObject({ status: 403 });
  local.mockRejectedValueOnce(new Error('signed out'));
  await expect(watch.check()).rejects.toThrow('signed out');
});
