/*
 * Runs `serviceFetch` against real HTTP servers on loopback and checks what both ends see. `serve`
 * starts a server and collects its connections in the order in which they arrive, so a test reads
 * reuse from their number and a hang-up from their state. `echo` sends back what it was asked, or
 * a redirect. The connection pool is shared by the tests, but each server has a port of its own,
 * so none meets another's connections.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo, Socket } from 'node:net';
import os from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { providerBases } from '../build-settings.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { closeIdleConnections, serviceFetch } from './service-fetch.ts';

async function serve(listener: RequestListener) {
  const sockets: Socket[] = [];
  // Longer than the 55 seconds for which the pool keeps an idle connection, so that the server is
  // not the first to hang up.
  const server = createServer({ keepAliveTimeout: 60_000 }, listener).on('connection', (socket) =>
    sockets.push(socket),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return { base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, sockets };
}

/**
 * The path gives the status of a redirect and `to` its target: "/307?to=/end" answers 307 with the
 * location "/end". Otherwise the reply is JSON with the method, the body and the request's
 * headers.
 */
const echo: RequestListener = async (request, response) => {
  const url = new URL(request.url!, 'http://here');
  const body = await text(request);
  const to = url.searchParams.get('to');
  if (to) response.writeHead(Number(url.pathname.slice(1)), { location: to }).end();
  else if (request.method === 'HEAD') response.setHeader('content-length', 5).end();
  else response.end(JSON.stringify({ method: request.method, body, ...request.headers }));
};
/**
 * A connection is free again only after the end of its reply has been handled. Without this pause
 * the next request could find none free and open another.
 */
const nextTurn = () => new Promise(setImmediate);

test('requests share one connection until the idle ones are closed', async () => {
  const { base, sockets } = await serve(echo);
  const form = await serviceFetch(base, { method: 'POST', body: new URLSearchParams({ a: 'ü' }) });
  expect(await form.json()).toMatchObject({
    body: 'a=%C3%BC',
    'content-type': expect.stringContaining('form-urlencoded'),
  });
  await nextTurn();
  // The reply names a length of 5 but brings no bytes, so waiting for a body here would never end.
  expect((await serviceFetch(base, { method: 'HEAD' })).body).toBeNull();
  await nextTurn();
  const removal = await serviceFetch(base, { method: 'DELETE', body: 'é' });
  expect(await removal.json()).toMatchObject({ method: 'DELETE', body: 'é' });
  await nextTurn();
  expect(sockets).toHaveLength(1);

  closeIdleConnections();
  expect((await serviceFetch(base, { method: 'POST' })).ok).toBe(true);
  expect(sockets).toHaveLength(2);
});

test('an idle connection is closed from our side when the server names its limit', async () => {
  const { base, sockets } = await serve((_, response) =>
    response.setHeader('keep-alive', 'timeout=2').setHeader('connection', 'keep-alive').end(),
  );
  await (await serviceFetch(base)).text();
  // The server itself would wait 60 seconds, so a prompt end can only come from the client.
  await expect.poll(() => sockets[0]!.destroyed).toBe(true);
});

// The pool takes the shorter of its own 55 seconds and the named time less one: 60 gives 55, and
// 10 gives 9.
test.each([
  ['under a minute', 60, 55],
  ['within the limit that the server names', 10, 9],
])('a kept connection is used again %s, and not after a longer sleep', async (_, named, limit) => {
  let finish = () => {};
  const { base, sockets } = await serve((request, response) => {
    response.setHeader('connection', 'keep-alive').setHeader('keep-alive', `timeout=${named}`);
    if (request.url === '/') return response.end();
    response.write('begun');
    finish = () => response.end(' and ended');
  });
  let now = 1000;
  const uptime = vi.spyOn(os, 'uptime').mockImplementation(() => now);
  // `service-clock.ts` imports `uptime` by name, and such an import sees the replaced function
  // only after this call. The same holds for putting it back.
  syncBuiltinESMExports();
  onTestFinished(() => {
    uptime.mockRestore();
    syncBuiltinESMExports();
  });
  const underWay = await serviceFetch(`${base}/long`);
  const connectionsAfter = async (seconds: number) => {
    now += seconds;
    await serviceFetch(base);
    await nextTurn();
    return sockets.length;
  };
  // The unfinished reply holds the first connection, so the first short request opens the second.
  // A wait of exactly the limit still reuses that one, and a second more replaces it with a third.
  expect([await connectionsAfter(0), await connectionsAfter(limit), await connectionsAfter(limit + 1)]).toEqual([
    2, 2, 3,
  ]);
  // Closing idle connections must have spared this one, which was busy all the while.
  finish();
  expect(await underWay.text()).toBe('begun and ended');
});

