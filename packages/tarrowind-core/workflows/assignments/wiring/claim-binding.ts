/** Holds a claimed handoff against the role, before its input is opened. */
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import type { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { HandoffPeer } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { NativeChildDescriptor } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { peerIdentityOf } from '../../children/granted/mailbox.ts';
import { sortedKeyDigest } from '../../digests.ts';
import type { HandoffAuthority } from '../../handoff/options.ts';
import { assertNotCancelled, unavailable } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import { stepModelRoutes } from '../../stage/model-routes.ts';
import { stepCliSelection } from '../../stage/run-requests.ts';
import type { ActiveHandoff } from '../active-handoff.ts';

/**
 * Returns whom the input must come from and whom the result goes to, and throws if the claim does
 * not fit the role. On the way it ties a child's handoff to whatever must end it.
 */
export async function bindClaim(active: ActiveHandoff, claim: ClaimedHandoff): Promise<HandoffAuthority> {
  const { approval } = active.host;
  const { persona, inputSender, resultRecipient } = approval;
  const { step, native_child: child, native_grant_child: granted } = claim;
  await active.recheck();
  // The claim must be for the very handoff and run of this entry, and can be one kind of child at
  // most, as the two are followed differently below.
  unavailable.need(claim.id === active.entry.id && claim.run_id === active.entry.run_id && !(child && granted));
  // A step without a binding passes. One with a binding must name both this registration and this
  // approval.
  unavailable.need(
    !step.executor_binding ||
      sameRecord(step.executor_binding, { executor_id: active.standing.registrationId, approval_id: approval.id }),
  );
  if (granted) await followGrant(active, granted);
  if (child?.sameHost) await followParent(active, child);
  // Following a parent awaits other calls, so a cancellation in the meantime is caught here before
  // any model or CLI is looked at.
  assertNotCancelled(active.signal);

  // The results go unused: these are called so that a selection that throws does so now, before
  // the input is opened.
  if (step.cli_binding) stepCliSelection(approval, step);
  else stepModelRoutes(approval, step, await endpointsOf(active));

  if (!granted) return { persona, inputSender, resultRecipient };
  // Under a grant the parent takes the place of both the role's usual sender and its usual
  // recipient.
  const parent = peerIdentityOf(approval.accountId, granted.policy.parent);
  const nativeGrant = {
    projectId: approval.projectId,
    runId: claim.run_id,
    handoffId: claim.id,
    stepId: step.id,
    claim: granted,
  };
  return { persona, inputSender: parent, resultRecipient: parent, nativeGrant };
}

/** The policy in a claim must be the very one that the user approved here, for this role, and still hold. */
export async function checkGrantedChild(active: ActiveHandoff, claim: GrantedChildClaim): Promise<void> {
  const { approval, recipientPolicy } = active.host;
  await active.recheck();
  // Looked up on each call because the runner repeats this check through `revalidateGranted`: a
  // policy that held at the claim may be gone or changed later.
  const policy = await active.retried(() => recipientPolicy(claim.policy.id));
  // The digest is taken from the policy found here, so the claim's own digest has to agree with
  // what the user approved and not just with the claim.
  unavailable.need(
    policy &&
      sameRecord(policy, claim.policy) &&
      sortedKeyDigest(policy) === claim.policy_digest &&
      isThisRole(active, policy.recipient),
  );
  // An expiry equal to the present moment already counts as over, and a date that cannot be parsed
  // is refused too.
  unavailable.need(!approval.allowMemoryWrites && Date.parse(claim.expires_at) > serviceNow());
}

export function isThisRole({ host: { approval, session }, standing }: ActiveHandoff, peer: HandoffPeer): boolean {
  const isRole =
    peer.approval_id === approval.id &&
    peer.agent_id === agentOf(approval).id &&
    peer.executor_id === standing.registrationId;
  // Matching ids are not enough; the identity built from the peer must also be this device's.
  return isRole && sameDeviceIdentity(peerIdentityOf(approval.accountId, peer), session.crypto.identity);
}

export async function endpointsOf(active: ActiveHandoff) {
  const { service, approval } = active.host;
  return (await active.retried(() => service.handlers['agent.endpoints']({ cwd: approval.cwd }))).endpoints;
}

/** A granted child ends with its permission, and with a parent on this device. */
async function followGrant(active: ActiveHandoff, claim: GrantedChildClaim): Promise<void> {
  await checkGrantedChild(active, claim);
  // Time has passed since the expiry was checked, so the difference can fall below zero: 5 ms late
  // gives 0, where a negative delay would make `AbortSignal.timeout` throw. The upper bound keeps
  // a distant expiry within what a timer can hold.
  active.endWith(
    AbortSignal.timeout(Math.min(Math.max(0, Date.parse(claim.expires_at) - serviceNow()), LONGEST_TIMER_MS)),
  );
  active.recipientPolicyId = claim.policy.id;
  if (claim.policy.transport === 'protected_local') active.endWith(await active.host.sameHostGrantedParent(claim));
}

async function followParent(active: ActiveHandoff, child: NativeChildDescriptor): Promise<void> {
  const { approval, sameHostParent } = active.host;
  // Both must differ: a parent with another agent but the same approval is refused as well, so a
  // role cannot be its own parent.
  unavailable.need(
    child.sameHost?.parentAgentId !== agentOf(approval).id && child.sameHost?.parentApprovalId !== approval.id,
  );
  active.endWith(await sameHostParent(child));
}
