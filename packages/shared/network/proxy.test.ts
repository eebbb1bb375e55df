import { expect, test } from 'vitest';
import { proxyFor } from './proxy.ts';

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
