/*
 * Sends the service the pending withdrawals and policies of one role and marks each in the store
 * once it is sent. An entry whose role is unavailable is skipped and makes the result incomplete,
 * while a failed send throws and ends the run. What was marked before that stays marked, so a
 * later run resumes with the rest.
 */
import { agentOf } from '../../role-approval.ts';
import { checkRecipientPolicy, roleIfAvailable } from './check-policy.ts';
import { hasExpired, PolicyStore } from './policy-store.ts';
import type { RecipientPorts } from './ports.ts';
import { policyAssignmentBinding, runtimeLabel } from './recipient-roles.ts';

interface Publishing {
  /** The ids of the new policies. */
  published: string[];
  /** Nothing is left that a later attempt could send. */
  isComplete: boolean;
}

/** Tells the service what it does not yet know of one role's policies, withdrawals first. Runs inside the store's `exclusive`. */
export async function publishPending(ports: RecipientPorts, approvalId: string): Promise<Publishing> {
  const store = new PolicyStore(ports);
  let isComplete = true;
  for (const withdrawal of await store.withdrawals()) {
    if (withdrawal.published || withdrawal.approvalId !== approvalId) continue;
    await ports.current();
    const role = await ports.role(approvalId);
    isComplete &&= role !== undefined;
    if (!role) continue;
    // Sent first and marked after: a crash in between means sending the withdrawal twice, not
    // losing it.
    await ports.publish(role, { action: 'revoke', id: withdrawal.id });
    await store.markWithdrawalPublished(withdrawal.id);
  }

  const published: string[] = [];
  for (const row of await store.rows(approvalId)) {
    // An expired policy is passed over without spoiling `isComplete`, because no later attempt
    // would send it either.
    if (row.published || hasExpired(row)) continue;
    const role = await roleIfAvailable(ports, row);
    isComplete &&= role !== undefined;
    if (!role) continue;
    const { approval } = role;
    await ports.publish(role, {
      action: 'publish',
      policy: row.policy,
      policy_digest: row.policyDigest,
      agent_label: agentOf(approval).name,
      device_label: 'Tarrowind',
      persona_label: approval.persona.name,
      runtime_label: runtimeLabel(approval),
      assignment: policyAssignmentBinding(role, row.policy.id),
    });
    // The policy may have lost its ground while the request was under way. Then this throws, and
    // the row stays unpublished.
    await checkRecipientPolicy(ports, row);
    await store.markPublished(row);
    published.push(row.policy.id);
  }
  return { published, isComplete };
}
