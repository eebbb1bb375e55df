/*
 * Runs the journal on real files and the delivery against a service played by a function. Loading
 * the same identity again stands for a restart, so what a test expects to survive must have been
 * saved first. The delivery tests script the failures of the first requests, flush, and then
 * compare the bodies that were sent with what is left in the journal.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { describe, expect, test } from 'vitest';
import { memoryVault } from '../../../agent/testing/memory-vault.ts';
import { RemoteControlHttpError } from '../service-requests.ts';
import { Delivery } from './delivery.ts';
import { Journal, journalPath } from './journal.ts';
import { type CommandRecord, type EventsBatch, note, type RemoteSession } from './records.ts';

const HOUR_MS = 60 * 60_000;
const IDLE = { status: 'idle', turn_id: null } as const;

const load = (identity = 'robin') => Journal.load(identity, recordingLogger());
const notes = (count: number, text = 'x') => Array.from({ length: count }, () => note(text));

/**
 * Changes the state in memory only; the test saves when the disk matters. The session returned is
 * the live one, so later changes by the delivery show in it.
 */
function addSession({ state }: Journal, events = notes(0)): [string, RemoteSession] {
  const id = randomUUID();
  const place = { workspace_id: 'w', project_id: 'p', root: '/shop' };
  state.sessions[id] = { provider: 'codex', ...place, snapshot: IDLE, acked_turn_id: null, events };
  return [id, state.sessions[id]];
}

function addCommand(
  { state }: Journal,
  phase: CommandRecord['phase'],
  { session_id = randomUUID() as string, hoursLeft = 1 } = {},
) {
  // Negative hours put the expiry in the past.
  const [id, expires_at] = [randomUUID(), new Date(Date.now() + hoursLeft * HOUR_MS).toISOString()];
  const command = { id, session_id, kind: 'send', workspace_id: 'w', lease_token: 'the-lease', expires_at } as const;
  state.commands[id] = { command, phase };
  return state.commands[id];
}

/** What a request fails with that is answered by somebody else's web page. */
const page = (pageStatus: number) => Object.assign(new TypeError('fetch failed'), { pageStatus });

/** The requests meet the given statuses and failures in turn, and then the service takes everything. */
function deliveryOf(journal: Journal, outcomes: (number | Error)[] = [], secrets = memoryVault()) {
  const sent: EventsBatch[] = [];
  const post = async (_: string, body: object) => {
    // Cloned, because a batch that is sent is the very object the journal holds.
    sent.push(structuredClone(body) as EventsBatch);
    // Takes the outcome off the caller's list, which is why tests with a table pass a copy of
    // theirs.
    const outcome = outcomes.shift();
    if (outcome) throw typeof outcome === 'number' ? new RemoteControlHttpError(outcome) : outcome;
    return {};
  };
  const delivery = new Delivery({ log: recordingLogger(), secrets, journal, post, waitingApproval: () => undefined });
  return { sent, flush: () => delivery.flush() };
}

describe('the journal', () => {
  test.each([
    ['of another identity', (text: string) => text.replace('robin', 'sam')],
    ['that is cut off', (text: string) => text.slice(0, -1)],
  ])('%s gives way to a new host', async (_, spoil) => {
    const { host_id } = (await load()).state;
    expect((await load()).state.host_id).toBe(host_id);
    // The first way leaves a valid journal whose identity does not match; the second drops the
    // closing brace, so that nothing can be parsed.
    writeFileSync(journalPath('robin'), spoil(readFileSync(journalPath('robin'), 'utf8')));
    expect((await load()).state.host_id).not.toBe(host_id);
  });

  test('forgets a settled command a day after it expired, and no other', async () => {
    const journal = await load();
    addCommand(journal, 'acked', { hoursLeft: -25 });
    // The limit is 24 hours after expiry: 23 is too soon, and a result that still waits for
    // delivery stays even after 25.
    const kept = [addCommand(journal, 'acked', { hoursLeft: -23 }), addCommand(journal, 'result', { hoursLeft: -25 })];
    await journal.save();
    expect(Object.keys((await load()).state.commands)).toEqual(kept.map(({ command }) => command.id));
  });

  test('gives up its oldest updates rather than grow past what it can read', async () => {
    const journal = await load();
    // A euro sign takes three bytes, so 1,500 texts of 8,000 make 36,000,000 bytes, over the limit
    // of 33,554,432. One halving takes the oldest 751 of 1,501 events and puts a note in their
    // place, and the rest fits.
    const [id] = addSession(journal, [...notes(1500, '€'.repeat(8000)), note('the last word')]);
    addCommand(journal, 'acked');
    await journal.save();
    const { host_id, sessions, commands } = (await load()).state;
    expect([host_id, Object.keys(commands).length]).toEqual([journal.state.host_id, 1]);
    expect(sessions[id]!.events.at(0)!.text).toMatch(/^Some earlier updates could not be delivered/);
    expect(sessions[id]!.events.at(-1)!.text).toBe('the last word');
  });

  test('lets one waiting write serve all, with what has changed until it begins', async () => {
    const journal = await load();
    const first = journal.save();
    addSession(journal);
    // The first write has not begun, so the second call gets the same promise, and the session
    // added in between is written with it.
    expect(journal.save()).toBe(first);
    await first;
    expect(Object.keys((await load()).state.sessions)).toHaveLength(1);
  });
});

