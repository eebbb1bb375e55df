/*
 * Tests how long a run's proof of authority may be reused and what ends that reuse early. Each
 * test builds a run on a real engine, with a spy around the identity lookup and a clock that moves
 * only when told to. Call counts then show whether an answer was shared, kept or fetched anew, and
 * the attempt's access cause shows why a check failed.
 */
import { rename } from 'node:fs/promises';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type NativeRun, newAttempt, ownerOf } from '../run/run.ts';
import { startAgent } from '../testing/start-agent.ts';
import { openGround } from './ground.ts';
import { LiveAuthority } from './live-authority.ts';

/** A run on the engine's real identities; `asked` counts the checks that went to the service. */
async function runUnderWay(allowMemoryWrites = false) {
  const { engine, standIn, cwd, vault } = await startAgent();
  const identity = vi.fn((folder: string) => engine.nativeAgent.nativeIdentity(folder));
  const ground = openGround({ log: recordingLogger(), directory: cwd, vault, identity });
  const folder = await ground.folders.open(cwd);
  const run: NativeRun = {
    ...ownerOf(folder.identity),
    snapshot: { id: 'run', state: 'running', text: '', results: [] },
    request: { cwd, task: 'a', models: [], budget: { maxTurns: 1, maxTokens: 1, maxCostUsd: 0 }, allowMemoryWrites },
    cwd,
    childIds: [],
    destinations: [],
    artifacts: [],
    store: folder.store,
    attempt: newAttempt(),
  };
  // Opening the folder has already looked up the identity once, which must not count.
  identity.mockClear();
  // Only Date is faked, as the age of an answer is measured by it. Real timers keep the polling
  // below going.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  return { engine, standIn, run, identity, authority: new LiveAuthority(ground) };
}

test('askers share one check, which counts for three seconds', async () => {
  const { run, identity, authority } = await runUnderWay();
  const guard = vi.fn(async () => {});
  run.attempt.workflowGuard = guard;
  await Promise.all([authority.current(run), authority.current(run), authority.usageIdentity(run)]);
  vi.advanceTimersByTime(2999);
  await authority.current(run);
  // The two checks are the usage asker's identity check and the live check that both `current`
  // calls join. The shared one is the call at 2999 ms, still inside the window.
  expect([identity.mock.calls.length, guard.mock.calls.length, run.snapshot.timing]).toMatchObject([
    1,
    1,
    { checks: 2, checksShared: 1 },
  ]);

  // At 3000 ms the answer has expired. The failing guard also drops the identity fetched just
  // before it, so the next call asks again: one lookup at first, one before the guard failed and
  // one after make three.
  vi.advanceTimersByTime(1);
  guard.mockRejectedValueOnce(new Error('lease lost'));
  await expect(authority.current(run)).rejects.toThrow('lease lost');
  await authority.current(run);
  expect(identity).toHaveBeenCalledTimes(3);
});

test('what this computer can see ends the reuse at once, and names its cause', async () => {
  const { engine, run, authority } = await runUnderWay();
  await authority.current(run);
  // The clock stands still, so by age the kept answer would still count. The missing real path is
  // what drops it and forces a new check.
  await rename(run.cwd, `${run.cwd}-moved`);
  await expect(authority.current(run)).rejects.toThrow();
  expect(run.attempt.accessCause?.detail).toBe('project_boundary');

  await rename(`${run.cwd}-moved`, run.cwd);
  await authority.current(run);
  // A check that succeeds clears the cause left by the failed one.
  expect(run.attempt.accessCause).toBeUndefined();
  await engine.tokens.signOut();
  await expect(authority.current(run)).rejects.toHaveProperty('code', 'NATIVE_SIGN_IN_REQUIRED');
  expect(run.attempt.accessCause?.detail).toBe('signed_out');
});

test('Read-only mode ends a run that may write memory, once the window is over', async () => {
  const { engine, run, authority } = await runUnderWay(true);
  await authority.current(run);
  await engine.privateMode.setPrivateMode('forever', 'read_only');
  // The mode is not among the things compared locally on reuse, so the change shows only when the
  // identity is fetched again.
  vi.advanceTimersByTime(3000);
  await expect(authority.current(run)).rejects.toHaveProperty('code', 'NATIVE_READ_ONLY');
});

test('an answer that was on its way when the record was dropped is not kept', async () => {
  const { run, identity, authority } = await runUnderWay();
  const asking = authority.current(run);
  // Waits until the lookup is really under way. Dropped any earlier, the record would be replaced
  // before the question was asked, and the answer would be kept after all.
  await expect.poll(() => identity.mock.calls.length, { interval: 1 }).toBe(1);
  authority.forget(run);
  await asking;
  await authority.current(run);
  expect(identity).toHaveBeenCalledTimes(2);
});

test.each<[string, () => Promise<never>]>([
  ['is away', () => Promise.reject(codedError('NATIVE_NETWORK_UNAVAILABLE', 'offline'))],
  ['is silent', () => new Promise(() => {})],
])('a stop ends the wait for a service that %s at once', async (_, answer) => {
  const { run, identity, authority } = await runUnderWay();
  identity.mockImplementation(answer);
  const waiting = authority.current(run);
  await expect.poll(() => identity.mock.calls.length, { interval: 1 }).toBe(1);
  // The rejection is the abort reason itself, a plain string, and the single lookup shows that
  // nothing was asked again after the stop.
  run.attempt.controller.abort('stopped');
  await expect(waiting).rejects.toBe('stopped');
  expect(identity).toHaveBeenCalledTimes(1);
});

test('usage is reported after the user’s Stop, and after no other', async () => {
  const { run, authority } = await runUnderWay();
  run.attempt.controller.abort();
  await expect(authority.usageIdentity(run)).rejects.toThrow('unavailable for this cancelled execution');
  // The flag opens usage reporting alone. `current` goes on refusing a stopped run, whoever
  // stopped it.
  run.usageStopRequested = true;
  await authority.usageIdentity(run);
  await expect(authority.current(run)).rejects.toThrow('The native run was cancelled');
});
