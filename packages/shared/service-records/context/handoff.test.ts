/*
 * Checks that a handoff agrees with the bundle frozen inside it, that its live references are
 * distinct, and that omitted permissions are denied. Each case changes one valid handoff and lists
 * the issues expected, or none if it should pass.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ContextHandoff } from './handoff.ts';
import { bundle, digest, home, otherDigest, principal, time } from './testing/samples.ts';

const live = { context_ref: home, permissions: ['read'], refresh_policy: 'never' };
const handoff = {
  version: 1,
  handoff_id: 'h1',
  created_at: time,
  from: principal.actor,
  to: { agent_kind: 'codex' },
  task: 'Review the plan',
  frozen_bundle: bundle,
  resolver_audit_id: 'audit1',
  manifest_hash: digest,
  live_refs: [live],
  permissions: { scopes: [] },
};

// A second live reference to the same context passes at revision `r2` but not at `r1`, because the
// key includes the revision. Permissions are limited by length, not uniqueness: `read` five times
// passes and six times fails.
describeRecord('ContextHandoff', ContextHandoff, handoff, [
  [{ manifest_hash: otherDigest }, 'manifest_hash: handoff manifest_hash must match the frozen bundle'],
  [{ 'frozen_bundle.resolver_audit_id': 'audit1' }],
  [
    { 'frozen_bundle.resolver_audit_id': 'audit2' },
    'resolver_audit_id: handoff audit must match the frozen bundle audit',
  ],
  [
    { 'frozen_bundle.evidence.0.context_ref.id': 'other' },
    'frozen_bundle.evidence.0.context_ref: bundle evidence is outside the exact manifest contexts',
  ],
  [{ 'live_refs.1': live, 'live_refs.1.context_ref.revision': 'r2' }],
  [{ 'live_refs.1': live }, 'live_refs.1.context_ref: duplicate live reference vextal\0project\0home\0r1'],
  [{ 'live_refs.0.permissions': Array(5).fill('read') }],
  [{ 'live_refs.0.permissions': Array(6).fill('read') }, 'live_refs.0.permissions: *'],
  [{ 'live_refs.0.permissions': [] }, 'live_refs.0.permissions: *'],
]);

test('a handoff permits nothing that it does not name', () => {
  // `toEqual` on the whole object makes this fail if a permission is added with a default other
  // than undefined, so a new grant cannot slip in unnoticed.
  expect(ContextHandoff.parse(handoff).permissions).toEqual({
    scopes: [],
    provider_ids: [],
    action_ids: [],
    may_refresh_bundle: false,
    may_delegate: false,
  });
});
