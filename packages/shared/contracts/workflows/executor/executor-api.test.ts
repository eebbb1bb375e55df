import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../testing/cases.ts';
import { digest, grantedClaim, id, letters, step, times } from '../testing/records.ts';
import { ClaimedHandoff, ExecutorRegistration, ExecutorRenewal, ResultDelivery } from './executor-api.ts';
import { ExecutorResultReceipt, HostEvidence, ObservedChecks } from './step-results.ts';

const role = { project_id: id, persona_id: 'developer', persona_revision: 1, ttl_seconds: 60 };

describeRecord('ExecutorRegistration', ExecutorRegistration, { ...role, capabilities: times(33, 'a.b') }, [
  [{ ttl_seconds: 59 }, 'ttl_seconds: *'],
  [{ persona_id: '' }, 'persona_id: *'],
]);

describeRecord(
  'ExecutorRenewal',
  ExecutorRenewal,
  { ...role, operation: 'renew', executor_id: id, capabilities: times(32, 'a') },
  [
    [{ capabilities: times(33, 'a') }, 'capabilities: *'],
    [{ capabilities: ['a.b'] }, 'capabilities.0: *'],
  ],
);

describeRecord(
  'ClaimedHandoff',
  ClaimedHandoff,
  {
    id,
    run_id: id,
    project_id: id,
    feature_id: null,
    lease_id: id,
    lease_until: '',
    persona_id: '',
    persona_revision: 0,
    step,
    input: {},
  },
  [
    [{ more: 1, native_grant_child: grantedClaim }],
    [{ 'step.more': 1 }, 'step: *'],
    [{ 'input.deep': deeplyNested(10_000) }],
  ],
);

const output = { text: '', passed: true, checks: [] };

describeRecord('ResultDelivery', ResultDelivery, { lease_id: id, receipt: { output } }, [
  [{ 'receipt.usage': { input_tokens: 1, output_tokens: 1 } }, 'receipt: *'],
  [{ 'receipt.output.text': letters(32_001) }, 'receipt.output.text: *'],
  [{ 'receipt.output.passed': undefined }, 'receipt.output.passed: *'],
]);

test("a receipt's output keeps what else it holds, through both of its checks", () => {
  const observed = {
    ...output,
    execution_status: 'unable',
    check_results: [{ check: 'Builds', status: 'not_run', evidence_ids: [] }],
  };
  expect(ExecutorResultReceipt.parse({ output: observed })).toEqual({ output: observed, citations: [] });
  expect(ObservedChecks.parse(observed)).toEqual(observed);
});

describeRecord(
  'HostEvidence',
  HostEvidence,
  {
    version: 1,
    source: 'protected_tarrowind',
    account_id: id,
    project_id: id,
    node_id: id,
    node_epoch: 1,
    workflow_run_id: id,
    handoff_id: id,
    lease_id: id,
    approval_id: id,
    approval_digest: digest,
    assignment_digest: digest,
    result_envelope_digest: digest,
    check_results_digest: digest,
    recorded_at: 0,
    can_execute: false,
    financial_settlement: false,
  },
  [
    [{ can_execute: true, financial_settlement: true }, 'can_execute: *', 'financial_settlement: *'],
    [{ approval_digest: digest.toUpperCase() }, 'approval_digest: *'],
  ],
);
