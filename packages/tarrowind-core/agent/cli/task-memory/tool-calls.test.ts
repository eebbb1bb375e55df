/*
 * Runs ToolCalls with two made-up tools on a fake clock, to pin down how long a pending look keeps
 * its caller waiting. runThat gives each test its own run, with the spy that stands for the look
 * and the controller that ends the run. The tests start a call without awaiting it, move the
 * clock, and only then read the answer, since awaiting first would stall on timers that nothing
 * moves.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { ModelTool } from '../../run-loop/tool.ts';
import { ToolCalls } from './tool-calls.ts';

// By the tests' clock, of which Node's own knows nothing.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // The global setTimeout is looked up at each call, so this uses the fake one that is installed
  // later, before each test.
  setTimeout(ms: number, value?: unknown, { signal = new AbortController().signal } = {}) {
    return unlessAborted(new Promise((resolve) => setTimeout(resolve, ms, value)), signal);
  },
}));

const OBSERVE = { name: 'delegate_native_task', arguments: { action: 'observe' } };
const NOTE = { name: 'write_memory' };
/**
 * Results travel as JSON text, so the string done is expected with its quotes.
 */
const answer = (value: string) => ({ content: [{ type: 'text', text: JSON.stringify(value) }] });

/** A run whose delegation tool looks at children in this way. */
function runThat(looks: ModelTool['execute']) {
  const run = new AbortController();
  const look = vi.fn(looks);
  const tool = (name: string, execute: ModelTool['execute']): ModelTool => ({
    name,
    description: '',
    inputSchema: {},
    validate: (data) => ({ success: true, data }),
    execute,
    isPendingObservation: (_, result) => result === 'at work',
  });
  const calls = new ToolCalls({
    runId: 'run',
    tools: [tool(OBSERVE.name, look), tool(NOTE.name, () => 'noted')],
    signal: run.signal,
    // Once the run is aborted this rejects, and the call then fails as a whole instead of giving
    // an error result.
    checkPermission: async () => run.signal.throwIfAborted(),
    onFailure() {},
  });
  return { run, look, calls };
}

describe('a look at a child that is at work', () => {
  // The deadline is read from performance.now(), so that has to move together with the timers.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));

  // In the last row both looks share one queue: they end at 15 and 30 seconds, and the first
  // child's second look would end at 45. Both calls still answer at 40, with what they saw before.
  test.each([
    ['takes no time', 0, 1],
    ['takes 15 seconds', 15_000, 1],
    ['waits for another one', 15_000, 2],
  ])('goes on for 40 seconds, also when it %s', async (_, lookMs, children) => {
    const { calls, look } = runThat(() => sleep(lookMs, 'at work'));
    const start = performance.now();
    const answered = Array.from({ length: children }, async (_, id) => {
      expect(await calls.call(id, OBSERVE)).toEqual(answer('at work'));
      return performance.now() - start;
    });
    await vi.runAllTimersAsync();
    for (const ms of await Promise.all(answered)) {
      expect(ms).toBeGreaterThanOrEqual(40_000);
      expect(ms).toBeLessThan(45_000);
    }
    // Looks that take no time fall at 0, 2, 4 and so on up to 38 seconds, which makes 20.
    expect(look.mock.calls.length).toBeLessThan(25);
  });

  test('ends with the child, and lets other calls have their turn', async () => {
    // These are seen at 0, 2 and 4 seconds, so the call ends long before its 40 seconds are over.
    const seen = ['at work', 'at work', 'done'];
    const { calls, look } = runThat(() => seen.shift());
    const watched = calls.call(0, OBSERVE);
    await vi.advanceTimersByTimeAsync(1000);
    expect(await calls.call(1, NOTE)).toEqual(answer('noted'));
    expect(look).toHaveBeenCalledOnce();
    await vi.advanceTimersByTimeAsync(5000);
    expect(await watched).toEqual(answer('done'));
  });

  test('ends with the run', async () => {
    const { calls, look, run } = runThat(() => 'at work');
    // The expectation is attached before the abort, so that the rejection already has a handler
    // when it comes.
    const watched = expect(calls.call(0, OBSERVE)).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(1000);
    run.abort();
    await watched;
    await vi.runAllTimersAsync();
    expect(look).toHaveBeenCalledOnce();
  });
});
