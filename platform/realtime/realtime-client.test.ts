import { readFileSync } from 'node:fs';
import { closeIdleConnections } from '@tarrowind/shared/network/service-fetch.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { apiCaller } from '@tarrowind/stand-ins/service/testing/api-caller.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { RealtimeClient } from './realtime-client.ts';

/**
 * The token is set before any channel joins, and the client is disconnected when the test ends,
 * even if it fails.
 */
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
  // One list for three sources: a status as it is, "INSERT p" for a change, "ok: ..." for a system
  // message.
  const heard: string[] = [];
  const channel = client
    .channel(table)
    .onChange({ event: '*', schema: 'public', table, filter }, ({ type, record }) =>
      heard.push(`${type} ${record?.id}`),
    )
    .onSystem(({ status, message }) => heard.push(`${status}: ${message}`))
    .subscribe((status) => heard.push(status));
  // Compares the whole list, so a surplus entry fails as surely as a missing one.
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
  // Four rows, told apart by who hears them. "f" lies in an account without the user and reaches
  // nobody, "t" fails the filter of `documents`, "m" is no plan and so passes `plans` by, and "p"
  // reaches both.
  await standIn.seedMany('documents', [
    { ...text, id: 'f', kind: 'plan', account_id: 'foreign' },
    { ...text, id: 't', kind: 'plan', account_id: 'team' },
    { ...text, id: 'm', kind: 'memory' },
    { ...text, id: 'p', kind: 'plan' },
  ]);
  await standIn.update('documents', 'p', { body: 'new' });
  await documents.hears('SUBSCRIBED', 'INSERT m', 'INSERT p', 'UPDATE p');
  await plans.hears('SUBSCRIBED', 'INSERT t', 'INSERT p', 'UPDATE p');

  // Leaving is seen at the feed too, where the other channel stays.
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
  // The channel dropped before hears nothing of the lost socket, which the length of 2 at the end
  // confirms.
  await documents.hears('SUBSCRIBED', 'CHANNEL_ERROR');
  await join(client, 'plans').hears('CHANNEL_ERROR');
  await standIn.start();
  await join(client, 'plans').hears('SUBSCRIBED');
  expect(plans.heard).toHaveLength(2);
});

test('key and table are checked, and a new token reaches the live channels', async () => {
  const { standIn, client, config } = await setUp();
  await join(new RealtimeClient(config.supabase_url, 'wrong'), 'plans').hears('CHANNEL_ERROR');
  // Its join succeeds, but the database does not listen.
  await join(client, 'refreshTokens').hears('error: Unable to subscribe to changes with given parameters');
  const plans = join(client, 'plans');
  await plans.hears('SUBSCRIBED');
  client.setAuth((await standIn.grant()).access_token);
  // The feed confirms a new token on the channel that is already joined, with no second
  // "SUBSCRIBED".
  await plans.hears('SUBSCRIBED', 'ok: Subscribed to PostgreSQL');
  client.setAuth('forged');
  // Skips the two entries checked above.
  await expect.poll(() => plans.heard.slice(2)).toEqual(['error: The token is not valid', 'CLOSED']);
});

test('a channel ends with its token; joins refused one after the other, or not answered, are told apart', async () => {
  const { standIn, client } = await setUp();
  client.setAuth((await standIn.grant({ lifetimeSeconds: 30 })).access_token);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { hears } = join(client, 'plans');
  await hears('SUBSCRIBED');
  // Two seconds past the token's life of 30.
  vi.advanceTimersByTime(32_000);
  await hears('SUBSCRIBED', 'error: Token has expired 0 seconds ago', 'CLOSED');

  client.setAuth('forged');
  const refused = [join(client, 'plans'), join(client, 'documents')];
  // Starts from the count with both joins pending, say n. The first refusal waits at n + 1. Once
  // it has run and the join's own limit is cleared, n - 1 are left, so the second round expects n.
  let timers = vi.getTimerCount();
  for (const { hears } of refused) {
    // The feed's wait before the refusal comes to them, and the answered join's limit goes.
    await expect.poll(vi.getTimerCount).toBe(timers + 1);
    vi.advanceTimersByTime(5000);
    await hears('CHANNEL_ERROR');
    timers--;
  }

  const unanswered = join(client, 'documents');
  // Nothing is awaited between the join and this step, so no answer can arrive before the limit is
  // reached.
  vi.advanceTimersByTime(15_000);
  expect(unanswered.heard).toEqual(['TIMED_OUT']);
});

