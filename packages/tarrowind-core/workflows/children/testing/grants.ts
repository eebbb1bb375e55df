/*
 * Builds a complete grant for tests without a service. For each persona it makes a recipient, a
 * policy and that policy's digest, then gathers them under a review whose draft the caller may
 * adjust. Policy ids are predictable, while the recipients' agent, approval and executor ids are
 * new on every call.
 */
import { randomUUID } from 'node:crypto';
import type { Grant, GrantDraft } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import {
  type HandoffPeer,
  PublishedPolicy,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { digest, id, idOf, peer, policy } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { sortedKeyDigest } from '../../digests.ts';

const FAR_AHEAD = '2099-01-01T00:00:00Z';

/** A grant on one device, with a target for each persona. The policies' ids are `idOf(1)`, `idOf(2)` and so on. */
export function grantFor(personas: string[], draft: Partial<GrantDraft> = {}, parent: HandoffPeer = peer): Grant {
  const labels = { agent_label: 'A', device_label: 'D', persona_label: 'P', available: true, unavailable_reason: null };
  const targets = personas.map((persona_id, index) => {
    // Takes over the rest of the parent's peer, so both sit on the same device, as the
    // `protected_local` transport below has it.
    const recipient = {
      ...parent,
      persona_id,
      agent_id: randomUUID(),
      approval_id: randomUUID(),
      executor_id: randomUUID(),
    };
    const own = { id: idOf(index + 1), transport: 'protected_local', parent, recipient, expires_at: FAR_AHEAD };
    // The digest is made from the parsed policy, so it covers exactly the object that the target
    // carries.
    const offered = PublishedPolicy.parse({ ...policy, ...own });
    return { ...labels, runtime_label: 'R', policy: offered, policy_digest: sortedKeyDigest(offered) };
  });
  const policyIds = targets.map((target) => target.policy.id);
  // The caller's draft comes last and wins: `{ max_children: 1 }` replaces the 8 and leaves the
  // other limits. It changes the review's draft alone, not `available_policy_ids`.
  const limits = { max_children: 8, max_concurrent: 4, minutes: 60, max_result_bytes: 32_000, ...draft };
  const stage = { handoff_id: id, workflow_run_id: id, stage_id: id, stage_attempt: 1, lease_id: id };
  return {
    id,
    parent_handoff_id: id,
    review_digest: digest,
    created_at: FAR_AHEAD,
    expires_at: FAR_AHEAD,
    revoked_at: null,
    children_reserved: 0,
    children_active: 0,
    available_policy_ids: policyIds,
    review: {
      draft: { parent_handoff_id: id, target_policy_ids: policyIds, task_purpose: 'Build', ...limits },
      review_digest: digest,
      parent: { ...stage, ...labels, peer: parent, configuration_digest: digest },
      targets,
      expiry_effect: 'stops_admission_and_running_child_authority',
      acceptance: 'parent_stage_unaccepted',
    },
  };
}
