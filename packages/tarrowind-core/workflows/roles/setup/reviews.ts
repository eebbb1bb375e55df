import type { RoleApprovalState, RoleReview } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { WorkflowRoleOptions } from '../../../devices/device-service/workflow-roles.ts';
import type { RoleChoice } from '../../../devices/requests/table.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import { credentialKey, credentialName, isAhead, type RoleGrant, worksFor } from '../grants/grant.ts';
import { admitRole, readGrant, saveGrant, withGrantsLocked } from '../grants/grant-store.ts';
import type { GrantValidity } from '../grants/validity.ts';
import type { RoleSession, RoleSessions } from '../sessions.ts';
import { draftGrant } from './draft.ts';

const MAX_PENDING = 16;

/** For an approved role these ask for a Retry, or for its end. A review has neither: it is only made again. */
const CHANGES = new Set<string | undefined>([
  'NATIVE_WORKFLOW_SETUP_CHANGED',
  'NATIVE_WORKFLOW_CHECK_CHANGED',
  'NATIVE_WORKFLOW_RUNTIME_CHANGED',
] satisfies DeviceCode[]);

interface PendingReview {
  grant: RoleGrant;
  intentId: string;
  /** The peer that prepared it, and that alone may approve it. None for this computer's own window. */
  controller: DeviceIdentity | undefined;
}

type Options = Pick<WorkflowRoleOptions, 'agent' | 'rememberRoot' | 'checkRuntime'>;

/** The way into a role: a review is prepared, and within five minutes approved, once and exactly as it was shown. */
export class RoleReviews {
  readonly #options: Options;
  readonly #sessions: RoleSessions;
  readonly #validity: GrantValidity;
  readonly #pending = new Map<string, PendingReview>();
  readonly #approving = new Map<string, PendingReview>();

  constructor(options: Options, sessions: RoleSessions, validity: GrantValidity) {
    this.#options = options;
    this.#sessions = sessions;
    this.#validity = validity;
  }

  async prepare(session: RoleSession, choice: RoleChoice, controller?: DeviceIdentity): Promise<RoleReview> {
    const grant = await draftGrant({ ...this.#options, hashes: this.#validity.hashes }, session, choice);
    setupRefusal.need(!controller || worksFor(grant, controller));
    const intentId = await between(() => this.#assertRoom())(async () => {
      await this.#validity.valid(session, grant).catch(changedSinceReview);
      return this.#options.agent.approvals.createLocalIntent(session.cwd);
    });
    this.#pending.set(grant.approval.id, { grant, intentId, controller });
    return structuredClone(grant.review);
  }

  /** A review is used up by its reviewer's first attempt, whatever comes of that. Gives the enabled grant. */
  async approve(cwd: string, id: string, actionHash: string, controller?: DeviceIdentity): Promise<RoleGrant> {
    const pending = this.#pending.get(id);
    setupRefusal.need(pending && sameRecord(pending.controller, controller), 'NATIVE_WORKFLOW_REVIEW_EXPIRED');
    this.#pending.delete(id);
    const { grant, intentId } = pending;
    setupRefusal.need(
      isAhead(grant.review.expiresAt) && grant.review.actionHash === actionHash,
      'NATIVE_WORKFLOW_REVIEW_EXPIRED',
    );
    this.#approving.set(id, pending);
    try {
      const session = await this.#sessions.open(cwd);
      await this.#options.agent.approvals.approveLocalIntent(session.cwd, intentId);
      await this.#validity.valid(session, grant).catch(changedSinceReview);
      return await withGrantsLocked(session, () => this.#enable(session, grant));
    } finally {
      this.#approving.delete(id);
    }
  }

  /** For a peer that has lost the answer to its approval. */
  async inspect(
    session: RoleSession,
    { id, actionHash }: Omit<RoleApprovalState, 'state'>,
    controller: DeviceIdentity,
  ): Promise<RoleApprovalState> {
    // Before the store is read: an approval that ends meanwhile has been stored by then.
    const [approving, pending] = [this.#approving.get(id), this.#pending.get(id)];
    const stored = await readGrant(session, id);
    const grant = approving?.grant ?? stored ?? pending?.grant;
    if (!grant) return { id, actionHash, state: 'absent' };
    const { review, approval, subject } = grant;
    const { cwd, identity } = session;
    const entry = approving ?? pending;
    setupRefusal.need(
      approval.cwd === cwd && approval.projectId === identity.projectId && subject === identity.subject,
    );
    setupRefusal.need(
      review.actionHash === actionHash &&
        worksFor(grant, controller) &&
        (!entry || sameRecord(entry.controller, controller)),
    );
    const state = approving ? 'approving' : stored ? 'recorded' : isAhead(review.expiresAt) ? 'prepared' : 'absent';
    return { id, actionHash, state };
  }

  forgetPending(): void {
    this.#pending.clear();
  }

  #assertRoom(): void {
    for (const [id, { grant }] of this.#pending) if (!isAhead(grant.review.expiresAt)) this.#pending.delete(id);
    setupRefusal.need(this.#pending.size < MAX_PENDING, 'NATIVE_DEVICE_RATE_LIMITED');
  }

  /** The grant is stored before its credential is asked for, so that the user can always revoke what was issued. */
  async #enable(session: RoleSession, grant: RoleGrant): Promise<RoleGrant> {
    const { agent, rememberRoot } = this.#options;
    const { approval, model, review } = grant;
    const valid = () => this.#validity.valid(session, grant);
    await admitRole(session, approval.persona.id, agentOf(approval).id);
    await saveGrant(session, grant);
    await rememberRoot(session.cwd);
    if (model) {
      await agent.handlers['agent.endpoint.publish']({ cwd: session.cwd, endpointId: model.route.endpointId });
      await valid();
    }

    const lifetime = review.approvalLifetime;
    const issued = await new WorkflowAccountApi(session.identity, setupRefusal).issueCredential(
      credentialName(grant),
      lifetime,
    );
    setupRefusal.need((!lifetime || issued.approval_lifetime === lifetime) && isAhead(issued.expires_at));
    await between(valid)(() => session.vault.set(credentialKey(grant), issued.token));
    const enabled = {
      ...grant,
      enabled: true,
      credentialId: issued.credential_id,
      credentialExpiresAt: issued.expires_at,
    };
    await saveGrant(session, enabled);
    return enabled;
  }
}

function changedSinceReview(failure: unknown): never {
  throw CHANGES.has(errorCode(failure)) ? setupRefusal.error('NATIVE_WORKFLOW_REVIEW_EXPIRED') : failure;
}
