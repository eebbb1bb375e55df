/*
 * Checks how a failed role check is sorted into a reason, and when a role is tried again or held
 * for the user. One grant and one outage failure serve the cases, while each RoleAttention is
 * built afresh because it keeps its retries and holds in memory.
 */
import { codedError, nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { NativeWorkflowError, WorkflowSetupError } from '../../refusals.ts';
import type { RoleGrant } from '../grants/grant.ts';
import { RoleAttention, roleFailureReason } from './attention.ts';

const grant = { approval: { id: 'role', cwd: '/shop' } } as RoleGrant;
const unreachable = codedError('WORKFLOW_EXECUTOR_UNREACHABLE', '');

// The order of the tests in roleFailureReason matters here: 423 must be caught before the general
// status rule, which would make it request_refused like 422.
test.each([
  [new WorkflowSetupError(), 'setup_changed'],
  [nativeStatusError(401), 'access_refused'],
  [codedError('NATIVE_SIGN_IN_REQUIRED', ''), 'access_refused'],
  [nativeStatusError(422), 'request_refused'],
  [nativeStatusError(423), 'private_mode'],
  [nativeStatusError(429), 'server_unavailable'],
  [nativeStatusError(503), 'server_unavailable'],
  [new DOMException('', 'TimeoutError'), 'server_unreachable'],
  [codedError('NATIVE_CLI_UNAVAILABLE', '', { reason: 'cli_check_unavailable' }), 'setup_changed'],
  [new NativeWorkflowError(), 'check_failed'],
])('%s is %s', (failure, reason) => {
  expect(roleFailureReason(failure)).toBe(reason);
});

test('an outage is tried again for two minutes, at growing distances', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const attention = new RoleAttention(recordingLogger());
  const waits: number[] = [];
  // Each call both records the failure and answers whether the role is now held, so the last
  // failure, which ends the loop, adds no wait.
  while (!attention.checkFailed(grant, unreachable, false)) {
    const failedAt = Date.now();
    while (attention.waitsForRetry(grant)) vi.advanceTimersByTime(1000);
    waits.push((Date.now() - failedAt) / 1000);
  }
  // The waits add up to 120 seconds: 1 + 2 + 4 + 8 is 15, and seven times 15 is 105.
  expect(waits).toEqual([1, 2, 4, 8, 15, 15, 15, 15, 15, 15, 15]);
  expect(attention.held(grant)?.reason).toBe('server_unreachable');
});

// Setting the clock moves Date but not performance.now, so the first failure still counts. An
// hour's sleep moves both, and the second failure then opens a new outage.
test.each([
  ['the clock was set', () => vi.setSystemTime(Date.now() + 3_600_000)],
  ['the computer slept', () => vi.advanceTimersByTime(3_600_000)],
])('a single failure before %s and one after it hold no role', (_, pass) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const attention = new RoleAttention(recordingLogger());
  attention.checkFailed(grant, unreachable, false);
  pass();
  expect(attention.checkFailed(grant, unreachable, false)).toBe(false);
});

// The same outage would be retried if the task had not started. The later 403 alone would give
// access_refused, but hold leaves an existing reason untouched.
test('any failure of a task that has started needs the user, and the first reason stays', () => {
  const attention = new RoleAttention(recordingLogger());
  attention.checkFailed(grant, unreachable, true);
  attention.checkFailed(grant, nativeStatusError(403), false);
  expect(attention.held(grant)?.reason).toBe('task_needs_review');
});
