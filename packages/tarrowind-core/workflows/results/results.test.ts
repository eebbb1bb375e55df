/*
 * Holds the accounting, the verdicts and the shortening of results to their limits, mostly with
 * cases just inside or just outside a border. Receipts go through executionAccounting into
 * executionStatus, outputs go through checkStepResult, and payloads go through fitResult with a
 * given room. The refusal cases start from something acceptable and change it, so that a failure
 * points to the change.
 */
import { randomUUID } from 'node:crypto';
import { envelope } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import type { UsageObservation } from '../../agent/service/workflow/evidence.ts';
import { executionAccounting, executionStatus } from './accounting.ts';
import { checkStepResult, PROTECTED_RESULT_TEXT } from './check-step-result.ts';
import type { StepResultPayload } from './execution.ts';
import { fitResult, MAX_SEALED_RESULT_BYTES, SHORTENED_NOTICE } from './fit-result.ts';
import { budget, executionOf } from './testing/executions.ts';

/**
 * One call is 50 tokens and costs 0.5, so two make 100 tokens and a cost of 1, which is just what
 * the budget allows.
 */
const call = (changes: Partial<UsageObservation> = {}): UsageObservation => ({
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

// Each row has a name, the receipts, the expected total cost and the status of a native run. In
// the third, the tokens are 50 + 11 + 11 = 72 and the cost is 0.5, so the number of turns alone
// breaks the budget.
test.for<[string, UsageObservation[], number | null, string]>([
  ['uses its whole budget', [call(), call()], 1, 'completed'],
  ['uses one token more', [call(), call({ outputTokens: 11 })], 1, 'interrupted'],
  ['takes a turn too many', [call(), ...[1, 2].map(() => call({ inputTokens: 1, costUsd: 0 }))], 0.5, 'interrupted'],
  ['has a call without a price', [call(), call({ costUsd: null })], null, 'interrupted'],
  ['has an unconfirmed call', [call({ reporting: 'unconfirmed' })], null, 'interrupted'],
  ['has no receipt at all', [], null, 'interrupted'],
])('a model’s run that %s', ([, calls, costUsd, status]) => {
  // The run itself is completed, so the usage alone can make the status differ.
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
/**
 * An output that passes with two required checks. The nonce has the one length that the schema
 * takes, and the ciphertext the shortest.
 */
const passed = {
  text: PROTECTED_RESULT_TEXT,
  checks: [],
  execution_status: 'completed',
  passed: true,
  required_checks_count: 2,
  check_results: [verdict(0), verdict(1)],
  protected_result: { ...envelope, nonce: 'n'.repeat(32), ciphertext: 'c'.repeat(22) },
};

// Each row replaces one field of the accepted output. The doubled check still has two verdicts, as
// required, so only the test for distinct places catches it.
test.for<[string, object]>([
  ['a check missing', { check_results: [verdict(0)] }],
  ['one check twice', { check_results: [verdict(0), verdict(0)] }],
  ['a check that is not required', { check_results: [verdict(0), verdict(2)] }],
  ['a check without evidence', { check_results: [verdict(0), verdict(1, { evidence_ids: [] })] }],
  ['a check that was not run', { check_results: [verdict(0), verdict(1, { status: 'not_run' })] }],
  ['an interrupted execution', { execution_status: 'interrupted' }],
  ['its answer in the clear', { text: 'The secret is out.' }],
])('a result cannot pass with %s', ([, changes]) => {
  // Shows first that the unchanged output is accepted; otherwise the refusal below could come from
  // a mistake in the sample. Both the schema's refusal and that of a false pass say 'requires'.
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
  // What already fits comes back as the same object, not as a copy.
  expect(fitResult(payload, 10_000)).toBe(payload);
  // Cutting the check's 4,000 characters of output to 500 is the first step, and it makes enough
  // room for the whole answer.
  expect(fitResult(payload, 4000).execution.value.text).toBe('a'.repeat(1000) + SHORTENED_NOTICE);
  // Both rounds can use the one payload, because fitResult shortens a clone. That also makes the
  // original a fair measure for what must be left.
  for (const room of [4000, 2500]) {
    const fitted = fitResult(payload, room);
    // Counts the bytes without the helper that fitResult itself measures with.
    expect(Buffer.byteLength(JSON.stringify(fitted))).toBeLessThanOrEqual(room);
    expect(fitted).toMatchObject({ checks: payload.checks, evidence: [{ id: checkId, value: { exitCode: 0 } }] });
  }
});

// The numbers are the bytes of the returned file, the count of checks and the room. In the first
// row the files take 28,016 bytes as JSON, so the answer's share is half of the remaining 7,384,
// or 3,692.
test.for<[string, number, number, number]>([
  ['the largest files that may be returned', 28_000, 3, MAX_SEALED_RESULT_BYTES],
  ['as many long checks as a persona may have', 0, 32, MAX_SEALED_RESULT_BYTES],
  ['the small room that a grant leaves', 0, 1, 4000],
])('the result of a long run fits, with a start of its answer, beside %s', ([, fileBytes, checkCount, room]) => {
  const execution = executionOf('a'.repeat(50_000));
  execution.invocationIds = Array.from({ length: 100 }, () => randomUUID());
  // The bulk is in the arguments, 9,000 characters over ten commands. Shortening stdout and stderr
  // gains nothing here; the commands have to be dropped.
  const command = { operationId: 'op', args: ['x'.repeat(900)], exitCode: 0, durationMs: 1, truncated: false };
  execution.value.codingCommands = Array.from({ length: 10 }, () => ({ ...command, stdout: '', stderr: '' }));
  execution.value.results = [];
  execution.accounting = executionAccounting(
    Array.from({ length: 30 }, () => call()),
    budget,
    'native',
  );
  execution.value.workflowFiles = [{ content: 'f'.repeat(fileBytes) }];
  const ids = Array.from({ length: checkCount }, () => randomUUID());
  // With 32 checks the names take 32,000 characters and the paths 19,200, more than the whole
  // room. The last saving must therefore cut the names to 60 characters and the values to their
  // exit codes.
  const given: StepResultPayload = {
    kind: 'native_workflow_result',
    projectId: randomUUID(),
    handoffId: randomUUID(),
    stepId: 'step',
    execution,
    checks: ids.map((id) => ({ check: 'c'.repeat(1000), status: 'passed', evidence_ids: [id] })),
    evidence: ids.map((id) => ({ id, kind: 'check', value: { exitCode: 0, cwd: 'p'.repeat(600) } })),
  };
  const fitted = fitResult(given, room);
  expect(Buffer.byteLength(JSON.stringify(fitted))).toBeLessThanOrEqual(room);
  // All thirty receipts must remain, if only by their kind, because a granted child's turns are
  // counted from them.
  expect(fitted.execution.accounting.originals).toMatchObject(Array(30).fill({ kind: 'native' }));
  // The checks' names are left out of the comparison since they may be cut. The files must be
  // whole, and at least 1,000 characters of the answer must survive.
  expect(fitted).toMatchObject({
    execution: { value: { text: expect.stringMatching(/^a{1000}/), workflowFiles: execution.value.workflowFiles } },
    checks: ids.map((id) => ({ status: 'passed', evidence_ids: [id] })),
    evidence: ids.map((id) => ({ id, value: { exitCode: 0 } })),
  });
});
