import { readFileSync } from 'node:fs';
import { closeIdleConnections } from '@tarrowind/shared/network/service-fetch.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { apiCaller } from '@tarrowind/stand-ins/service/testing/api-caller.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RealtimeClient } from './realtime-client.ts';

async function setUp() {
  const standIn = await startStandIn();
  const { body: config } = await (await apiCaller(standIn)).api('GET /realtime/config');
  const client = new RealtimeClient(config.supabase_url, config.supabase_anon_key);
  onTestFinished(() => client.disconnect());
  client.setAuth((await standIn.grant()).access_token);
  return { standIn, client, config };
}

/** Joins a table and collects all that the channel hears. */
function join(client: RealtimeClient, table: string, filter?: string) {
  const heard: string[] = [];
  const channel = client
    .channel(table)
    .onChange({ event: '*', schema: 'public', table, filter }, ({ event, id }) => heard.push(`${event} ${id}`))
    .onSystem(({ status, message }) => heard.push(`${status}: ${message}`))
    .subscribe((status) => heard.push(status));
  return { channel, heard, hears: (...all: string[]) => expect.poll(() => heard).toEqual(all) };
}

test('a channel hears of its table and filter, in the accounts of its user only', async () => {
  const { standIn, client } = await setUp();
  const documents = join(client, 'documents', `account_id=eq.${demo.accountId}`);
  const plans = join(client, 'plans');
  await plans.hears('SUBSCRIBED');
  await standIn.seedMany('accounts', [
    { id: 'team', name: 'Team' },
    { id: 'foreign', name: 'Foreign', members: {} },
  ]);
  const text = { title: 't', body: 'b' };
  await standIn.seedMany('documents', [
    { ...text, id: 'f', kind: 'plan', account_id: 'foreign' },
    { ...text, id: 't', kind: 'plan', account_id: 'team' },
    { ...text, id: 'm', kind: 'memory' },
    { ...text, id: 'p', kind: 'plan' },
  ]);
  await standIn.update('documents', 'p', { body: 'new' });
  await documents.hears('SUBSCRIBED', 'INSERT m', 'INSERT p', 'UPDATE p');
  await plans.hears('SUBSCRIBED', 'INSERT t', 'INSERT p', 'UPDATE p');

  await client.removeChannel(plans.channel);
  await expect.poll(() => standIn.channels()).toMatchObject([{ name: 'documents' }]);
});

test('one channel can be dropped, a lost socket fails all, and a new subscription opens another', async () => {
  const { standIn, client } = await setUp();
  const [documents, plans] = [join(client, 'documents'), join(client, 'plans')];
  await plans.hears('SUBSCRIBED');
  expect(await standIn.dropChannels({ table: 'plans' })).toBe(1);
  await plans.hears('SUBSCRIBED', 'CLOSED');

  await standIn.stop();
  await documents.hears('SUBSCRIBED', 'CHANNEL_ERROR');
  await join(client, 'plans').hears('CHANNEL_ERROR');
  await standIn.start();
  await join(client, 'plans').hears('SUBSCRIBED');
  expect(plans.heard).toHaveLength(2);
});

test('key, token and table are checked, and a new token reaches the live channels', async () => {
  const { client, config } = await setUp();
  await join(new RealtimeClient(config.supabase_url, 'wrong'), 'plans').hears('CHANNEL_ERROR');
  await join(client, 'refreshTokens').hears('CHANNEL_ERROR');
  const plans = join(client, 'plans');
  await plans.hears('SUBSCRIBED');
  client.setAuth('forged');
  await plans.hears('SUBSCRIBED', 'error: The token is not valid');
  await join(client, 'plans').hears('CHANNEL_ERROR');
});

test('a channel ends with its token, and a join that is not answered times out', async () => {
  const { client } = await setUp();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const plans = join(client, 'plans');
  while (plans.heard.length === 0) await new Promise(setImmediate);
  vi.advanceTimersByTime(3_602_000);
  while (plans.heard.length === 1) await new Promise(setImmediate);
  expect(plans.heard).toEqual(['SUBSCRIBED', 'error: The token has expired']);

  const unanswered = join(client, 'documents');
  vi.advanceTimersByTime(10_000);
  expect(unanswered.heard).toEqual(['TIMED_OUT']);
});

test('a connection that answers its pings lives on, and one that falls silent is given up', async () => {
  const { standIn, client } = await setUp();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { heard, hears } = join(client, 'documents');
  await hears('SUBSCRIBED');
  for (const id of ['first', 'second']) {
    vi.advanceTimersToNextTimer();
    // A whole round trip later, the answer to the ping has come too.
    await join(client, 'plans').hears('SUBSCRIBED');
    await standIn.seed('documents', { id, kind: 'memory', title: 't', body: 'b' });
  }
  await hears('SUBSCRIBED', 'INSERT first', 'INSERT second');

  vi.advanceTimersByTime(50_000);
  expect(heard.at(-1)).toBe('CHANNEL_ERROR');
});

test.runIf(process.platform === 'linux')('no probe of the system ends the connection in a short gap', async () => {
  const { standIn, client } = await setUp();
  await join(client, 'plans').hears('SUBSCRIBED');
  closeIdleConnections();
  const port = standIn.address.port.toString(16).toUpperCase().padStart(4, '0');
  // For each open connection to the port, the timer that runs: "02" is that of the next probe.
  const timers = () => readFileSync('/proc/net/tcp', 'utf8').match(new RegExp(`(?<=:${port} 01 \\S+ )..`, 'g'));
  await expect.poll(timers).toEqual(['00']);
});
