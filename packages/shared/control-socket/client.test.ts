/*
 * Runs the client against a real HTTP server on a socket in a temporary folder, and checks what is
 * sent, what comes back and how long calls may wait. The client remembers a failed connection in
 * module state, so that memory, the socket path and the clock are set afresh before each test.
 * Setting the system time without fake timers replaces only the date: ages are exact to the
 * millisecond, while the client's timers still run in real time. The later tests go through
 * `calls.ts` and `delegation.ts` down to the same request.
 */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import { Socket } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import * as calls from './calls.ts';
import { resetTarrowindClientCache, tarrowindRequest } from './client.ts';
import { tarrowindForDelegation } from './delegation.ts';
import { tarrowindSocketPath } from './socket-path.ts';

/**
 * Far above the default limit of 1000 ms, so that a slow machine does not turn an expected reply
 * into undefined.
 */
const PATIENT = { timeoutMs: 20_000 };

beforeEach(() => {
  resetTarrowindClientCache();
  process.env.VEXTAL_TARROWIND_SOCKET = join(temporaryFolder(), 'app.sock');
  vi.setSystemTime(0);
});

/**
 * Gives back the live list of requests, which fills up as they arrive. The connections are closed
 * by force at the end because some answers never finish, and those would keep the server open.
 */
async function serve(answer: (response: ServerResponse) => unknown) {
  const received: { line: string; headers: IncomingHttpHeaders; body: string }[] = [];
  const server = createServer(async (request, response) => {
    // The body is read to its end before the entry is added and the answer begins, so a test that
    // has its reply finds the request already listed.
    received.push({ line: `${request.method} ${request.url}`, headers: request.headers, body: await text(request) });
    answer(response);
  });
  await once(server.listen(tarrowindSocketPath()), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return received;
}

const serveJson = (value: unknown) => serve((response) => response.end(JSON.stringify(value)));

/** Notes the time limits that calls ask for without applying them, so that a busy machine fails no test. */
function liftTimeLimits(): () => number | undefined {
  // Returns the socket as the real method does, but starts no timer. Zero means "no limit" in
  // Node, so the first positive value is the one looked for.
  const limit = vi.spyOn(Socket.prototype, 'setTimeout').mockReturnThis();
  return () => limit.mock.calls.find(([ms]) => ms > 0)?.[0];
}

test('posts compact JSON with the protocol header and gives the reply', async () => {
  const received = await serveJson({ ok: true });
  // The "é" takes two bytes in UTF-8: the body has 11 characters but 12 bytes, and the content
  // length must count bytes or the server would cut the JSON short.
  expect(await tarrowindRequest('a.b', { cwd: 'é' }, PATIENT)).toEqual({ ok: true });
  expect(received).toMatchObject([
    {
      line: 'POST /v1/a.b',
      body: '{"cwd":"é"}',
      headers: { 'content-type': 'application/json', 'content-length': '12', 'vextal-client-protocol': '1' },
    },
  ]);
});

// The server is up and would answer, so the empty list shows that the switch stops the call before
// the socket is touched.
test.each([{ VEXTAL_DAEMON: '1' }, { VEXTAL_NO_DAEMON: 'yes' }])('is switched off by %o', async (variables) => {
  const received = await serveJson({ registered: true });
  Object.assign(process.env, variables);
  expect(await calls.tarrowindReportSession({ cwd: '/', host: 'codex' })).toBe(false);
  expect(received).toEqual([]);
});

test('leaves the socket alone for five seconds after finding nobody there', async () => {
  // Nothing listens yet, so connecting fails and the client notes the time, which is 0 here.
  expect(await tarrowindRequest('a')).toBeUndefined();
  await serveJson(1);
  // From here on a server would answer, so undefined can only come from the back-off: 4999 is
  // below 5000, while 5000 no longer is.
  vi.setSystemTime(4999);
  expect(await tarrowindRequest('a', {}, PATIENT)).toBeUndefined();
  vi.setSystemTime(5000);
  expect(await tarrowindRequest('a', {}, PATIENT)).toBe(1);
});

test('gives up, and backs off, when no connection comes about', async () => {
  await serveJson(1);
  // The socket claims to be connecting and never reports success or failure, which leaves only the
  // client's own connect timer to end the wait.
  const neverConnecting = vi.spyOn(Socket.prototype, 'connect').mockImplementation(function (this: Socket) {
    return Object.assign(this, { connecting: true });
  });
  // The request's limit of ten minutes cannot be what ends this call; the 150 ms for connecting
  // are.
  expect(await tarrowindRequest('a', {}, { timeoutMs: 600_000 })).toBeUndefined();
  neverConnecting.mockRestore();
  // Connecting works again, but the clock still stands at the moment of failure, so the back-off
  // holds until it is reset.
  expect(await tarrowindRequest('a', {}, PATIENT)).toBeUndefined();
  resetTarrowindClientCache();
  expect(await tarrowindRequest('a', {}, PATIENT)).toBe(1);
});

// In each case the connection itself succeeds, so no back-off may start. The "12" that stops half
// way would be valid JSON, which shows that an unfinished body is not taken for a reply.
test.each<[string, (response: ServerResponse) => unknown]>([
  ['refuses', (response) => response.writeHead(503).end('{"error":"no"}')],
  ['answers nothing', (response) => response.end()],
  ['hangs up', (response) => response.destroy()],
  ['stops half way', (response) => response.write('12')],
  ['stays silent', () => {}],
])('an app that %s gives nothing, but is asked again', async (_, misbehave) => {
  const received = await serve((response) =>
    response.req.url === '/v1/bad' ? misbehave(response) : response.end('1'),
  );
  // The silent and the half-finished answer end only through this limit, so it is kept short.
  expect(await tarrowindRequest('bad', {}, { timeoutMs: 300 })).toBeUndefined();
  expect(await tarrowindRequest('good', undefined, PATIENT)).toBe(1);
  expect(received.at(-1)?.body).toBe('{}');
});

// `token.get` has no entry in the client's table and gets the default, while the 99 ms of the
// caller win over the 750 listed for `resolve.start`. Where the app itself waits, the limit leaves
// room beyond `wait_ms`: 9000 becomes 9250 for a join, 100 becomes 600 for a reuse, and a reuse
// asking for 10,000 is held to 4500.
test.each<[string, number, () => Promise<unknown>]>([
  ['token.get', 1000, calls.tarrowindGetToken],
  ['workspace.remote-reporting', 300, () => calls.tarrowindRemoteReporting('/')],
  ['resolve.start', 99, () => calls.tarrowindResolveStart({}, { timeoutMs: 99 })],
  ['resolve.take', 250, () => calls.tarrowindResolveTake({ wait_ms: 0 })],
  ['resolve.join', 9250, () => calls.tarrowindResolveJoin({ wait_ms: 9000 })],
  ['resolve.reuse', 600, () => calls.tarrowindResolveReuse({ wait_ms: 100 })],
  ['resolve.reuse', 4500, () => calls.tarrowindResolveReuse({ wait_ms: 10_000 })],
])('%s waits %i ms', async (method, ms, call) => {
  const received = await serveJson({});
  const limit = liftTimeLimits();
  await call();
  expect([received[0]?.line, limit()]).toEqual([`POST /v1/${method}`, ms]);
});

// The clock stands at 0, so `expires_at` equals the time left. A token needs more than a minute:
// exactly 60,000 ms is too little.
test.each([
  [60_000, false],
  [60_001, true],
])('a token with %i ms to live is taken: %s', async (expires_at, taken) => {
  liftTimeLimits();
  await serveJson({ access_token: 't', expires_at });
  expect((await calls.tarrowindGetToken()) !== undefined).toBe(taken);
});

/**
 * With the clock at 0, a time in the past is a negative timestamp: 299,999 ms ago is 23:55:00.001
 * on the last day of 1969.
 */
const polled = (ago: number) => ({ sync: { mode: 'polling', last_delta_at: new Date(-ago).toISOString() } });

// Each row replaces whole members of a healthy status, so `sync` must be given complete. JSON
// drops a member that is undefined, so that row sends no `auth` at all. The health check does not
// look at the protocol; the refusal of version 2 comes from `tarrowindStatus`.
test.each([
  [{}, true],
  [polled(299_999), true],
  [polled(300_000), false],
  [{ sync: { mode: 'polling', last_delta_at: null } }, false],
  [{ auth: { state: 'reauth-required' } }, false],
  [{ auth: undefined }, false],
  [{ protocol: 2 }, false],
])('once allowed, work is left to a live app but for %j: %s', async (changes, delegated) => {
  liftTimeLimits();
  await serveJson({ protocol: 1, auth: { state: 'ok' }, sync: { mode: 'realtime' }, ...changes });
  // Even a healthy app is not used until the variable allows it. The environment is read on each
  // call, so setting it afterwards is enough.
  expect(await tarrowindForDelegation()).toBeUndefined();
  process.env.VEXTAL_USE_DAEMON = 'true';
  expect((await tarrowindForDelegation()) !== undefined).toBe(delegated);
});