test('redirects are followed without carrying the token to another origin', async () => {
  const [first, second] = [await serve(echo), await serve(echo)];
  // Node refuses a header value with a line break, so the request succeeds only if the end of the
  // token is trimmed.
  const init = { method: 'POST', body: 'kept', headers: { Authorization: 'Bearer t\n' } };
  const same = await serviceFetch(`${first.base}/307?to=/end`, init);
  expect(same).toMatchObject({ url: `${first.base}/end` });
  expect(await same.json()).toMatchObject({ method: 'POST', body: 'kept', authorization: 'Bearer t' });

  // Another port is another origin, so the token stays behind. After a 302, a POST also goes on as
  // a GET without its body.
  const other = await (await serviceFetch(`${first.base}/302?to=${second.base}`, init)).json();
  expect(other).toMatchObject({ method: 'GET', body: '' });
  expect(other).not.toHaveProperty('authorization');

  expect((await serviceFetch(`${first.base}/302?to=/end`, { redirect: 'manual' })).status).toBe(302);
  await expect(serviceFetch(`${first.base}/302?to=/end`, { redirect: 'error' })).rejects.toThrow('fetch failed');
  // The location is only a fragment, so it leads back to the same redirect each time, until the
  // request gives up.
  await expect(serviceFetch(`${first.base}/302?to=%23again`)).rejects.toThrow('fetch failed');
});

test('a redirect never leaves HTTPS', async () => {
  const [secure, plain] = [await serve(echo), await serve(echo)];
  // A provider's address is led to its stand-in, which speaks plain HTTP.
  process.env.VEXTAL_STAND_IN = join(temporaryFolder(), 'stand-in.json');
  await writeFile(process.env.VEXTAL_STAND_IN, JSON.stringify({ models: { providers: new URL(secure.base).port } }));
  const { origin } = new URL(providerBases['openai-chat']);
  const ask = (to: string) => serviceFetch(`${origin}/307?to=${to}`, { method: 'POST', body: 'refresh_token=t' });
  expect((await ask('/end')).url).toBe(`${origin}/end`);
  await expect(ask(plain.base)).rejects.toThrow('fetch failed');
  // The refusal comes before a connection is opened, so the token in the body has gone nowhere.
  expect(plain.sockets).toEqual([]);
});

test('a redirect whose body never ends is hung up on', async () => {
  const { base, sockets } = await serve((_, response) => response.writeHead(302, { location: '/end' }).write('and on'));
  await expect(serviceFetch(base, { redirect: 'error' })).rejects.toThrow('fetch failed');
  await expect.poll(() => sockets[0]?.closed).toBe(true);
});

test('a signal ends the wait for the reply and the reading of its body with its reason', async () => {
  // Only "/begun" gets a first piece, and no reply ever ends: one address tests the wait for a
  // reply, the other the reading of its body.
  const { base } = await serve((request, response) => request.url === '/begun' && response.write('a'));
  await expect(serviceFetch(base, { signal: AbortSignal.timeout(20) })).rejects.toMatchObject({ name: 'TimeoutError' });
  await expect(serviceFetch(base, { signal: AbortSignal.abort('early') })).rejects.toBe('early');

  const caller = new AbortController();
  const reading = (await serviceFetch(`${base}/begun`, { signal: caller.signal })).text();
  caller.abort(new Error('enough'));
  await expect(reading).rejects.toThrow('enough');
});

