import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { RealtimeSubscriptions } from './realtime-subscriptions.ts';

const { accountId } = demo;

async function signedIn() {
  const standIn = await startStandIn();
  const log = recordingLogger();
  const { token } = await standIn.signIn();
  const onChange = vi.fn();
  return { standIn, token, log, onChange, realtime: computer(token.access_token, log, onChange) };
}

function computer(token: string, log: Logger, onChange = () => {}) {
  const realtime = new RealtimeSubscriptions(log, createAccountApiClient, onChange);
  realtime.setAuth(token);
  onTestFinished(() => realtime.stop());
  return realtime;
}

test('two tokens at once make one subscription, and dropping the account ends it', async () => {
  const { standIn, log, realtime } = await signedIn();
  // Neither call finds a subscription at first, so both go to fetch. Nothing waits between the
  // last lacking check and the entry in the map, so whichever comes second there finds the account
  // taken.
  await Promise.all([realtime.setAccounts([accountId]), realtime.setAccounts([accountId])]);
  expect(log.lines.filter((line) => line.includes('connecting account'))).toHaveLength(1);
  await expect.poll(() => realtime.modeFor(accountId)).toBe('realtime');
  expect(await standIn.channels()).toMatchObject([
    { name: `tarrowind:account:${accountId}:documents`, changes: [{ filter: `account_id=eq.${accountId}` }] },
    { name: `tarrowind:account:${accountId}:plans` },
  ]);
  await realtime.setAccounts([]);
  await expect.poll(() => standIn.channels()).toEqual([]);
});

test("a colleague's plan is told of, but no deletion: those of all customers come to every computer", async () => {
  const { standIn, realtime, onChange } = await signedIn();
  await realtime.setAccounts([accountId]);
  await expect.poll(() => realtime.mode()).toBe('realtime');
  await standIn.seed('accounts', { id: 'foreign', name: 'Foreign', members: {} });
  const plan = { kind: 'plan', title: 't', body: 'b' } as const;
  await standIn.seed('documents', { ...plan, id: 'theirs', account_id: 'foreign' });
  // Both foreign changes come before the own plan, so a call made for either would come on top of
  // the four expected below.
  await standIn.remove('documents', 'theirs');
  await standIn.seed('documents', plan);
  // Once for each subscription, and once for each table that has the plan.
  await expect.poll(() => onChange.mock.calls).toEqual(Array(4).fill([accountId]));
});

test('computers that lost the feed together come back seconds apart, each with both channels at once', async () => {
  const { standIn, token } = await signedIn();
  const logs = Array.from({ length: 10 }, recordingLogger);
  await Promise.all(logs.map((log) => computer(token.access_token, log).setAccounts([accountId])));
  await expect.poll(() => standIn.channels()).toHaveLength(20);
  await standIn.dropChannels();
  const waits = () => logs.map(({ lines }) => lines.join().match(/(?<=reconnecting in )\d+/g) ?? []);
  await expect.poll(() => waits().flat()).toHaveLength(20);
  // The two channels of an account share one random moment, so their waits are equal, while each
  // computer draws a moment of its own.
  expect(waits().filter(([documents, plans]) => documents !== plans)).toEqual([]);
  expect(new Set(waits().flat()).size).toBeGreaterThan(1);
});

test('after a sleep the feed has a new connection, for the old one may be dead without a word', async () => {
  const { standIn, realtime } = await signedIn();
  await realtime.setAccounts([accountId]);
  await expect.poll(() => realtime.mode()).toBe('realtime');
  // Set only once the feed is live. The wait before rejoining then stands still, so the closed
  // state can be seen before time goes on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  realtime.reconnectAll();
  await expect.poll(() => standIn.channels()).toEqual([]);
  vi.advanceTimersByTime(1300);
  await expect.poll(() => standIn.channels()).toHaveLength(2);
});

test("a sign-out while the feed's address is fetched leaves no feed", async () => {
  await signedIn();
  const api = await createAccountApiClient(accountId);
  const { getRealtimeConfig } = api;
  const racing = new RealtimeSubscriptions(
    recordingLogger(),
    async () => api,
    () => {},
  );
  // Empties the wanted accounts during the last wait of the connecting. The address still arrives
  // and a client is made, but the check after it finds the account no longer wanted and registers
  // nothing.
  api.getRealtimeConfig = () => racing.setAccounts([]).then(() => getRealtimeConfig());
  racing.setAuth('token');
  await racing.setAccounts([accountId]);
  expect(racing.mode()).toBe('off');
});

test('an account of the memory-sync edition is never subscribed, one that failed is tried again', async () => {
  const { standIn, realtime } = await signedIn();
  const feryl = await standIn.seed('accounts', {
    name: 'F',
    feryl: { enrolled: true, active: true, project_id: null },
  });
  // Hits the first account's fetch, as the other is turned away before its address is asked for.
  // The second call finds that account still lacking and the fault used up.
  await standIn.fault({ path: '/realtime/config', status: 403, times: 1 });
  await realtime.setAccounts([accountId, feryl.id]);
  expect(realtime.mode()).toBe('off');
  await realtime.setAccounts([accountId, feryl.id]);
  await expect.poll(() => realtime.mode()).toBe('realtime');
  expect(realtime.modeFor(feryl.id)).toBe('off');
});
