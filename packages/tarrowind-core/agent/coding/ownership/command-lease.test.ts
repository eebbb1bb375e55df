/*
 * Runs command leases against a fake broker to check which grants are refused, which renewals end
 * the command and how long a grant counts by itself. `leaseOrder` builds the order, and its broker
 * calls `twist` at each request, so a test can take a sound lease first and spoil later replies.
 * Time is moved by hand, which makes the renewal timers and the age of the lease follow the test.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { AgentStore } from '../../store/agent-store.ts';
import { memoryVault } from '../../testing/memory-vault.ts';
import { acquireCommandOwnership } from './command-lease.ts';
import { recordReviewedCommand } from './reviewed-command.ts';

const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();

/** Against a broker that grants a sound lease but for what `broker.twist` says, and with a clock of the test's. */
async function leaseOrder() {
  // `Date` stays real, so `inSeconds(120)` is about two minutes ahead at each reply, however far
  // the test has moved the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const root = temporaryFolder();
  writeFiles(root, { node: '' });
  const broker = { twist: (): object | Promise<object> => ({}) };
  const sound = { protocol: 1, scope: 'project', acquired: true, intent_id: randomUUID() };
  // The twist is spread last and overrides the sound fields. A twist that rejects or never settles
  // makes the request itself fail or hang.
  const editBroker = async () => ({ repository: { ...sound, expires_at: inSeconds(120), ...(await broker.twist()) } });
  const identity = {
    accountId: 'a',
    projectId: 'p',
    subject: 's',
    captureMode: 'normal',
    api: { editBroker },
  } as const;
  const order = {
    host: { store: new AgentStore(root, memoryVault(), 'scope'), runId: 'run' },
    command: await recordReviewedCommand(join(root, 'node'), [], root, []),
    operationId: 'operation',
    signal: new AbortController().signal,
    branch: 'branch',
    base: 'commit',
    current: async () => identity,
  };
  return { broker, acquire: () => acquireCommandOwnership(order) };
}

// A grant must have between 30 and 130 seconds left, so 20 and 200 fall on either side.
test.each([
  ['ends too soon', () => ({ expires_at: inSeconds(20) })],
  ['ends too late', () => ({ expires_at: inSeconds(200) })],
  ['has no readable end', () => ({ expires_at: 'soon' })],
  ['has no known kind of id', () => ({ intent_id: '11111111-1111-9111-8111-111111111111' })],
  ['is for less than the project', () => ({ scope: 'worktree' })],
  ['is of another protocol', () => ({ protocol: 2 })],
])('a lease that %s is none, and the operation cannot be tried again', async (_, twist) => {
  const { broker, acquire } = await leaseOrder();
  broker.twist = twist;
  await expect(acquire()).rejects.toThrow('Project-wide command ownership was not confirmed.');
  // The broker is sound again, so this refusal comes from the receipt that the first try stored
  // before it asked.
  broker.twist = () => ({});
  await expect(acquire()).rejects.toThrow('Review the previous command receipt');
});

test.each([
  ['gives another id', () => ({ intent_id: randomUUID() })],
  ['finds the lease taken', () => ({ acquired: false })],
  ['fails', () => Promise.reject(new Error('No network'))],
  ['never comes', () => new Promise<object>(() => {})],
])('a renewal that %s stops the command', async (_, twist) => {
  const { broker, acquire } = await leaseOrder();
  const claim = await acquire();
  await claim.beforeWrite();
  await expect(claim.beforeWrite()).rejects.toThrow('Command execution was already attempted.');
  // Without renewals the lease would stop counting at 100 seconds, so `assertCurrent` passing at
  // 110 shows that they ran.
  await vi.advanceTimersByTimeAsync(110_000);
  claim.assertCurrent();
  broker.twist = twist;
  // Up to 5 seconds until the next renewal starts and 10 for its reply: just enough for the case
  // in which none comes.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(claim.processSignal.reason).toEqual(new Error('Command ownership was revoked.'));
  expect(vi.getTimerCount()).toBe(0);
});

test('a lease is trusted for 100 seconds without a renewal', async () => {
  const claim = await (await leaseOrder()).acquire();
  // One millisecond past the limit, which itself still counts. Renewals start only in
  // `beforeWrite`, so none interferes here.
  vi.advanceTimersByTime(100_001);
  expect(() => claim.assertCurrent()).toThrow('Command ownership expired.');
});
