/*
 * Drives the control socket server from outside, over a real Unix socket, and compares both the
 * replies and the log lines. Each test gets its own socket path through the environment, which has
 * to be set before the server is constructed. Most calls go through a full HTTP client; raw
 * connections serve where a request must stay unfinished, silent or malformed.
 */
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ControlSocketServer, type MethodFamily, type SocketHandlers } from './server.ts';

let socketPath: string;
beforeEach(() => {
  socketPath = join(temporaryFolder(), 'control.sock');
  process.env.VEXTAL_TARROWIND_SOCKET = socketPath;
});

/**
 * The rejected promise is made only when the handler is called, so none lies unhandled before
 * that.
 */
const fail = (error: unknown) => () => Promise.reject(error);

/**
 * The `echo` handler returns the parsed body, which shows in the reply what a handler was given.
 */
async function open(handlers: SocketHandlers = {}, families: MethodFamily[] = []) {
  const log = recordingLogger();
  const server = await ControlSocketServer.open({ log, families, handlers: { echo: (body) => body, ...handlers } });
  onTestFinished(() => server.close());
  return { server, log };
}

async function call(line: string, body = ''): Promise<[number | undefined, string]> {
  const [method, path] = line.split(' ');
  const reply = await new Promise<IncomingMessage>((resolve, reject) => {
    // A connection that breaks before the reply rejects with the socket's error, whose code the
    // closing test reads.
    request({ socketPath, method, path }, resolve).on('error', reject).end(body);
  });
  expect(reply.headers['content-type']).toBe('application/json');
  return [reply.statusCode, await text(reply)];
}

async function rawConnection(): Promise<Socket> {
  const socket = connect(socketPath);
  await once(socket, 'connect');
  return socket;
}

/**
 * Each "é" takes two bytes in UTF-8: 40,000 for them and 2 for the quotes, with "x" filling the
 * rest. At 65,537 bytes the text has only 45,537 characters, so a limit that counted characters
 * would wrongly let it pass.
 */
const jsonOfSize = (bytes: number) => `"${'é'.repeat(20_000)}${'x'.repeat(bytes - 40_002)}"`;

test.each([
  ['an empty body', '', 200, '{}'],
  ['null', 'null', 200, 'null'],
  ['a body at the limit', jsonOfSize(65_536), 200, jsonOfSize(65_536)],
  ['one byte more', jsonOfSize(65_537), 413, '{"error":"body too large"}'],
  ['megabytes', jsonOfSize(4_000_000), 413, '{"error":"body too large"}'],
  ['broken JSON', '{"a":', 400, '{"error":"invalid JSON body"}'],
])('answers %s, and tells the log of a refusal', async (_, body, status, reply) => {
  const { log } = await open();
  expect(await call('POST /v1/echo', body)).toEqual([status, reply]);
  const refusals = status === 200 ? [] : [`debug ipc echo refused: ${JSON.parse(reply).error}`];
  // The first line, which says that the server is listening, is left out.
  expect(log.lines.slice(1)).toEqual(refusals);
});

// The name is matched as sent, with neither query nor escapes resolved: "%65" is "e", yet it finds
// no `echo`. "toString" would be found if handlers were looked up on a plain object instead of a
// `Map`.
test.each(['GET /v1/echo', 'POST /v1/echo?x=1', 'POST /v1/%65cho', 'POST /v2/echo', 'POST /v1/toString'])(
  '%s is no method',
  async (line) => {
    await open();
    expect(await call(line)).toEqual([404, `{"error":"unknown method ${line}"}`]);
  },
);

test('refuses a large body before it has ended', async () => {
  await open();
  const socket = await rawConnection();
  // The header promises 9,999,999 bytes but only 65,537 follow, one over the limit. The 413 must
  // therefore come while the request is still open.
  socket.write(`POST /v1/echo HTTP/1.1\r\nhost: x\r\ncontent-length: 9999999\r\n\r\n${'x'.repeat(65_537)}`);
  expect(String(await once(socket, 'data'))).toMatch(/^HTTP\/1.1 413/);
  socket.destroy();
});

test('answers a failure with its message, no result with nothing, and a result that is no JSON as a crash', async () => {
  // `1n` is returned without error, but `JSON.stringify` throws on a BigInt. That happens after
  // the handler's own `try`, so it ends as a 500 and not as a 503.
  const { log } = await open({ failing: fail(new Error('not signed in')), silent: () => {}, odd: () => 1n });
  expect(await call('POST /v1/failing')).toEqual([503, '{"error":"not signed in"}']);
  expect(await call('POST /v1/silent')).toEqual([200, '']);
  expect(await call('POST /v1/odd')).toEqual([500, '{"error":"internal error"}']);
  expect(log.lines).toEqual([
    `info ipc listening on ${socketPath}`,
    'debug ipc failing → error: not signed in',
    expect.stringMatching(/^error ipc handler crashed: TypeError/),
  ]);
});