test('a broken connection fails with its code, after delivering what had arrived', async () => {
  const { base, sockets } = await serve((request, response) => {
    // Ending the socket once the piece is out cuts the body off before its closing chunk, which
    // the client must not take for a normal end.
    if (request.url === '/begun') response.write('first', () => request.socket.end());
    else response.destroy();
  });
  const reset = { name: 'TypeError', cause: { code: 'ECONNRESET' } };
  await expect(serviceFetch(base)).rejects.toMatchObject(reset);

  const reader = (await serviceFetch(`${base}/begun`)).body![Symbol.asyncIterator]();
  // Nothing is read until the connection is gone, so the first piece has to come from what was
  // kept.
  await expect.poll(() => sockets[1]!.destroyed).toBe(true);
  expect(String((await reader.next()).value)).toBe('first');
  await expect(reader.next()).rejects.toMatchObject(reset);
});

test('a large body arrives whole, and cancelling one hangs up', async () => {
  const { base, sockets } = await serve((request, response) => {
    // Far more than the 64 KB that are read ahead, so the reply is paused and has to be resumed by
    // its reader.
    response.write(Buffer.alloc(3_000_000));
    if (request.url === '/') response.end();
  });
  expect((await (await serviceFetch(base)).text()).length).toBe(3_000_000);
  await (await serviceFetch(`${base}/endless`)).body!.cancel();
  await expect.poll(() => sockets.at(-1)!.destroyed).toBe(true);
  // Leaving the loop ends the iterator, which cancels the body just as the explicit call above
  // does.
  for await (const _ of (await serviceFetch(`${base}/endless`)).body!) break;
  await expect.poll(() => sockets.at(-1)!.destroyed).toBe(true);
});

test('a short reply that nobody reads frees its connection, and can still be read later', async () => {
  // The byte order mark would make `JSON.parse` fail if it were left in the text.
  const { base, sockets } = await serve((_, response) => response.setHeader('X-Note', ['a', 'b']).end('\uFEFF"é"'));
  const unread = await serviceFetch(base);
  await nextTurn();
  await serviceFetch(base);
  expect(sockets).toHaveLength(1);
  expect([unread.headers.get('X-NOTE'), unread.headers.get('constructor')]).toEqual(['a, b', null]);
  expect(await unread.json()).toBe('é');
});

test('an address with a password is not requested', async () => {
  const { base, sockets } = await serve(echo);
  await expect(serviceFetch(base.replace('//', '//name:secret@'))).rejects.toThrow('must not hold');
  expect(sockets).toEqual([]);
});

test('a request leaves the built-in fetch unloaded, which would stay in memory', async () => {
  const { base } = await serve(echo);
  const script = `
    const { serviceFetch } = await import('${new URL('./service-fetch.ts', import.meta.url)}');
    await (await serviceFetch('${base}', { method: 'POST', body: new URLSearchParams({ a: 'b' }) })).json();
    console.log(process.moduleLoadList.join());`;
  // A process of its own, because the list names whatever has been loaded since the start, by the
  // test runner too. It must not block this one, whose server has to answer it.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  expect(stdout).toContain('_http_client');
  expect(stdout).not.toMatch(/undici|webstreams/);
});

test('a long text keeps the characters that fall between two of its pieces', async () => {
  // Each pair takes 3 + 4 bytes, 700,000 in all. A piece of 65,536 bytes, for example, would end 2
  // bytes into a "€".
  const long = '€😀'.repeat(100_000);
  const { base } = await serve((_, response) => response.end(long));
  // Compared outside `expect`, so that a failure doesn't print both long texts.
  expect((await (await serviceFetch(base)).text()) === long).toBe(true);
});
