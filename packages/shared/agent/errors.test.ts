import { expect, test, vi } from 'vitest';
import { statusMessages, taskFailures } from '../failures/tasks.ts';
import type { ServiceResponse } from '../network/service-fetch.ts';
import { contextStageError, resolverFailure } from './context-failures.ts';
import { codedError, nativeErrorMessage } from './errors.ts';
import { nativeHttpFailure } from './http-failures.ts';
import { nativeRequestTimeoutMs, nativeResponseLimitBytes, readNativeJson } from './reply-reader.ts';

const ID = '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10';
const INVENTORY = `/agent/native/context-inventory?project_id=${ID}`;
const TURNS = `/agent/native/sessions/${ID}/turns`;
const timeout = { name: 'TimeoutError' };

const reply = (body: unknown, status = 200, headers = {}) =>
  Response.json(body, { status, headers }) as unknown as ServiceResponse;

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
  expect(await readNativeJson(reply('123456'), 8)).toBe('123456');
  for (const refused of [
    reply('1234567'),
    reply(1, 200, { 'content-length': '16' }),
    reply(1, 200, { 'content-type': 'text/html' }),
  ]) {
    await expect(readNativeJson(refused, 8)).rejects.toThrow('Invalid native metadata response');
  }
});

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
  expect({ code: undefined, ...(await nativeHttpFailure(reply(body, status), path)) }).toMatchObject({ status, code });
});

test.each([
  [{ statusCode: 504 }, 'DEADLINE_EXCEEDED'],
  [{ status: 400, code: 'DATABASE_TIMEOUT' }, 'DATABASE_TIMEOUT'],
  [{ status: 501 }, 'RESOLVE_V2_UNAVAILABLE'],
  [{ status: 502 }, 'SERVER_UNAVAILABLE'],
  [{ code: 'NATIVE_UNHEARD_OF' }, 'RESOLVE_FAILED'],
  [null, 'RESOLVE_FAILED'],
])('a resolution that failed with %j has the reason %s', (failure, reason) => {
  expect(resolverFailure(failure)).toMatchObject({ code: 'NATIVE_RESOLVER_FAILURE', reason });
});

test.each([
  [
    'usage',
    timeout,
    'Task usage reporting timed out. Keep this task for reconciliation; do not repeat it as a new task.',
  ],
  ['list', timeout, 'Task context timed out (document list). Refresh the project and try again.'],
  [
    'resolve',
    { status: 502 },
    'Task context could not be prepared (hosted context resolution; HTTP 502). Refresh the project and try again.',
  ],
  ['resolve', { status: 302 }, statusMessages.other],
  [
    'usage',
    new Error('sk-secret'),
    'Task usage could not be confirmed. Keep this task for reconciliation; do not repeat it as a new task.',
  ],
  ['usage', { status: 401 }, 'Sign in to Vextal again before running a native agent task.'],
  [
    'admission',
    { code: 'NATIVE_INVENTORY_FAILURE', reason: 'inventory_changed', status: 409 },
    'Task context could not be prepared (model admission; HTTP 409; inventory_changed). Refresh the project and try again.',
  ],
  [
    'list',
    { code: 'NATIVE_INVENTORY_FAILURE', reason: 'inventory_changed', status: 409 },
    'Project context changed while loading. Refresh the project and try again.',
  ],
] as const)('a failure at the stage %s, %j, has its sentence', (stage, failure, sentence) => {
  expect(nativeErrorMessage(contextStageError(stage, failure))).toBe(sentence);
});

test.each([
  ['darwin', /^Codex’s .*choose Sign in/],
  ['linux', /^Codex’s .*from a terminal with the codex program,.* use Check again/],
] as const)('a refused sign-in is told with the way to a new one on %s', (platform, sentence) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  expect(nativeErrorMessage({ code: 'NATIVE_CLI_SIGN_IN', provider: 'codex' })).toMatch(sentence);
});

test('what is not known is told without a word of its own', () => {
  const unknown = [
    undefined,
    'sk-secret',
    codedError('constructor', 'sk-secret'),
    { code: 'NATIVE_CONTEXT_HTTP', stage: 'nowhere' },
  ];
  expect(new Set(unknown.map(nativeErrorMessage))).toEqual(new Set([taskFailures.unexplained]));
});
