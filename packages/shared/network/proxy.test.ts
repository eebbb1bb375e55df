/*
 * Checks which hosts `proxyFor` sends through the proxy that the environment names, and that an
 * abandoned request takes its tunnel down with it. The first test asks the function directly; the
 * second sends a real request through a local server that answers CONNECT itself.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { proxyFor } from './proxy.ts';
import { serviceFetch } from './service-fetch.ts';

// An entry matches a whole name, or an ending after a dot: "hop.example" is no match for
// "shop.example", and ":8443" none for port 443.
test.each([
  ['shop.example', '', true],
  ['shop.example', 'other.example, .shop, hop.example shop.example:8443', true],
  ['shop.example', 'other.example,SHOP.example', false],
  ['shop.example', 'shop.example:443', false],
  ['eu.shop.example', 'shop.example', false],
  ['eu.shop.example', '*.example', false],
  ['shop.example', '*', false],
  ['localhost', '', false],
  ['127.0.0.1', '', false],
  ['::1', '', false],
])('the way to %s, where "%s" needs no proxy, leads through one: %s', (host, NO_PROXY, isProxied) => {
  Object.assign(process.env, { NO_PROXY, HTTPS_PROXY: 'http://proxy.example:3128' });
  expect(proxyFor(host, 443)?.port).toBe(isProxied ? '3128' : undefined);
});

test('a request that is given up while the host behind the proxy is silent leaves no connection open', async () => {
  const proxy = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void proxy.close());
  await once(proxy, 'listening');
  process.env.HTTPS_PROXY = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const caller = new AbortController();
  const request = expect(serviceFetch('https://shop.example', { signal: caller.signal })).rejects.toThrow('enough');
  const [, tunnel] = await once(proxy, 'connect');
  tunnel.write('HTTP/1.1 200 OK\r\n\r\n');
  // These bytes open the TLS handshake, so the abort falls after the tunnel stands and before the
  // host has answered.
  await once(tunnel, 'data');
  caller.abort(new Error('enough'));
  await request;
  await once(tunnel, 'end');
});