describe('the delivery', () => {
  // A note of 8,000 letters takes about 8,070 bytes as JSON. 32 of them come to some 258,000 of
  // the 262,144 allowed, and one more would go over. The event of 300,000 is replaced by a note
  // that travels alone, and the two behind it follow.
  test.each([
    ['count', notes(150), [100, 50]],
    ['size', notes(40, 'x'.repeat(8000)), [32, 8]],
    ['size, past an event that can never fit', [{ ...note(''), text: 'x'.repeat(300_000) }, ...notes(2)], [1, 2]],
  ])('splits events by %s', async (_, events, sizes) => {
    const journal = await load();
    addSession(journal, events);
    const { sent, flush } = deliveryOf(journal);
    // One flush sends at most one batch of a session, so two passes empty the backlog and the
    // third must send nothing.
    for (let pass = 0; pass < 3; pass++) await flush();
    expect(sent.map((batch) => batch.events.length)).toEqual(sizes);
    expect(Math.max(...sent.map((batch) => JSON.stringify(batch).length))).toBeLessThanOrEqual(256 * 1024);
  });

  test('sends an unanswered batch again unchanged, also after a restart', async () => {
    const journal = await load();
    const [, session] = addSession(journal, notes(1));
    const before = deliveryOf(journal, [503]);
    await expect(before.flush()).rejects.toThrow('Remote-control service returned 503.');
    // Comes after the batch was stored, so it must not slip into the one that is repeated.
    session.events.push(note('later'));
    await journal.save();
    const after = deliveryOf(await load());
    await after.flush();
    // Compared as text, so that the request id and even the order of the keys have to be the same.
    expect(JSON.stringify(after.sent)).toBe(JSON.stringify(before.sent));
  });

  test('puts one note in the place of all the events that a firewall blocks', async () => {
    const journal = await load();
    const [, session] = addSession(journal, [note('fine'), ...notes(2, 'OR 1=1')]);
    const { sent, flush } = deliveryOf(journal, [page(403)]);
    await flush();
    const [blocked, taken] = sent as [EventsBatch, EventsBatch];
    const text = expect.stringMatching(/^A firewall blocked the words of this update/);
    expect(taken).toEqual({ ...blocked, events: [{ ...blocked.events[0], text }] });
    // All three events are gone though only one note was sent, because they are dropped by the ids
    // of the stored batch.
    expect(session.events).toEqual([]);
  });

  test.each([
    ['a firewall that blocks the note too', [page(403), page(403)]],
    ['a load balancer’s page', [page(404)]],
  ])('keeps the words through an outage that shows as %s, also over a restart', async (_, pages) => {
    const journal = await load();
    addSession(journal, notes(1, 'OR 1=1'));
    const before = deliveryOf(journal, [...pages]);
    await expect(before.flush()).rejects.toThrow('fetch failed');
    const after = deliveryOf(await load());
    await after.flush();
    expect(before.sent).toHaveLength(pages.length);
    // The note is made for one request and never stored, so the next delivery starts again from
    // the original words.
    expect(after.sent).toEqual([before.sent[0]]);
  });

  test('reports a command that a restart cut short, under the lease from the vault', async () => {
    const journal = await load();
    const { command } = addCommand(journal, 'dispatching');
    await journal.save();
    // Saving blanks the lease in the file, so after a restart the vault is the only place to find
    // it.
    const vault = memoryVault(new Map([[journal.leaseName(command.id), 'kept']]));
    const { sent, flush } = deliveryOf(await load(), [], vault);
    await flush();
    expect(sent).toMatchObject([
      {
        lease_token: 'kept',
        status: 'failed',
        session: { status: 'needs_attention', turn_id: null },
        events: [{ text: expect.stringMatching(/^Tarrowind restarted before the command was acknowledged/) }],
      },
    ]);
    expect(vault.secrets.size).toBe(0);
  });

  test.each([
    ['a refused result', [409], 'the-lease'],
    ['a result whose lease is gone', [], ''],
  ])('holds a session back after %s, and says so first once a later one is taken', async (_, statuses, lease) => {
    const journal = await load();
    const [session_id] = addSession(journal, notes(1, 'held back'));
    const refused = addCommand(journal, 'dispatching', { session_id });
    refused.command.lease_token = lease;
    const { sent, flush } = deliveryOf(journal, [...statuses]);
    await flush();
    // The second flush has to send nothing, since the command is settled and the session is
    // blocked. Without a lease even the first makes no request, hence the count of zero.
    await flush();
    expect([refused.phase, sent.length]).toEqual(['quarantined', statuses.length]);

    // Its result is accepted, which lifts the block, and the same flush then sends the events,
    // with the reason for the block put in front.
    addCommand(journal, 'dispatching', { session_id });
    await flush();
    expect(sent.at(-1)!.events.map(({ text }) => text)).toEqual([
      'A command acknowledgement expired or was rejected. Its local outcome is uncertain; it was not retried.',
      'held back',
    ]);
  });
});
