/*
 * Holds the schemas for provider descriptions, authorization, retrieval and connector calls to
 * good values and to changes of them. The values follow the path of a request: the same id,
 * principal and manifest go into the authorization request and the retrieval request, and home,
 * which the decision authorizes, is the context that the retrieval asks about and the response
 * covers. Dotted keys in a change reach into nested values, and a row without messages must pass.
 * The rows dwell on rules that span several fields, where one change can raise more than one
 * issue.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import {
  ConnectorOperationRequest,
  ConnectorOperationResponse,
  ContextAuthorizationDecision,
  ContextAuthorizationRequest,
  ContextProviderDescriptor,
  ContextRetrievalRequest,
  ContextRetrievalResponse,
} from './retrieval.ts';
import { elsewhere, evidence, home, manifest, principal, time } from './testing/samples.ts';

const descriptor = {
  version: 1,
  id: 'index',
  implementation_version: '1',
  display_name: 'Index',
  supported_context_types: ['project'],
  supported_kinds: ['note'],
  latency_class: 'indexed',
};

// The timeouts 9 and 60,001 lie just outside the range of 10 to 60,000. In the last row the keys
// ending in .1 add a second, equal entry to lists that hold one, and the three issues stand in the
// order in which the schema goes through its fields, not in the order of the changes.
describeRecord('ContextProviderDescriptor', ContextProviderDescriptor, descriptor, [
  [{ default_timeout_ms: 9 }, 'default_timeout_ms: *'],
  [{ default_timeout_ms: 60_001 }, 'default_timeout_ms: *'],
  [
    { required_scopes: ['a', 'a'], 'supported_kinds.1': 'note', 'supported_context_types.1': 'project' },
    'supported_context_types: supported_context_types must not contain duplicates',
    'supported_kinds: supported_kinds must not contain duplicates',
    'required_scopes: required_scopes must not contain duplicates',
  ],
]);

// The descriptor names neither limit, so both values come from the schema's defaults.
test('a provider that names no limits has five seconds for a hundred candidates', () => {
  expect(ContextProviderDescriptor.parse(descriptor)).toMatchObject({ default_timeout_ms: 5000, max_candidates: 100 });
});

const request = { version: 1, request_id: 'q1', principal, manifest };

describeRecord('ContextAuthorizationRequest', ContextAuthorizationRequest, { ...request, requested_contexts: [home] }, [
  [{ requested_contexts: [] }, 'requested_contexts: *'],
]);

const denied_contexts = [{ context_ref: elsewhere, reason_code: 'forbidden' }];
/**
 * The good decision leaves out denied_contexts, so it also relies on that list defaulting to empty
 * before the rules read it.
 */
const decision = { version: 1, decision: 'allow', authorized_contexts: [home], policy_revision: 'acl1' };
const needsBoth = 'decision: partial decisions require both authorized and denied contexts';

// Both rows with two messages change only part of what a decision needs. Turning allow into deny
// leaves home authorized and nothing denied, which breaks both rules for deny at once.
describeRecord('ContextAuthorizationDecision', ContextAuthorizationDecision, decision, [
  [{ decision: 'partial', denied_contexts }],
  [{ decision: 'deny', authorized_contexts: [], denied_contexts }],
  [
    { decision: 'deny' },
    'authorized_contexts: deny decisions cannot authorize contexts',
    'denied_contexts: deny decisions must identify every denied context',
  ],
  [
    { authorized_contexts: [], denied_contexts },
    'authorized_contexts: allow decisions require at least one authorized context',
    'denied_contexts: allow decisions cannot deny contexts',
  ],
  [{ decision: 'partial' }, needsBoth],
  [{ decision: 'partial', authorized_contexts: [], denied_contexts }, needsBoth],
]);

const retrieval = {
  ...request,
  authorized_contexts: [home],
  query: 'deploy',
  requested_kinds: [],
  max_candidates: 10,
  deadline_at: time,
};

// An embedding may be left out but not be empty, and NaN is refused at its own index although its
// JavaScript type is number.
describeRecord('ContextRetrievalRequest', ContextRetrievalRequest, retrieval, [
  [{ query_embedding: [] }, 'query_embedding: *'],
  [{ query_embedding: [0.5, Number.NaN] }, 'query_embedding.1: *'],
]);

const response = { version: 1, candidates: [evidence], coverage: { status: 'complete', covered_contexts: [home] } };

// The last row still lists home as covered from the good value, which is what an unavailable
// source must not do.
describeRecord('ContextRetrievalResponse', ContextRetrievalResponse, response, [
  [{ 'coverage.status': 'partial', 'coverage.reason_code': 'timeout' }],
  [{ 'coverage.status': 'partial' }, 'coverage.reason_code: partial and unavailable coverage require a reason_code'],
  [
    { 'coverage.status': 'unavailable', 'coverage.reason_code': 'timeout' },
    'coverage.covered_contexts: unavailable coverage cannot claim covered contexts',
  ],
]);

const operation = { version: 1, binding_id: 'b1', operation_id: 'jira.search' };

describeRecord('ConnectorOperationRequest', ConnectorOperationRequest, operation, [[{ input: 'all' }, 'input: *']]);

/**
 * The empty body matters: body has to be present, but a 204 answer has nothing to put in it.
 */
const answer = { version: 1, status: 204, body: '', receipt_id: 'r1' };

describeRecord('ConnectorOperationResponse', ConnectorOperationResponse, answer, [[{ status: 600 }, 'status: *']]);
