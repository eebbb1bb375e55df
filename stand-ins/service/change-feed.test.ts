import { readFileSync } from 'node:fs';
import { RealtimeClient } from '@supabase/realtime-js';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { apiCaller } from './testing/api-caller.ts';
import { startStandIn } from './testing/start-stand-in.ts';

test("the feed's official client understands each answer", async () => {
  const standIn = await startStandIn();
  const { body: config } = await (await apiCaller(standIn)).api('GET /realtime/config');
  const ca = readFileSync(standIn.address.ca);
  class TrustingSocket extends WebSocket {
    constructor(address: string | URL) {
      super(address, { ca });
    }
  }
  const heard: string[] = [];
  // The whole list must match, in order. A message too many that arrives late shows up in the next
  // call.
  const hears = async (...all: string[]) => {
    await expect.poll(() => heard).toEqual(all);
    heard.length = 0;
  };
  const client = new RealtimeClient(`wss://127.0.0.1:${standIn.address.port}/realtime/v1`, {
    params: { apikey: config.supabase_anon_key },
    transport: TrustingSocket as never,
    heartbeatCallback: (status) => heard.push(`heartbeat ${status}`),
  });
  onTestFinished(() => void client.disconnect());
  await client.setAuth((await standIn.grant()).access_token);
  const channel = client
    .channel('any name')
    .on('postgres_changes', { event: '*', schema: 'public', table: 'plans' }, (change) => {
      // A side of the change without an id prints as "false", as the old row of an insert does:
      // "INSERT ours false".
      heard.push([change.eventType, ...[change.new, change.old].map((row) => 'id' in row && row.id)].join(' '));
    })
    .on('system', {}, ({ message }) => heard.push(message))
    .subscribe((status) => heard.push(status));
  await hears('SUBSCRIBED', 'Subscribed to PostgreSQL');

  await standIn.seed('accounts', { id: 'foreign', name: 'Foreign', members: {} });
  const plan = { kind: 'plan', title: 't', body: 'b' } as const;
  await standIn.seedMany('documents', [
    { ...plan, id: 'theirs', account_id: 'foreign' },
    { ...plan, id: 'ours' },
  ]);
  await standIn.update('documents', 'ours', { body: 'new' });
  await standIn.remove('documents', 'theirs');
  // The insert of the foreign plan stays unheard, but its deletion is told, because deletions are
  // sent without a check of rights.
  await hears('INSERT ours false', 'UPDATE ours ours', 'DELETE false theirs');

  await client.setAuth((await standIn.grant()).access_token);
  // A new token brings the system message again, but no second "SUBSCRIBED", since the channel was
  // never left.
  await hears('Subscribed to PostgreSQL');
  await client.sendHeartbeat();
  await hears('heartbeat sent', 'heartbeat ok');
  await standIn.dropChannels({ error: 'Too many messages' });
  await hears('Too many messages', 'CLOSED');
  expect(channel.state).toBe('closed');
});