test('tells of a failure in a method family only what the family allows', async () => {
  const leaking = fail(new Error('/home/ann/secret.txt'));
  const { log } = await open({ 'agent.start': leaking, 'devices.list': leaking }, [
    { prefix: 'agent.', describeFailure: () => ({ reply: { error: 'No' } }) },
    { prefix: 'devices.', describeFailure: () => ({ reply: { error: 'Off', code: 'OFF' }, logDetail: 'OFF' }) },
  ]);
  expect(await call('POST /v1/agent.start')).toEqual([503, '{"error":"No"}']);
  expect(await call('POST /v1/devices.list')).toEqual([503, '{"error":"Off","code":"OFF"}']);
  // Without `logDetail` the log names only the method. The path in the error's message must show
  // up in neither reply nor log.
  expect(log.lines.slice(1)).toEqual(['debug ipc agent.start failed', 'debug ipc devices.list failed: OFF']);
});

test('serves others beside a thousand silent connections, half a request and noise', async () => {
  const { log } = await open();
  const silent: Socket[] = [];
  while (silent.length < 1000) silent.push(await rawConnection());
  const half = await rawConnection();
  half.write('POST /v1/echo HTTP/1.1\r\nhost: x\r\ncontent-length: 50\r\n\r\n{"a"');
  expect(await text((await rawConnection()).end('\0\0noise\r\n\r\n'))).toMatch(/^HTTP\/1.1 400/);
  expect(await call('POST /v1/echo', '1')).toEqual([200, '1']);

  for (const socket of [half, ...silent]) socket.destroy();
  // Destroying the half-sent request makes reading its body fail, which is logged as a crash a
  // little later, hence the poll. The server must go on serving after it.
  await expect.poll(() => log.lines.at(-1)).toMatch(/^error ipc handler crashed/);
  expect(await call('POST /v1/echo', '2')).toEqual([200, '2']);
});

test('the socket is closed to others from its first moment, and the mask is put back', async () => {
  // With a mask of 0 nothing is withheld by default, so closed bits can come only from the
  // server's own doing. `umask` returns the former mask, which is restored at the end.
  const usualMask = process.umask(0);
  onTestFinished(() => void process.umask(usualMask));
  const modes: number[] = [];
  watchEffects(() => void modes.push(statSync(socketPath).mode & 0o077));
  await open();
  // One entry, and not an empty list, also proves that the look took place during opening. The
  // bits in 0o077 are those of group and others.
  expect(modes).toEqual([0]);
  expect(statSync(socketPath).mode & 0o777).toBe(0o600);
  // Reading the mask means setting it; the returned 0 is what the test had set before opening.
  expect(process.umask(0)).toBe(0);
});

test('does not open on a path that is taken, and leaves its owner be', async () => {
  await open();
  // Both servers use the same path, as it changes only between tests. The call afterwards shows
  // that the failed attempt did not remove the first one's socket file.
  await expect(open()).rejects.toMatchObject({ code: 'EADDRINUSE' });
  expect(await call('POST /v1/echo')).toEqual([200, '{}']);
});

test('closing waits for no idle connection', async () => {
  const { server } = await open();
  await call('POST /v1/echo');
  // The clock stands still from here, so the one-second cut-off cannot fire. `close` can finish
  // only if it drops idle connections by itself.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await server.close();
  await expect(rawConnection()).rejects.toMatchObject({ code: 'ENOENT' });
});

test('closing gives calls under way a second, then cuts those that hang', async () => {
  const slowResult = Promise.withResolvers<string>();
  const handlers = { slow: vi.fn(() => slowResult.promise), hung: vi.fn(() => new Promise(() => {})) };
  const { server } = await open(handlers);
  const slow = call('POST /v1/slow');
  const hung = call('POST /v1/hung').catch((error) => error.code);
  // Both calls must have reached their handlers before closing starts, or they would not count as
  // under way.
  await expect.poll(() => handlers.slow.mock.calls.length + handlers.hung.mock.calls.length).toBe(2);

  // Faked before `close`, so that its cut-off timer runs on this clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const closed = vi.fn();
  const closing = server.close().then(closed);
  // One millisecond short of the 1000 allowed: the slow call still gets its answer, while the hung
  // one keeps `close` waiting. The next millisecond cuts it, which its caller sees as a reset
  // connection.
  vi.advanceTimersByTime(999);
  slowResult.resolve('done');
  expect(await slow).toEqual([200, '"done"']);
  expect(closed).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  await closing;
  expect(await hung).toBe('ECONNRESET');
});
