import { describeRecord } from '../../testing/cases.ts';
import { digest, envelope, id, letters } from '../testing/records.ts';
import {
  NativeChildAction,
  NativeChildDescriptor,
  NativeChildListing,
  PrivateChildListing,
} from './reviewed-children.ts';
import { WorkerDelegationAction, WorkerDelegationListing } from './worker-delegation.ts';

const sameHost = { parentAgentId: id, parentApprovalId: id };
const EXACT = 'Exact private child descriptor required';

describeRecord(
  'NativeChildDescriptor',
  NativeChildDescriptor,
  { requestId: id, parentHandoffId: id, agentId: id, approvalId: id },
  [
    [{ sameHost }],
    [{ privateResult: 'human_only', taskHash: digest }],
    [{ privateResult: 'human_only' }, EXACT],
    [{ privateResult: 'human_only', taskHash: digest, sameHost }, EXACT],
    [{ taskHash: digest }, EXACT],
  ],
);

const executor = { executor_id: id, persona_id: 'a', persona_revision: 1 };
const node = { node_id: id, node_epoch: 1, ...executor };
const target = { kind: 'paired_native', ...node };
const origin = { id, parent_handoff_id: id, parent_stage_id: id, parent_stage_attempt: 1, status: 'pending_review' };

describeRecord(
  'NativeChildAction',
  NativeChildAction,
  { action: 'request', lease_id: id, id, target, protected_request: envelope },
  [
    [{ 'target.agent_id': id }, 'target: *'],
    [
      {
        target: {
          ...node,
          kind: 'same_host_native',
          agent_id: id,
          approval_id: id,
          parent_agent_id: id,
          parent_approval_id: id,
        },
      },
    ],
    [{ 'protected_request.ciphertext': letters(48_001) }, 'protected_request.ciphertext: *'],
  ],
);

const childRequest = {
  ...origin,
  parent_workflow_run_id: id,
  parent_node_id: id,
  parent_node_epoch: 1,
  reviewer_device_id: id,
  reviewer_device_epoch: 1,
  target,
  protected_request: envelope,
  review: { agent_id: id, approval_id: id, request_id: id, assignment: {} },
  child_assignment_id: null,
  child_workflow_run_id: null,
  child_handoff_id: null,
  child_step_id: null,
  input_ready: false,
  child_status: null,
  child_result_hash: null,
  child_protected_result: null,
  protected_result: null,
  source_result_hash: null,
};

describeRecord(
  'NativeChildListing',
  NativeChildListing,
  { flow_id: id, project_id: id, targets: [target], requests: [childRequest], admission: 'per_child_human_review' },
  [[{ more: 1, 'requests.0.more': 1 }], [{ 'requests.0.review.more': 1 }, 'requests.0.review: *']],
);

const privateTarget = { version: 1, kind: 'worker_native_private', ...node, result_mode: 'human_only' };

describeRecord(
  'PrivateChildListing',
  PrivateChildListing,
  {
    flow_id: id,
    project_id: id,
    targets: [privateTarget],
    requests: [{ ...origin, target: privateTarget }],
    admission: 'per_child_human_review',
    result_mode: 'human_only',
    acceptance: 'parent_stage_unaccepted',
  },
  [[{ 'requests.0.result': 'For a person only' }, 'requests.0: *']],
);

const worker = { kind: 'registered_worker', ...executor };
const report = {
  handoff_id: id,
  executor_id: id,
  workflow_run_id: id,
  text: '',
  checks: [],
  passed: true,
  execution_status: 'completed',
  provenance: 'executor_reported',
};
const delegation = {
  ...origin,
  target: worker,
  task: 'Go',
  child_workflow_run_id: null,
  child_transport_status: null,
  child_status: null,
  child_report: report,
  created_at: '',
  accounting: 'original_assignment',
  usage_coverage: 'unknown',
};

describeRecord(
  'WorkerDelegationAction',
  WorkerDelegationAction,
  { action: 'request', lease_id: id, request_id: id, target: worker, task: letters(8000) },
  [[{ task: ' ' }, 'task: *']],
);

describeRecord(
  'WorkerDelegationListing',
  WorkerDelegationListing,
  {
    flow_id: id,
    project_id: id,
    targets: [worker],
    requests: [delegation],
    admission: 'bounded_grant',
    parent_grant: {
      id,
      status: 'active',
      expires_at: '',
      targets: [worker],
      max_children: 8,
      max_concurrent: 4,
      admitted_children: 0,
      active_children: 0,
      remaining_children: 8,
      available_slots: 4,
      cost_policy: 'external_unknown',
    },
  },
  [
    [{ more: 1, 'requests.0.more': 1, parent_grant: null }],
    [{ 'requests.0.child_report.more': 1 }, 'requests.0.child_report: *'],
    [{ 'parent_grant.available_slots': 5 }, 'parent_grant.available_slots: *'],
  ],
);
