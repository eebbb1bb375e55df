import { expect, test } from 'vitest';
import { describeRecord } from '../../testing/cases.ts';
import { digest, envelope, grantedClaim, id, offsetTime, peer, policy, times, utcTime } from '../testing/records.ts';
import { delegationBudgetSummary, exhaustedBudgetDimension } from './delegation-budget.ts';
import { Grant, GrantDraft, GrantedChildAction, GrantedChildrenListing } from './grants.ts';
import { PolicyPublication, RecipientPolicyState } from './recipient-policies.ts';

const labels = { agent_label: 'A', device_label: 'B', persona_label: 'C' };
const availability = { available: true, unavailable_reason: null };
const offsetPolicy = { ...policy, expires_at: offsetTime };
const review = { id, actionHash: digest, expiresAt: utcTime, policy, policyDigest: digest, agentName: '' };

describeRecord(
  'RecipientPolicyState',
  RecipientPolicyState,
  {
    projectId: id,
    roles: [{ peer, agentName: '', personaName: '', runtimeLabel: '' }],
    policies: [{ policy, policyDigest: digest, enabled: true, published: true, available: false }],
    withdrawnIds: [],
    pendingPublicationIds: [],
    review,
  },
  [
    [{ 'review.policy': offsetPolicy }, 'review.policy.expires_at: *'],
    [{ 'policies.0.policy.task_scope.max_task_bytes': 8001 }, 'policies.0.policy.task_scope.max_task_bytes: *'],
    [{ 'roles.0.peer.node_epoch': 0 }, 'roles.0.peer.node_epoch: *'],
  ],
);

describeRecord(
  'PolicyPublication',
  PolicyPublication,
  { action: 'publish', policy: offsetPolicy, policy_digest: digest, ...labels, runtime_label: 'D', assignment: {} },
  [
    [{ 'policy.more': 1 }, 'policy: *'],
    [{ agent_label: '' }, 'agent_label: *'],
  ],
);

const draft = {
  parent_handoff_id: id,
  target_policy_ids: times(8, id),
  task_purpose: 'Review',
  max_children: 8,
  max_concurrent: 4,
  minutes: 60,
  max_result_bytes: 32_000,
};

describeRecord('GrantDraft', GrantDraft, draft, [
  [{ target_policy_ids: times(9, id) }, 'target_policy_ids: *'],
  [{ max_concurrent: 5, minutes: 61 }, 'max_concurrent: *', 'minutes: *'],
  [{ delegation_budget: {} }, 'delegation_budget: Choose at least one delegation ceiling.'],
  [{ delegation_budget: { tokens: { ceiling: 100_001, per_child: 100_001 } } }],
  [{ delegation_budget: { turns: { ceiling: 100_001, per_child: 1 } } }, 'delegation_budget.turns.ceiling: *'],
  [
    { delegation_budget: { usd_micros: { ceiling: 4, per_child: 5 } } },
    'delegation_budget.usd_micros: A child cannot reserve more than the whole ceiling.',
  ],
]);

const localInput = { version: 1, request_id: id, task_hash: digest };
const ONE_TRANSPORT = 'Choose exactly one protected native input transport.';

describeRecord(
  'GrantedChildAction',
  GrantedChildAction,
  { action: 'input', lease_id: id, id, local_input: localInput },
  [
    [{ local_input: undefined }, ONE_TRANSPORT],
    [{ protected_input: envelope }, ONE_TRANSPORT],
    [{ local_input: undefined, protected_input: envelope }],
    [{ action: 'expire', local_input: undefined }],
    [{ action: 'consume', local_input: undefined, source_result_hash: digest, usage: { turns: 0, tokens: null } }],
  ],
);

const grant = {
  id,
  parent_handoff_id: id,
  review_digest: digest,
  review: {
    draft,
    review_digest: digest,
    parent: {
      handoff_id: id,
      workflow_run_id: id,
      stage_id: id,
      stage_attempt: 1,
      lease_id: id,
      peer,
      configuration_digest: digest,
      ...labels,
      ...availability,
    },
    targets: [{ policy: offsetPolicy, policy_digest: digest, ...labels, runtime_label: 'D', ...availability }],
    expiry_effect: 'stops_admission_and_running_child_authority',
    acceptance: 'parent_stage_unaccepted',
  },
  created_at: offsetTime,
  expires_at: offsetTime,
  revoked_at: null,
  children_reserved: 1,
  children_active: 0,
};
const request = {
  claim: grantedClaim,
  id,
  grant_id: id,
  policy_id: id,
  policy_digest: digest,
  task_hash: digest,
  status: 'reserved',
  parent_handoff_id: id,
  child_workflow_run_id: null,
  child_handoff_id: null,
  child_step_id: null,
  input_ready: false,
  source_result_hash: null,
  protected_result: null,
  local_result: null,
};

describeRecord(
  'GrantedChildrenListing',
  GrantedChildrenListing,
  {
    flow_id: id,
    project_id: id,
    grants: [grant],
    requests: [request],
    admission: 'bounded_parent_native_grant',
    acceptance: 'parent_stage_unaccepted',
  },
  [
    [{ 'grants.0.review.parent.targets': [] }, 'grants.0.review.parent: *'],
    [{ 'grants.0.review.targets': [] }, 'grants.0.review.targets: *'],
    [{ 'requests.0.execution_status': null, 'requests.0.protected_result': envelope }],
    [{ 'requests.0.local_result': undefined }, 'requests.0.local_result: *'],
  ],
);

test('a grant that names no available policies has none', () => {
  expect(Grant.parse(grant).available_policy_ids).toEqual([]);
});

const use = (committed: number, ceiling: number) => ({ ceiling, per_child: 3, committed, unknown_children: 0 });

test.each([
  [undefined, '2 of 8 tasks delegated'],
  [
    { usd_micros: use(250_000, 1_500_000), turns: use(12, 40) },
    '2 of 8 tasks · 12 of 40 turns · $0.25 of $1.50 delegated',
  ],
  [{ tokens: use(1000, 2_000_000) }, '2 of 8 tasks · 1,000 of 2,000,000 tokens delegated'],
])('a budget is summed up (%#)', (delegation, summary) => {
  expect(delegationBudgetSummary({ max_children: 8, children_reserved: 2, delegation })).toBe(summary);
});

test.each([
  [undefined, null],
  [{ turns: use(7, 10) }, null],
  [{ turns: use(8, 10) }, 'turns'],
  [{ usd_micros: use(8, 10), tokens: use(8, 10), turns: use(0, 10) }, 'tokens'],
])('the first dimension without room for a child is found (%#)', (budget, dimension) => {
  expect(exhaustedBudgetDimension(budget)).toBe(dimension);
});
