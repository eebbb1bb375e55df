import { expect, test, vi } from 'vitest';
import { statusMessages, taskFailures } from '../failures/tasks.ts';
import { contextStageError, resolverFailure } from './context-failures.ts';
import { codedError, nativeErrorMessage } from './errors.ts';

const timeout = { name: 'TimeoutError' };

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