test('a channel ends when it has crashed in the feed, but by no frame that cannot be read or is for an earlier join', async () => {
  const { standIn, client } = await setUp();
  // Client and feed run in one process and share this class, so the spy records what both send.
  const sent = vi.spyOn(WebSocket.prototype, 'send');
  const { hears } = join(client, 'plans');
  await hears('SUBSCRIBED');
  // The feed sent last, when it answered the join, so the last context is its end of the
  // connection.
  const feed = sent.mock.contexts.at(-1) as WebSocket;
  const topic = 'realtime:plans';
  const frames = [
    [null, null, topic, 'postgres_changes', {}],
    [null, null, topic, 'presence_state', null],
    ['0', '0', topic, 'phx_close', {}],
    ['0', '0', topic, 'phx_reply', { status: 'error' }],
  ];
  // Sent from the feed's end. The first three are no frames at all, the next two have an unusable
  // payload, and the last two carry the reference "0" of another join.
  for (const frame of ['', 'null', Buffer.from([4, 0]), ...frames.map((frame) => JSON.stringify(frame))]) {
    feed.send(frame);
  }
  // Of a long plan all is told.
  await standIn.seed('documents', { id: 'p', kind: 'plan', title: 't', body: '"b'.repeat(400_000) });
  await hears('SUBSCRIBED', 'INSERT p');

  // The first frame sent was the client's join, whose first element is the reference that a frame
  // must carry to end this channel.
  const [joinRef] = JSON.parse(`${sent.mock.calls[0]?.[0]}`);
  feed.send(JSON.stringify([joinRef, joinRef, topic, 'phx_error', {}]));
  await hears('SUBSCRIBED', 'INSERT p', 'CHANNEL_ERROR');
});

test('a connection whose heartbeats are answered lives on, and one that falls silent is given up', async () => {
  const { standIn, client } = await setUp();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  const { heard, hears } = join(client, 'documents');
  await hears('SUBSCRIBED');
  // The spy still delivers the events. A heartbeat does not contain "phx_reply", so what the feed
  // receives is not counted.
  const emitted = vi.spyOn(WebSocket.prototype, 'emit');
  const answers = () =>
    emitted.mock.calls.filter(([event, data]) => event === 'message' && /phx_reply/.test(`${data}`));
  // The feed closes a socket that has said nothing for a minute.
  for (const beat of [1, 2, 3]) {
    // Each answer must arrive before the clock moves on, or the next beat would take the
    // connection for dead.
    vi.advanceTimersByTime(25_000);
    await expect.poll(answers).toHaveLength(beat);
  }
  await standIn.seed('documents', { id: 'm', kind: 'memory', title: 't', body: 'b' });
  await hears('SUBSCRIBED', 'INSERT m');
  // Two beats in one go: the first sends a heartbeat, and the second finds it unanswered, as no
  // message could come in between.
  vi.advanceTimersByTime(50_000);
  expect(heard.at(-1)).toBe('CHANNEL_ERROR');
});

test.runIf(process.platform === 'linux')('no probe of the system ends the connection in a short gap', async () => {
  const { standIn, client } = await setUp();
  await join(client, 'plans').hears('SUBSCRIBED');
  // Leaves the feed's connection as the one to be found at this port.
  closeIdleConnections();
  // The system's table writes ports as four hexadecimal digits, so 8080 would be "1F90".
  const port = standIn.address.port.toString(16).toUpperCase().padStart(4, '0');
  // For each open connection to the port, the timer that runs: "02" is that of the next probe.
  const timers = () => readFileSync('/proc/net/tcp', 'utf8').match(new RegExp(`(?<=:${port} 01 \\S+ )..`, 'g'));
  // "00" means that no timer runs, which holds because `FeedSocket` turns the keep-alive off once
  // the connection is upgraded.
  await expect.poll(timers).toEqual(['00']);
});
