/*
 * Drives `resolveV2` against scripted answers and checks which events and which failure its caller
 * sees. The first answer goes to the POST that starts the turn, and later ones go to GET replays
 * of the same resolve. `outcomeOf` puts event types and a thrown message into one list, so a case
 * can show that a phase came out before the failure. The later tests cover clocks, stalls,
 * cancelling, the pace of replays and known outages.
 */
import { once } from 'node:events';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../client.ts';
import { beginWait, isKnownOutage, noteRequest } from '../known-outage.ts';
import { type Answer, hangUp, recordingService, reply } from '../testing/recording-service.ts';
import { resolveEvent } from '../testing/resolve-events.ts';
import type { ResolveStreamOptions } from './stream.ts';

/**
 * The odd case and the parameter check that the content type is recognised in spite of both.
 */
const NDJSON = { 'Content-Type': 'Application/X-NDJSON; charset=utf-8' };
const line = (event: string | object) => `${JSON.stringify(typeof event === 'string' ? resolveEvent(event) : event)}\n`;
const stream = (...events: (string | object)[]) => reply(200, events.map(line).join(''), NDJSON);
/**
 * The response is never ended, so the reader has one event and an open connection.
 */
const hotThenSilence: Answer = (response) => response.writeHead(200, NDJSON).write(line('hot'));
const foreign = resolveEvent('full', { turn_id: 'another' });

function resolve(api: ApiClient, options?: ResolveStreamOptions) {
  const deadline_at = new Date(Date.now() + 60_000).toISOString();
  const turn = { resolve_id: 'r/1', turn_id: 't', task: 'x', host: 'codex', project_id: null, max_tokens: 2200 };
  return api.resolveV2({ ...turn, deadline_at, workspace_signals: {} }, options);
}

/** The types of the events, and then the message of the failure, if any. */
async function outcomeOf(events: ReturnType<typeof resolve>): Promise<string[]> {
  const outcome = [];
  try {
    for await (const { type } of events) outcome.push(type);
  } catch (error) {
    outcome.push((error as Error).message);
  }
  return outcome;
}

const UNAVAILABLE = 'POST /resolve/v2 → 404: progressive resolve unavailable';
const RESOLVER = 'Vextal progressive resolver';

// Take the unfinished stream: the POST gives `hot` and ends, the first replay repeats `hot` and
// ends too, and the second brings `hot` and `full`. The caller gets each phase once. When a replay
// is refused, the failure that led to it is reported instead, unless a phase is already out.
test.each<[string, Answer[], string[]]>([
  ['placeholders and repeats are dropped', [stream('PENDING', 'hot', 'hot', 'full')], ['hot', 'full']],
  ['nothing counts after the end', [stream('full', 'hot', 'LATE', foreign)], ['full']],
  [
    'an unfinished stream is replayed',
    [stream('hot'), stream('hot', 'PENDING'), stream('hot', 'full')],
    ['hot', 'full'],
  ],
  ['so is a lost one', [hangUp, reply(429), stream(foreign), stream('full')], ['full']],
  ['no resolver: by an event', [stream('RESOLVE_V2_UNAVAILABLE')], [UNAVAILABLE]],
  ['no resolver: by a status', [reply(405, { error: { code: 'nope' } })], ['POST /resolve/v2 → 405: nope']],
  ['after a hot event that is an ordinary failure', [stream('hot', 'RESOLVE_V2_UNAVAILABLE')], ['hot', 'failed']],
  ['in a replay too', [hangUp, stream('RESOLVE_V2_UNAVAILABLE')], ['failed']],
  [
    'a refused replay gives the first failure',
    [reply(502, { error: 'internals' }), reply(404)],
    ['POST /resolve/v2 → 502: HTTP 502 (upstream response suppressed)'],
  ],
  ['which may be a wrong type', [reply(200), reply(404)], [`${RESOLVER} returned an unexpected response type`]],
  ['or a foreign event', [stream(foreign), reply(404)], [`${RESOLVER} returned an event for another turn`]],
  [
    'but never a 404 once a phase is out',
    [stream('hot'), reply(404)],
    ['hot', `${RESOLVER} replay was rejected after resolution started`],
  ],
])('%s', async (_, answers, outcome) => {
  const { client, lines } = await recordingService(...answers);
  expect(await outcomeOf(resolve(client()))).toEqual(outcome);
  // The id `r/1` is encoded so that its slash does not split the path. One replay is expected for
  // each answer after the first, which also proves that cases with a single answer ask nothing
  // more.
  const replays = answers.slice(1).map(() => 'GET /resolve/v2/r%2F1?turn_id=t&session_id=');
  expect(lines()).toEqual(['POST /resolve/v2', ...replays]);
});

test.each([
  ['before its first event is left to a caller who asks again', '', [expect.stringContaining("Couldn't reach Vextal")]],
  ['later is picked up for that one too', line('hot'), ['hot', 'full']],
])('a stream that breaks off %s', async (_, begun, outcome) => {
  // The space puts a byte of the body out even when no event has begun, and the connection is
  // destroyed only after that write.
  const breakOff: Answer = (response) => response.writeHead(200, NDJSON).write(`${begun} `, () => response.destroy());
  const { client } = await recordingService(breakOff, stream('full'));
  expect(await outcomeOf(resolve(client(), { asksAgain: true }))).toEqual(outcome);
});

test('a private session is sent to the one-shot resolve without a request', async () => {
  const { client, requests } = await recordingService();
  // The caller sees the same failure as when the service has no progressive resolver, so one
  // fallback serves both.
  expect(await outcomeOf(resolve(client({ privateSession: true })))).toEqual([UNAVAILABLE]);
  expect(requests).toEqual([]);
});

