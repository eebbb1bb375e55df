import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { DELEGATION_BUDGET_CAPABILITY } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { canonicalDigest, sameRecord } from '../../agent/records/digests.ts';
import type { RoleOnDevice } from '../handoff/options.ts';
import { unavailable } from '../refusals.ts';
import {
  agentOf,
  hasCapability,
  onlyReadsMemory,
  PAIRED_CHILD_POLICY,
  type RoleApproval,
  SAME_HOST_CHILD_POLICY,
} from '../role-approval.ts';
import type { AssignmentHostOptions } from './host-options.ts';

const REGISTRATION_SECONDS = 300;
const RENEW_BEFORE_MS = 120_000;
const MAX_CAPABILITIES = 32;

/** Whether a role may work: by the user's approval here, and by its executor's registration at the service. */
export class RoleStanding {
  /** What its handoffs' records are found and compared by. */
  readonly onDevice: RoleOnDevice;
  readonly #options: AssignmentHostOptions;
  #registered: { id: string; expiresAt: number; isFirst: boolean } | undefined;

  constructor(options: AssignmentHostOptions) {
    const { approval, session } = options;
    this.#options = options;
    this.onDevice = {
      crypto: session.crypto,
      projectId: approval.projectId,
      hostEvidence: { approvalId: approval.id, approvalDigest: canonicalDigest(approval) },
    };
  }

  get registrationId(): string | undefined {
    return this.#registered?.id;
  }

  /** Asked around every step, so that a role that is disabled or changed stops at the next. */
  async allowed(): Promise<void> {
    const { approval, session, supportedCapabilities, authorizeLocal } = this.#options;
    const { accountId, deviceId } = session.crypto.identity;
    unavailable.need(approval.accountId === accountId && approval.nodeId === deviceId && isCoherent(approval));
    unavailable.need(
      approval.persona.capabilities.every((name) => supportedCapabilities.includes(name)) &&
        (await withRequestMemo(authorizeLocal)),
    );
  }

  /** Does nothing while the registration is fresh. */
  async register(): Promise<void> {
    const known = this.#registered;
    if (!known || known.expiresAt - serviceNow() < RENEW_BEFORE_MS) return this.refreshRegistration();
    // A receiving policy holds only while its role is registered, so the first registration cannot tell of any.
    if (known.isFirst && (await this.#options.recipientPoliciesAvailable())) await this.refreshRegistration();
  }

  async refreshRegistration(): Promise<void> {
    const { approval, client } = this.#options;
    const { id, expires_at } = await client.register({
      project_id: approval.projectId,
      persona_id: approval.persona.id,
      persona_revision: approval.persona.revision,
      capabilities: await this.#executorCapabilities(),
      enabled: true,
      ttl_seconds: REGISTRATION_SECONDS,
      node_id: approval.nodeId,
      native_agent: { agent_id: agentOf(approval).id, approval_id: approval.id },
    });
    const expiresAt = Date.parse(expires_at);
    unavailable.need(expiresAt > serviceNow());
    this.#registered = { id, expiresAt, isFirst: !this.#registered };
  }

  async #executorCapabilities(): Promise<string[]> {
    const { approval, recipientPoliciesAvailable } = this.#options;
    const names = [...new Set(approval.persona.capabilities)];
    const canBePrivateChild = onlyReadsMemory(approval) && names.length < MAX_CAPABILITIES;
    if (canBeGrantParent(approval)) names.push('native_grant_parent_v1');
    if (await recipientPoliciesAvailable()) names.push('native_grant_child_v1');
    if (canBePrivateChild) names.push('native_private_child_v1');
    if (canBeGrantParent(approval) && names.length < MAX_CAPABILITIES) names.push(DELEGATION_BUDGET_CAPABILITY);
    return names;
  }
}

function canBeGrantParent(approval: RoleApproval): boolean {
  return (
    approval.reviewedChildPolicy !== undefined && onlyReadsMemory(approval) && !hasCapability(approval, 'vextal_write')
  );
}

/** It delegates only within the reviewed limits, and each command answers one of its persona's checks in its own folder. */
function isCoherent(approval: RoleApproval): boolean {
  const { reviewedChildPolicy, reviewedSameHostChildPolicy: sameHost, commandChecks, cwd, persona } = approval;
  if (sameHost && !sameRecord(sameHost, SAME_HOST_CHILD_POLICY)) return false;
  if (
    (sameHost || hasCapability(approval, 'agent_delegation')) &&
    !sameRecord(reviewedChildPolicy, PAIRED_CHILD_POLICY)
  )
    return false;
  return commandChecks.every((command) => command.cwd === cwd && persona.checks.includes(command.check));
}
