/*
 * Checks the action records one rule at a time. A valid sample of each record goes to
 * `describeRecord` with a table of changes, each beside the refusal it must bring, or alone where
 * the changed record stays valid. The samples build on one another: the operation sits inside the
 * adapter, and the shared revision and execution fields are spread into the records that carry
 * them. A change to a shared sample therefore reaches several tables.
 */
import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../contracts/testing/cases.ts';
import {
  ActionAdapterDescriptor,
  ActionApproval,
  ActionExecutionReceipt,
  ActionOperationSpec,
  ActionPlan,
  ActionPlanRequest,
} from './actions.ts';
import { digest, manifest, principal, time, uuid } from './testing/samples.ts';

/**
 * Leaves out `timeout_ms`, which the test of the default below relies on. Its effect is a write,
 * so a change of `idempotency` alone is enough to break the rule.
 */
const operation = {
  description: 'Files a ticket',
  input_schema: { type: 'object' },
  output_schema: {},
  effect: 'external_write',
  risk: 'low',
  approval: 'user',
  idempotency: 'supported',
  allowed_context_types: ['project'],
};

// 'none' is refused for both kinds of write and allowed for 'read'. The last change is one
// millisecond above the longest time-out.
describeRecord('ActionOperationSpec', ActionOperationSpec, operation, [
  [{ idempotency: 'none' }, 'idempotency: write operations must support idempotency'],
  [{ idempotency: 'none', effect: 'internal_write' }, 'idempotency: write operations must support idempotency'],
  [{ idempotency: 'none', effect: 'read' }],
  [{ timeout_ms: 300_001 }, 'timeout_ms: *'],
]);

test('an operation that names no time-out has thirty seconds', () => {
  expect(ActionOperationSpec.parse(operation).timeout_ms).toBe(30_000);
});

const adapter = {
  version: 1,
  id: 'jira',
  implementation_version: '1',
  display_name: 'Jira',
  operations: { create: operation },
};

// The added operation is valid in itself, so the refusal can only come from the capital in its
// key.
describeRecord('ActionAdapterDescriptor', ActionAdapterDescriptor, adapter, [
  [{ operations: {} }, 'operations: an action adapter must declare at least one operation'],
  [{ 'operations.Close': operation }, 'operations.Close: must be a lowercase namespaced identifier'],
]);

/**
 * Kept apart from `action` because the approval holds these three fields, but no adapter id,
 * operation or input.
 */
const revision = { action_revision: '1', action_metadata_hash: digest, context_manifest_hash: digest };
const action = { version: 1, ...revision, action_id: 'a1', adapter_id: 'jira', operation: 'create', input: null };

// An `input` of null is a value, while undefined counts as missing. The deep input must pass: a
// check that called itself once per level could run out of stack on it.
describeRecord(
  'ActionPlanRequest',
  ActionPlanRequest,
  { ...action, request_id: 'q1', principal, context_manifest: manifest },
  [[{ input: undefined }, 'input: *'], [{ input: deeplyNested(10_000) }]],
);

const plan = {
  ...action,
  plan_id: digest,
  adapter_version: '1',
  account_id: uuid,
  input_hash: digest,
  effect: 'external_write',
  risk: 'low',
  approval: { state: 'approved', approved_by: 'ann', approved_at: time, policy_revision: 'p1' },
  preview: 'Files a ticket',
  prepared_at: time,
  expires_at: time,
};

// The refusal names `approval` as a whole, whichever of the two fields is missing. A plan that
// still waits for approval needs neither.
describeRecord('ActionPlan', ActionPlan, plan, [
  [{ 'approval.approved_at': undefined }, 'approval: approved actions require approved_by and approved_at'],
  [{ 'approval.approved_by': undefined }, 'approval: approved actions require approved_by and approved_at'],
  [{ approval: { state: 'required', policy_revision: 'p1' } }],
]);

const execution = { version: 1, execution_id: 'x1', plan_id: digest, adapter_version: '1' };
const approval = {
  ...execution,
  ...revision,
  decision: 'approved',
  approved_by: 'ann',
  approved_at: time,
  policy_revision: 'p1',
};

// A rejection needs the name of whoever decided, just as an approval does.
describeRecord('ActionApproval', ActionApproval, approval, [
  [{ decision: 'rejected', approved_by: undefined }, 'approved_by: *'],
]);

const receipt = {
  ...execution,
  adapter_id: 'jira',
  operation: 'create',
  status: 'succeeded',
  started_at: time,
  completed_at: time,
  attempts: 1,
  pre_effect_audit_id: 'audit1',
};

// Of the statuses tried here, only 'failed' and 'indeterminate' ask for an error code.
describeRecord('ActionExecutionReceipt', ActionExecutionReceipt, receipt, [
  [{ status: 'compensated' }],
  [{ status: 'failed', error_code: 'timeout' }],
  [{ status: 'failed' }, 'error_code: failed receipts require error_code'],
  [{ status: 'indeterminate' }, 'error_code: indeterminate receipts require error_code'],
  [{ effects: [{ type: 'ticket' }] }, 'effects.0.reversible: *'],
]);
