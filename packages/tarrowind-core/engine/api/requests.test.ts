/*
 * Runs the API client against a recording service that plays scripted answers and keeps what it
 * was sent, so the tests can compare an outcome with the requests behind it. Answers are used up
 * in order and the last one goes on serving, which is why a single `reply(408)` covers three
 * attempts. Headers and accounts come first, then repeats, time-outs and cancelling, then what a
 * reply leaves behind for later requests, and last the gates that refuse writes in private and
 * read-only mode.
 */
import { mkdir } from 'node:fs/promises';
import { readAuthRefusal } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { describe, expect, test, vi } from 'vitest';
import { sessionPrivateMode } from '../account/session-mode.ts';
import { sendWithToken } from './access-token.ts';
import { VextalApiError } from './errors.ts';
import { privateSessionsPath } from './private-sessions.ts';
import { type Answer, hangUp, recordingService, reply, staySilent } from './testing/recording-service.ts';
import type { HttpMethod } from './write-gates.ts';

describe('headers', () => {
  test('name the app, or the agent that it calls for', async () => {
    // A header value cannot carry characters beyond U+00FF, so the expected device keeps `Zoë` and
    // its space and has question marks after them.
    Object.assign(process.env, { VEXTAL_HOST: 'tarrowind', VEXTAL_AGENT_DEVICE: 'Zoë の💻\n' });
    const { client, requests } = await recordingService();
    await client().request('GET', '/a');
    // `constructor` is also a property that plain objects inherit, so a lookup of known agents
    // that ignored this would find a function instead of nothing.
    await client({ readOnlySession: true }).request('POST', '/b', {}, { agentKind: 'constructor' });

    expect(requests[0]!.headers).toMatchObject({
      authorization: 'Bearer token',
      accept: 'application/json',
      'vextal-agent-kind': 'tarrowind',
      'vextal-agent-device': 'Zoë ???',
      'vextal-agent-version': expect.stringMatching(/^\d+\.\d+\.\d+/),
      'vextal-agent-capabilities': 'cli,sync,realtime,resolve',
      'vextal-agent-platform': process.platform,
      'vextal-agent-architecture': process.arch,
    });
    // A GET without a body gets no content type. Node lower-cases the names of incoming headers,
    // so this is the spelling to look for.
    expect(Object.keys(requests[0]!.headers)).not.toContain('content-type');
    expect(requests[1]!.headers).toMatchObject({
      'content-type': 'application/json',
      'vextal-agent-kind': 'constructor',
      'vextal-agent-version': 'dev',
      'vextal-agent-capabilities': 'api,resolve',
      'vextal-private': 'read-only',
    });
  });

  // The explicit account is written after the client's own, so it counts even where
  // `includeAccount` is false.
  test.each([
    [{}, 'own'],
    [{ includeAccount: false }, undefined],
    [{ includeAccount: false, accountId: 'other' }, 'other'],
  ])('with %j the account is %s', async (options, account) => {
    const { client, requests } = await recordingService();
    await client().request('GET', '/a', undefined, options);
    expect(requests[0]!.headers['vextal-account-id']).toBe(account);
  });
});

