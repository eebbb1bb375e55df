import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { memoized, ReadingMemo, withRequestMemo } from './request-memo.ts';

let calls = 0;
const ask = () => memoized('key', async () => ++calls);

beforeEach(() => {
  calls = 0;
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterEach(() => void vi.useRealTimers());

test('one request shares a lookup for three seconds, and with no other request', async () => {
  const request = () => withRequestMemo(() => Promise.all([ask(), withRequestMemo(ask)]));
  expect(await Promise.all([request(), request()])).toEqual([
    [1, 1],
    [2, 2],
  ]);
  await withRequestMemo(async () => {
    await ask();
    vi.advanceTimersByTime(3000);
    expect(await ask()).toBe(3);
    vi.advanceTimersByTime(1);
    expect(await ask()).toBe(4);
  });
});

test('work that outlives its request looks anew every time', async () => {
  const ended = Promise.withResolvers<void>();
  let later: Promise<number[]> | undefined;
  await withRequestMemo(async () => {
    await ask();
    later = ended.promise.then(() => Promise.all([ask(), ask()]));
  });
  ended.resolve();
  expect(await later).toEqual([2, 3]);
});

test('reading requests share a success for 15 s, but no failure, and nothing with what acts', async () => {
  const recent = new ReadingMemo();
  await recent.run(() => memoized('key', () => Promise.reject(new Error('offline')))).catch(() => {});
  expect(await recent.run(ask)).toBe(1);
  vi.advanceTimersByTime(15_000);
  expect(await recent.run(ask)).toBe(1);
  expect(await recent.run(() => withRequestMemo(ask))).toBe(2);
  vi.advanceTimersByTime(1);
  expect(await recent.run(ask)).toBe(3);
  recent.forget();
  expect(await recent.run(ask)).toBe(4);
});
