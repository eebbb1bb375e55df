import type { RoleReview } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { WorkflowModelRoute } from '../../../agent/records/workflow-model-route.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import type { CredentialName } from '../../executor/account-api.ts';
import type { RoleApproval } from '../../role-approval.ts';

/** One role of a folder, as it is stored. */
export interface RoleGrant {
  version: 1;
  subject: string;
  loginAccountId: string;
  /** False until its credential is in the vault, and again while it is being removed. */
  enabled: boolean;
  review: RoleReview;
  approval: RoleApproval;
  model?: WorkflowModelRoute;
  /** Names its credential at the service. */
  requestId: string;
  credentialId?: string;
  credentialExpiresAt?: string;
}

/** Of the members in the order in which they were built: never parse a grant when reading it back. */
export function actionHashOf(
  approval: RoleApproval,
  model: WorkflowModelRoute | undefined,
  approvalLifetime: RoleReview['approvalLifetime'],
): string {
  return sha256Hex(JSON.stringify(model || approvalLifetime ? { approval, model, approvalLifetime } : approval));
}

/** Names a role among those of all folders. */
export function hostKey(cwd: string, approvalId: string): string {
  return `${cwd}\0${approvalId}`;
}

export function hostKeyOf({ approval }: RoleGrant): string {
  return hostKey(approval.cwd, approval.id);
}

/** Where its credential lies in the vault. */
export function credentialKey({ approval, subject, requestId }: RoleGrant): string {
  return `native-workflow:credential:${sha256Hex(JSON.stringify([approval.accountId, subject, requestId]))}`;
}

export function credentialName({ approval, requestId }: RoleGrant): CredentialName {
  return { nodeId: approval.nodeId, requestId };
}

export function isAhead(time: string | undefined): boolean {
  return time !== undefined && Date.parse(time) > serviceNow();
}

export function isInForce({ enabled, credentialExpiresAt }: RoleGrant): boolean {
  return enabled && isAhead(credentialExpiresAt);
}

/** Equal but for the credential's expiry, which a refresh moves at any time. */
export function sameGrant(a: RoleGrant | undefined, b: RoleGrant): a is RoleGrant {
  return a !== undefined && sameRecord({ ...a, credentialExpiresAt: b.credentialExpiresAt }, b);
}

export function worksFor({ approval }: RoleGrant, peer: DeviceIdentity): boolean {
  return sameDeviceIdentity(approval.inputSender, peer) && sameDeviceIdentity(approval.resultRecipient, peer);
}
