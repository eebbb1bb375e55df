/*
 * Pins down how requests to the agent endpoints are bounded and how their replies are judged: the
 * time and size granted to a path and method, what readNativeJson accepts, and the code
 * nativeHttpFailure draws from a refusal. Many rows differ in one detail, so that a row shows
 * which condition tips the result. Replies are Response objects built in memory.
 */
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import { expect, test } from 'vitest';
import { nativeHttpFailure } from './http-failures.ts';
import { nativeRequestTimeoutMs, nativeResponseLimitBytes, readNativeJson } from './reply-reader.ts';

const ID = '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10';
const INVENTORY = `/agent/native/context-inventory?project_id=${ID}`;
const TURNS = `/agent/native/sessions/${ID}/turns`;

/**
 * Response.json names the type application/json unless the headers given say otherwise, and sets
 * no content-length, so a case can supply either.
 */
const reply = (body: unknown, status = 200, headers = {}) =>
  Response.json(body, { status, headers }) as unknown as ServiceResponse;

// The newline row counts because $ without the m flag matches at the very end alone: that path is
// no session path and gets 15 seconds.
test.each([
  [`${INVENTORY}&recall=search`, 'GET', 45_000, 16],
  [`${INVENTORY}&recall=search`, 'POST', 15_000, 8],
  [INVENTORY, 'GET', 45_000, 8],
  [TURNS, 'POST', 45_000, 8],
  [`${TURNS}\n`, 'POST', 15_000, 8],
])('%j by %s may take %i ms and %i MiB', (path, method, ms, mebibytes) => {
  expect([nativeRequestTimeoutMs(path, method), nativeResponseLimitBytes(path, method) / 2 ** 20]).toEqual([
    ms,
    mebibytes,
  ]);
});

test('a reply is read only if it is JSON by name, and no longer than the limit', async () => {
  // The quotes count too: '123456' is exactly 8 bytes as JSON, '1234567' is 9.
  expect(await readNativeJson(reply('123456'), 8)).toBe('123456');
  // The second body is one byte long; its declared length of 16 refuses it before the body is
  // read.
  for (const refused of [
    reply('1234567'),
    reply(1, 200, { 'content-length': '16' }),
    reply(1, 200, { 'content-type': 'text/html' }),
  ]) {
    await expect(readNativeJson(refused, 8)).rejects.toThrow('Invalid native metadata response');
  }
});

// The name toString is one that plain objects inherit, so a bare lookup in an object literal would
// find something for it.
test.each([
  ['/agent/native/relay?after=1', 503, { code: 'native_capability_disabled' }, 'NATIVE_CAPABILITY_DISABLED'],
  [TURNS, 503, { code: 'native_capability_disabled' }, undefined],
  [TURNS, 409, { code: 'native_receipt_conflict' }, 'NATIVE_INVENTORY_FAILURE'],
  [INVENTORY, 409, { code: 'native_receipt_conflict' }, undefined],
  [INVENTORY, 409, { code: 'inventory_changed' }, 'NATIVE_INVENTORY_FAILURE'],
  [INVENTORY, 403, { code: 'inventory_changed' }, undefined],
  [INVENTORY, 409, { code: 'toString' }, undefined],
  [
    '/agent/native/status',
    503,
    { ready: false, reason: 'schema-unavailable', capabilities: { harness: false } },
    'NATIVE_SCHEMA_UNAVAILABLE',
  ],
])('%s refused with %i %j has the code %s', async (path, status, body, code) => {
  // toMatchObject tells a missing property from an undefined one, so the default stands in when
  // the error carries no code.
  expect({ code: undefined, ...(await nativeHttpFailure(reply(body, status), path)) }).toMatchObject({ status, code });
});
