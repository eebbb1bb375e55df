import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type { WorkflowAssignmentHost } from '../assignments/host.ts';
import { hostKey, hostKeyOf, type RoleGrant } from './grants/grant.ts';

const SHUTDOWN_MS = 10_000;

export interface HostedRole {
  host: WorkflowAssignmentHost;
  /** What the host was built for. */
  grant: RoleGrant;
  /** The poll under way. It never fails. */
  pending: Promise<void> | undefined;
  /** What that poll has last reported of a handoff, if it has begun one. */
  activity: WorkflowActivity | undefined;
  /** Its last poll found nothing to do. */
  isIdle: boolean;
}

/** The hosts of all folders' roles. */
export class RoleHosts {
  readonly #roles = new Map<string, HostedRole>();
  /** The polls of hosts that were dropped, and are still noting where they stopped. */
  readonly #ending = new Set<Promise<void>>();

  entryOf(grant: RoleGrant): HostedRole | undefined {
    return this.#roles.get(hostKeyOf(grant));
  }

  hostOf(grant: RoleGrant): WorkflowAssignmentHost | undefined {
    return this.entryOf(grant)?.host;
  }

  add(entry: HostedRole): void {
    this.#roles.set(hostKeyOf(entry.grant), entry);
  }

  drop(grant: RoleGrant): void {
    const entry = this.entryOf(grant);
    this.#roles.delete(hostKeyOf(grant));
    entry?.host.stop();
    const pending = entry?.pending;
    if (!pending) return;
    this.#ending.add(pending);
    void pending.then(() => this.#ending.delete(pending));
  }

  dropAll(isMeant: (grant: RoleGrant) => boolean = () => true): void {
    for (const { grant } of this.#roles.values()) if (isMeant(grant)) this.drop(grant);
  }

  revokeRecipient(cwd: string, approvalId: string, policyId: string): void {
    this.#roles.get(hostKey(cwd, approvalId))?.host.revokeRecipient(policyId);
  }

  /** True as soon as one host takes it. */
  async offer(take: (host: WorkflowAssignmentHost) => Promise<boolean>): Promise<boolean> {
    for (const { host } of [...this.#roles.values()]) if (await take(host)) return true;
    return false;
  }

  /** Gives each stage the time to note where it stopped. */
  async shutdown(): Promise<void> {
    const entries = [...this.#roles.values()];
    this.#roles.clear();
    for (const { host } of entries) host.stop(true);
    let isConfirmed = false;
    const ended = Promise.all([...entries.map(({ pending }) => pending), ...this.#ending]).then(() => {
      isConfirmed = true;
    });
    await waitAtMost(SHUTDOWN_MS, ended);
    if (!isConfirmed) throw new Error('Native permission shutdown remains unconfirmed');
  }
}
