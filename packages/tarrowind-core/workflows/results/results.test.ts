import { randomUUID } from 'node:crypto';
import { envelope } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import type { UsageEvidence } from '../../agent/service/workflow/evidence.ts';
import { executionAccounting, executionStatus } from './accounting.ts';
import { checkStepResult, PROTECTED_RESULT_TEXT } from './check-step-result.ts';
import type { StepResultPayload } from './execution.ts';
import { fitResult, SHORTENED_NOTICE } from './fit-result.ts';
import { budget, executionOf } from './testing/executions.ts';

const call = (changes: Partial<UsageEvidence> = {}): UsageEvidence => ({
  invocationId: randomUUID(),
  runId: 'run',
  kind: 'native',
  scope: 'task',
  reporting: 'confirmed',
  inputTokens: 40,
  outputTokens: 10,
  costUsd: 0.5,
  ...changes,
});

test.for<[string, UsageEvidence[], number | null, string]>([
  ['uses its whole budget', [call(), call()], 1, 'completed'],
  ['uses one token more', [call(), call({ outputTokens: 11 })], 1, 'interrupted'],
  ['takes a turn too many', [call(), ...[1, 2].map(() => call({ inputTokens: 1, costUsd: 0 }))], 0.5, 'interrupted'],
  ['has a call without a price', [call(), call({ costUsd: null })], null, 'interrupted'],
  ['has an unconfirmed call', [call({ reporting: 'unconfirmed' })], null, 'interrupted'],
  ['has no receipt at all', [], null, 'interrupted'],
])('a model’s run that %s', ([, calls, costUsd, status]) => {
  const { value } = executionOf('Done');
  const accounting = executionAccounting(calls, budget, 'native');
  expect([accounting.costUsd, executionStatus(value, accounting)]).toEqual([costUsd, status]);
  // A coding agent's own plan pays, and no budget binds it.
  expect(executionStatus(value, executionAccounting(calls, budget, 'guided-cli'))).toBe('completed');
});

const verdict = (check_index: number, changes = {}) => ({
  check_index,
  status: 'passed',
  evidence_ids: [randomUUID()],
  ...changes,
});
const passed = {
  text: PROTECTED_RESULT_TEXT,
  checks: [],
  execution_status: 'completed',
  passed: true,
  required_checks_count: 2,
  check_results: [verdict(0), verdict(1)],
  protected_result: { ...envelope, nonce: 'n'.repeat(32), ciphertext: 'c'.repeat(22) },
};

test.for<[string, object]>([
  ['a check missing', { check_results: [verdict(0)] }],
  ['one check twice', { check_results: [verdict(0), verdict(0)] }],
  ['a check that is not required', { check_results: [verdict(0), verdict(2)] }],
  ['a check without evidence', { check_results: [verdict(0), verdict(1, { evidence_ids: [] })] }],
  ['a check that was not run', { check_results: [verdict(0), verdict(1, { status: 'not_run' })] }],
  ['an interrupted execution', { execution_status: 'interrupted' }],
  ['its answer in the clear', { text: 'The secret is out.' }],
])('a result cannot pass with %s', ([, changes]) => {
  checkStepResult(passed, ['tests', 'lint']);
  expect(() => checkStepResult({ ...passed, ...changes }, ['tests', 'lint'])).toThrow(/requires/);
});

test('a result that is too large gives up the output of its checks before its answer, and their verdicts never', () => {
  const checkId = randomUUID();
  const payload: StepResultPayload = {
    kind: 'native_workflow_result',
    projectId: 'project',
    handoffId: 'handoff',
    stepId: 'step',
    execution: executionOf('a'.repeat(1000)),
    checks: [{ check: 'tests', status: 'passed', evidence_ids: [checkId] }],
    evidence: [{ id: checkId, kind: 'check', value: { exitCode: 0, stdout: 'o'.repeat(4000) } }],
  };
  expect(fitResult(payload, 10_000)).toBe(payload);
  expect(fitResult(payload, 4000).execution.value.text).toBe('a'.repeat(1000) + SHORTENED_NOTICE);
  for (const room of [4000, 2500]) {
    const fitted = fitResult(payload, room);
    expect(Buffer.byteLength(JSON.stringify(fitted))).toBeLessThanOrEqual(room);
    expect(fitted).toMatchObject({ checks: payload.checks, evidence: [{ id: checkId, value: { exitCode: 0 } }] });
  }
});