describe('retries', () => {
  // Status and headers arrive, so the sending succeeds and only the reading of the body hangs.
  const stallInBody: Answer = (response) => response.writeHead(200).write('{');

  // Three is the first attempt and two retries: `number <= retries` holds for 1 and 2, and the
  // third reply is returned whatever its status. Membership in the set of retried statuses
  // decides, not the 5xx class, so 501 and 525 go out once. One token suffices because the loop
  // runs inside a single `send`, with the headers already made.
  test.each([
    [408, 3],
    [429, 3],
    [524, 3],
    [501, 1],
    [525, 1],
    [404, 1],
  ])('a GET answered %i is sent %i times, with one token', async (status, times) => {
    const { client, requests } = await recordingService(reply(status));
    let tokens = 0;
    await expect(client({ getAccessToken: () => `${++tokens}` }).request('GET', '/a')).rejects.toMatchObject({
      status,
    });
    expect([requests.length, tokens]).toEqual([times, 1]);
  });

  // The token source is handed the rejected token. `a` turns into `a+`, which is tried once, and
  // the second 401 is final; a source that gives `a` again causes no second request. This repeat
  // is apart from the retries, of which a POST has none.
  test.each([
    ['again with another token', (rejected?: string) => (rejected ? `${rejected}+` : 'a'), ['Bearer a', 'Bearer a+']],
    ['once when there is no other', () => 'a', ['Bearer a']],
  ])('a POST whose token is rejected is sent %s', async (_, getAccessToken, sent) => {
    const { client, requests } = await recordingService(reply(401));
    await expect(client({ getAccessToken }).request('POST', '/a', {})).rejects.toMatchObject({ status: 401 });
    expect(requests.map(({ headers }) => headers.authorization)).toEqual(sent);
  });

  test('a rejected reply is let go when no other token can be had', async () => {
    const cancel = vi.fn(async () => {});
    // Stands in for an unread 401 body. Such a body can keep its connection occupied, so it has to
    // be cancelled even when asking for the next token throws.
    const body = { cancel, async *[Symbol.asyncIterator]() {} };
    const offline = () => Promise.reject(new Error('offline'));
    await expect(sendWithToken({}, offline, async () => ({ status: 401, body }))).rejects.toThrow('offline');
    expect(cancel).toHaveBeenCalled();
  });

  test('a broken connection is tried again for a GET only', async () => {
    // The POST uses up the first hang-up and stops there; the GET meets the second and succeeds on
    // its retry.
    const { client, lines, host } = await recordingService(hangUp, hangUp, reply(200, [1]));
    const failure = await client()
      .request('POST', '/a', {})
      .catch((error) => error);
    expect(failure).not.toBeInstanceOf(VextalApiError);
    expect(failure).toMatchObject({
      message: `Couldn't reach Vextal at ${host} (ECONNRESET). Check your internet connection and try again.`,
    });
    expect(await client().request('GET', '/a')).toEqual([1]);
    expect(lines()).toEqual(['POST /a', 'GET /a', 'GET /a']);
  });

  test('the time-out covers the body too', async () => {
    const { client, host } = await recordingService(stallInBody);
    // The limit of 50 ms appears in the message as 1 second.
    await expect(client({ requestTimeoutMs: 50 }).request('GET', '/a')).rejects.toThrow(
      `Vextal at ${host} took longer than 1 seconds to respond. The request was stopped; try again.`,
    );
  });

  test.each([
    ['an attempt', staySilent],
    ['the wait after it', reply(503)],
  ])('cancelling ends %s at once, whatever the reason', async (_, answer) => {
    const { client, requests } = await recordingService(answer);
    const stop = new AbortController();
    // The hour between attempts makes sure that the 503 case can only end through the signal, not
    // because the wait ran out.
    const pending = client({ retryBaseDelayMs: 3_600_000 }).request('GET', '/a', undefined, { signal: stop.signal });
    // Aborting before the request has arrived would test neither case.
    await expect.poll(() => requests).toHaveLength(1);
    stop.abort(new Error('quitting'));
    // The reason `quitting` does not come through: the caller reads the time-out text with the
    // 15-second limit, however little time has passed.
    await expect(pending).rejects.toThrow('took longer than 15 seconds');
    expect(requests).toHaveLength(1);
  });
});

