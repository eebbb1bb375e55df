/*
 * Joins the parts that set up, poll and report workflow roles behind one object, for calls from
 * this computer and from paired devices. Most calls open a session for the folder, pick a grant
 * from its store, hand the work to a helper and answer with a fresh folder status. Sessions,
 * hosts, validity and recipient policies are built once and shared, so a change made through one
 * call is seen by the next and by the ticks. Calls that act for another device check that peer
 * here or pass it on to a helper.
 */
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type {
  RecipientPolicyAction,
  RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type {
  PersonaChoices,
  RoleReview,
  WorkflowSetupAction,
} from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import type { FolderStatus, WorkflowRoleOptions, WorkflowRoles } from '../../devices/device-service/workflow-roles.ts';
import type { RoleChoice } from '../../devices/requests/table.ts';
import type { RelayMessage } from '../../devices/sealed/envelope.ts';
import type { DeviceIdentity } from '../../devices/sealed/identity.ts';
import { RecipientPolicyRegistry } from '../children/policies/registry.ts';
import { setupRefusal } from '../refusals.ts';
import { worksFor } from './grants/grant.ts';
import { selectGrant } from './grants/grant-store.ts';
import { GrantValidity } from './grants/validity.ts';
import { RoleHosts } from './hosts.ts';
import type { RoleParts } from './parts.ts';
import { disableRole, releaseRole } from './polling/controls.ts';
import { recipientPorts } from './polling/policy-ports.ts';
import { RoleTicks } from './polling/tick.ts';
import { assertPeer, RoleSessions } from './sessions.ts';
import { reviewForPeer } from './setup/from-peer.ts';
import { personaChoices } from './setup/personas.ts';
import { RoleReviews } from './setup/reviews.ts';
import { RoleAttention } from './status/attention.ts';
import { humanChat } from './status/conversations.ts';
import { folderStatus, pairedStatus } from './status/folder.ts';

/** All workflow roles of this computer: their setup, their status, and the tick that keeps them at work. */
export class WorkflowRoleManager implements WorkflowRoles {
  readonly #parts: RoleParts;
  readonly #reviews: RoleReviews;
  readonly #ticks: RoleTicks;

  constructor(options: WorkflowRoleOptions) {
    const { log, agent } = options;
    // Reviews and ticks must get these same two objects: invalidate and shutdown reach the
    // sessions through the parts, and the validity holds the file hashes already worked out.
    const sessions = new RoleSessions(options.session);
    const validity = new GrantValidity(agent.workflowAgents);
    this.#parts = {
      log,
      agent,
      sessions,
      validity,
      hosts: new RoleHosts(),
      attention: new RoleAttention(log),
      recipients: new RecipientPolicyRegistry(),
    };
    this.#reviews = new RoleReviews(options, sessions, validity);
    this.#ticks = new RoleTicks(this.#parts, options.roots);
  }

  async choices(cwd: string): Promise<PersonaChoices> {
    return personaChoices(await this.#parts.sessions.open(cwd), this.#parts.log);
  }

  prepare(cwd: string, choice: RoleChoice): Promise<RoleReview> {
    // The session is opened inside the memo scope too, so answers memoized on the way can serve
    // the whole preparation.
    return withRequestMemo(async () => this.#reviews.prepare(await this.#parts.sessions.open(cwd), choice));
  }

  async approve(cwd: string, id: string, actionHash: string, controller?: DeviceIdentity): Promise<FolderStatus> {
    const { approval } = await this.#reviews.approve(cwd, id, actionHash, controller);
    // Wakes the folder named in the approval, which is what the grant is bound to, rather than the
    // path the caller passed.
    this.#ticks.wake(approval.cwd);
    this.#parts.log.info(`workflows: role ${approval.id.slice(0, 8)} was approved`);
    return this.status(cwd, approval.id);
  }

  async remoteSetup(cwd: string, action: WorkflowSetupAction, sender: DeviceIdentity) {
    const session = await this.#parts.sessions.open(cwd);
    // Other actions go to reviewForPeer together with the sender. An approval takes the path of a
    // local one, so the peer is checked here first, and the sender goes along as the controller.
    if (action.action !== 'approve') return reviewForPeer(this.#reviews, session, action, sender, this.#parts.log);
    await assertPeer(session, sender);
    return this.approve(cwd, action.id, action.actionHash, sender);
  }

  async status(cwd: string, approvalId?: string): Promise<FolderStatus> {
    // The memo scope ends with the status, so the wake below is not part of it.
    const status = await withRequestMemo(() => folderStatus(this.#parts, cwd, approvalId));
    // The folder may have been linked back to a project that has roles.
    if (status.review) this.#ticks.wake(status.review.folder);
    return status;
  }

  pairedStatus(cwd: string, sender: DeviceIdentity): Promise<FolderStatus> {
    return withRequestMemo(() => pairedStatus(this.#parts, cwd, sender));
  }

  humanChat(cwd: string, request: WorkflowChatRequest, sender?: DeviceIdentity): Promise<WorkflowChatPage> {
    return withRequestMemo(() => humanChat(this.#parts, cwd, request, sender));
  }

  async retry(cwd: string, approvalId: string | undefined): Promise<FolderStatus> {
    const session = await this.#parts.sessions.open(cwd);
    const grant = await selectGrant(session, approvalId);
    // With no role in the folder there is nothing to retry, so this refuses, where disable merely
    // returns the status.
    setupRefusal.need(grant);
    await releaseRole(this.#parts, session, grant);
    // Awaited after the release and before the status, so the answer is taken once this tick has
    // returned.
    await this.tick();
    return this.status(cwd, grant.approval.id);
  }

  async disable(cwd: string, approvalId: string | undefined): Promise<FolderStatus> {
    const session = await this.#parts.sessions.open(cwd, 'manage');
    const grant = await selectGrant(session, approvalId);
    // An empty folder is no failure when no role is named. A named role that is absent has already
    // been refused by selectGrant.
    if (grant) await disableRole(this.#parts, session, grant);
    // Asks for the folder without the role's id, since that role has just been disabled.
    return this.status(cwd);
  }

  async control(
    cwd: string,
    action: 'disable' | 'retry',
    approvalId: string,
    sender: DeviceIdentity,
  ): Promise<FolderStatus> {
    const session = await this.#parts.sessions.open(cwd, 'manage');
    const grant = await selectGrant(session, approvalId);
    // The sender must be both the input sender and the result recipient of the role; a device that
    // matches only one of them is refused.
    setupRefusal.need(grant && worksFor(grant, sender));
    await assertPeer(session, sender);
    // retry and disable know nothing of a sender, so both checks above have to come before them.
    // Each opens its own session and selects the grant again.
    return action === 'retry' ? this.retry(cwd, approvalId) : this.disable(cwd, approvalId);
  }

  async recipient(cwd: string, action: RecipientPolicyAction, sender?: DeviceIdentity): Promise<RecipientPolicyState> {
    const session = await this.#parts.sessions.open(cwd, 'manage');
    return this.#parts.recipients.handle(recipientPorts(this.#parts, session, 'manage'), action, sender);
  }

  receivePage(message: RelayMessage): Promise<boolean> {
    // Hosts are asked one after another until one takes the message; false means that none did.
    return this.#parts.hosts.offer((host) => host.receivePage(message));
  }

  receiveChat(message: RelayMessage): Promise<boolean> {
    return this.#parts.hosts.offer((host) => host.receiveChat(message));
  }

  tick(): Promise<void> {
    return this.#ticks.tick();
  }

  /**
   * For when what the sessions were opened with no longer holds. Reviews still pending are
   * forgotten, so they can't be approved afterwards.
   */
  invalidate(): void {
    const { sessions, attention, hosts } = this.#parts;
    sessions.invalidate();
    this.#reviews.forgetPending();
    this.#ticks.wake();
    attention.invalidate();
    // Dropped hosts are stopped at once, but their polls under way stay noted in RoleHosts, so a
    // later shutdown still waits for them.
    hosts.dropAll();
  }

  /**
   * Sessions stop before the hosts are told to. The hosts' polls then get up to 10 seconds to end,
   * and the promise rejects if they have not, so the caller must handle a failure.
   */
  shutdown(): Promise<void> {
    this.#parts.sessions.stop();
    return this.#parts.hosts.shutdown();
  }
}