test.each([-60, 60])(
  'the service is told the deadline by its own time, with this clock %i minutes off',
  async (off) => {
    const { client, requests } = await recordingService(stream('full'));
    tellServiceTime();
    // Keeps the real clock before the spy replaces it; calling `Date.now` inside the mock would
    // call the mock again.
    const { now } = Date;
    vi.spyOn(Date, 'now').mockImplementation(() => now() + off * 60_000);
    const asked = now();
    expect(await outcomeOf(resolve(client()))).toEqual(['full']);
    const { deadline_at } = fieldsOf(requests[0]!.body);
    // With the clock 60 minutes fast, `resolve` asks for a deadline 61 minutes from the real time,
    // yet the service must be told one minute, give or take two seconds.
    expect(Math.abs(Date.parse(String(deadline_at)) - asked - 60_000)).toBeLessThan(2000);
  },
);

test('a stream that stalls after its hot event times out and is picked up again', async () => {
  // Answers by method, so the POST stalls and any replay gets the whole stream, whose repeated
  // `hot` is dropped.
  const { client } = await recordingService((response, request) =>
    (request.line.startsWith('POST') ? hotThenSilence : stream('hot', 'full'))(response, request),
  );
  expect(await outcomeOf(resolve(client(), { requestTimeoutMs: 100 }))).toEqual(['hot', 'full']);
});

test.each(['cancels', 'walks away'])(
  'the hot event comes early, and a caller who then %s closes the stream',
  async (how) => {
    let closed: Promise<unknown> | undefined;
    const { client, requests } = await recordingService((response, request) => {
      // Listens before anything is written, so the close cannot be missed.
      closed = once(response, 'close');
      hotThenSilence(response, request);
    });
    const stop = new AbortController();
    const events = resolve(client(), { signal: stop.signal });
    // This resolves although the response never ends, which shows that events are passed on as
    // their lines arrive.
    expect((await events.next()).value).toMatchObject({ type: 'hot' });
    if (how === 'cancels') {
      stop.abort(new Error('quitting'));
      // The caller's own reason comes through here, and no replay follows.
      expect(await outcomeOf(events)).toEqual(['quitting']);
    } else {
      await events.return(undefined);
    }
    await closed;
    expect(requests).toHaveLength(1);
  },
);

test('replays slow down to two a second and end with the deadline', async () => {
  const { client } = await recordingService();
  vi.useFakeTimers({ now: 0 });
  const tries: number[] = [];
  // `push` returns the new length, so each failure carries its number, and `try 1` in the outcome
  // shows that the first failure is the one reported.
  const getAccessToken = () => Promise.reject(new Error(`try ${tries.push(Date.now())}`));
  const outcome = outcomeOf(resolve(client({ getAccessToken })));
  await vi.runAllTimersAsync();
  expect(await outcome).toEqual(['try 1']);
  // The gaps grow from 0 through 50, 100, 200 and 350 to 500 ms and then stay there. From 700 on,
  // 118 steps of 500 lead to 59,700; the next would be 60,200, past the deadline, so the resolve
  // ends at 60,000.
  expect(tries.slice(0, 8)).toEqual([0, 0, 50, 150, 350, 700, 1200, 1700]);
  expect([tries.at(-1), Date.now()]).toEqual([59_700, 60_000]);
});

test('in a known outage only those for whom nobody waits are replayed, until something has reached the service', async () => {
  const { client } = await recordingService(hangUp, hangUp, stream('full'), reply(200), hangUp, stream('full'));
  const prompt = { onceInOutage: true };
  // A wait during which a request was noted but nothing came back is what makes an outage known.
  const waitInVain = () => {
    const endWait = beginWait();
    noteRequest();
    endWait();
  };
  // Nothing was asked, so nothing is known.
  beginWait()();
  expect(isKnownOutage()).toBe(false);
  waitInVain();
  // Uses up the first hang-up and gives up without a replay.
  expect(await outcomeOf(resolve(client(), prompt))).toEqual([expect.stringContaining("Couldn't reach Vextal")]);
  // The token never arrives, so this try fails after 10 ms without using an answer.
  const renewing = client({ getAccessToken: () => new Promise(() => {}) });
  const late = outcomeOf(resolve(renewing, { ...prompt, requestTimeoutMs: 10 }));
  expect(await late).toEqual([expect.stringContaining('renewed in time')]);
  // Without `onceInOutage` the second hang-up is replayed, and the replay succeeds.
  expect(await outcomeOf(resolve(client()))).toEqual(['full']);

  waitInVain();
  // The reply to this ordinary request ends the known outage, so the prompt below is replayed
  // after its hang-up.
  await client().request('GET', '/me');
  expect(await outcomeOf(resolve(client(), prompt))).toEqual(['full']);
});

// A UUID loses its dashes and capitals and is already 32 hex digits; any other text is hashed and
// cut to that length, which `traceparent` requires.
test.each([
  ['0AF76519-16CD-43DD-8448-EB211C80319C', '0af7651916cd43dd8448eb211c80319c'],
  ['My-Trace', sha256Hex('My-Trace').slice(0, 32)],
])('the trace %s is passed on', async (traceId, trace) => {
  const { client, requests } = await recordingService(stream('full'));
  await outcomeOf(resolve(client(), { traceId, accountId: 'other' }));
  expect(requests[0]!.headers).toMatchObject({
    traceparent: expect.stringMatching(`^00-${trace}-[0-9a-f]{16}-01$`),
    accept: 'application/x-ndjson',
    'vextal-account-id': 'other',
  });
});