describe('replies', () => {
  // The 301 characters are cut to 299 and an ellipsis, which makes `MAX_ERROR_TEXT`. An `error`
  // that is not a string is replaced by a summary of the whole body. Of the codes sent, `other` is
  // dropped and `private_mode` kept, while `not_member` is worked out from a reply that has no
  // code.
  test.each([
    [400, { error: 'x'.repeat(301), code: 'other' }, `${'x'.repeat(299)}…`, undefined],
    [400, { error: { message: 'no' } }, 'HTTP 400: {"error":{"message":"no"}}', undefined],
    [423, { error: 'locked', code: 'private_mode' }, 'locked', 'private_mode'],
    [403, { error: 'not a member of this account' }, 'not a member of this account', 'not_member'],
  ])('%i with %j', async (status, body, text, code) => {
    const { client } = await recordingService(reply(status, body));
    const message = `PUT /a?b=1 → ${status}: ${text}`;
    await expect(client().request('PUT', '/a?b=1')).rejects.toMatchObject({
      name: 'VextalApiError',
      message,
      status,
      code,
    });
  });

  test.each(['', 'not JSON'])('a success with the body %j is null', async (body) => {
    const { client } = await recordingService(reply(200, body));
    expect(await client().request('GET', '/a')).toBeNull();
  });

  // One answer for each step: the header turns private mode on; a 404 that names no mode changes
  // nothing; a success without an account is not recorded; the 423 gives its level by its code and
  // its end in the body; a success that names no end turns the mode off.
  test("keep the account's private mode up to date", async () => {
    const { client } = await recordingService(
      reply(200, {}, { 'Vextal-Private-Until': 'infinity' }),
      reply(404),
      reply(200),
      reply(423, { code: 'read_only_mode', private_until: 'infinity' }),
      reply(200),
    );
    const modes = [];
    for (const includeAccount of [true, true, false, true, true]) {
      await client()
        .request('GET', '/a', undefined, { includeAccount })
        .catch(() => {});
      modes.push(await sessionPrivateMode(null, Date.now(), 'own'));
    }
    expect(modes).toEqual(['private', 'private', 'private', 'read_only', null]);
  });

  test('stand when the private mode cannot be written down', async () => {
    // A directory where the file belongs makes the write fail.
    await mkdir(privateSessionsPath(), { recursive: true });
    const { client } = await recordingService(reply(200, [1], { 'Vextal-Private-Until': 'infinity' }));
    expect(await client().request('GET', '/a')).toEqual([1]);
  });

  test('a refusal holds for its account and binding, until any client is accepted for the account', async () => {
    const { client, lines } = await recordingService(reply(403, { code: 'no_profile' }), reply(200));
    const bound = client({ authRefusal: { binding: '/work', accountName: 'Acme' } });
    await expect(bound.request('GET', '/first')).rejects.toMatchObject({ code: 'no_profile' });
    expect(await readAuthRefusal('own', '/work')).toMatchObject({ account_name: 'Acme' });
    // This success clears refusals of `other` only, so the next call for `own` is still held and
    // never reaches the service.
    await bound.request('GET', '/other-account', undefined, { accountId: 'other' });
    await expect(bound.request('GET', '/held')).rejects.toThrow(
      'GET /held → 403: no Vextal profile for this user — sign in to the web app first (recently refused; not retried — run /vextal-link or /vextal-login)',
    );
    // The refusal was recorded for `/work`, so a client without a binding may ask. Its success
    // clears the account's refusals for all bindings, and `bound` gets through again.
    await client({ authRefusal: { binding: null, accountName: null } }).request('GET', '/other-binding');
    await bound.request('GET', '/again');
    expect(lines()).toEqual(['GET /first', 'GET /other-account', 'GET /other-binding', 'GET /again']);
  });
});

// The query is cut off before a path is matched, so `?next=/search` does not turn a write into a
// search. `/decisions/abc/asked` passes in read-only mode with one segment as its id, but `a/b`
// makes two and is refused.
test.each([
  ['GET /documents', 'sent', 'sent'],
  ['POST /projects/resolve?x=1', 'sent', 'sent'],
  ['PUT /resolve', '423 private_mode', 'sent'],
  ['POST /resolve/v2', '404 undefined', 'sent'],
  ['POST /plans', '423 private_mode', 'sent'],
  ['POST /memory-lane', '423 private_mode', 'sent'],
  ['POST /documents/search', '423 private_mode', 'sent'],
  ['POST /decisions/abc/asked', '423 private_mode', 'sent'],
  ['POST /decisions/a/b/asked', '423 private_mode', '423 read_only_mode'],
  ['POST /documents?next=/search', '423 private_mode', '423 read_only_mode'],
  ['DELETE /memory/task-notes', '423 private_mode', '423 read_only_mode'],
])('%s: in private mode %s, in read-only mode %s', async (line, ...expected) => {
  const [method, path] = line.split(' ') as [HttpMethod, string];
  const { client, requests } = await recordingService();
  const outcomes = [];
  // With both flags set, private mode wins, in the gate as in the header.
  for (const mode of [{ privateSession: true, readOnlySession: true }, { readOnlySession: true }]) {
    outcomes.push(
      await client(mode)
        .request(method, path)
        .then(
          () => 'sent',
          ({ status, code }) => `${status} ${code}`,
        ),
    );
  }
  expect(outcomes).toEqual(expected);
  // A refused request is not recorded, so its header is expected to be missing: `PUT /resolve`
  // leaves just `read-only`.
  expect(requests.map(({ headers }) => headers['vextal-private'])).toEqual(
    ['1', 'read-only'].filter((_, index) => expected[index] === 'sent'),
  );
});
