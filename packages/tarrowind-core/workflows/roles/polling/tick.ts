import { ageOf } from '@tarrowind/shared/age.ts';
import { outsideRequestMemo, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { isOutage, whileLeased } from '../../../agent/outages.ts';
import type { RetryPolicy } from '../../../agent/retry.ts';
import { isInForce, type RoleGrant, sameGrant } from '../grants/grant.ts';
import { readGrants } from '../grants/grant-store.ts';
import type { HostedRole } from '../hosts.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { hasResultToDeliver } from '../status/activity-log.ts';
import { releaseIfOver } from './controls.ts';
import { refreshCredential } from './credentials.ts';
import { hostRole } from './host-role.ts';
import { recipientPorts } from './policy-ports.ts';

/** A role's look into its inbox shares its folder's lookups, but a slow one must not keep the other folders waiting. */
const LOOK_MS = 3000;
/** How long a folder without a role to serve is left alone. Opening it costs three requests, and most folders have none. */
const REST_MS = 10 * 60_000;
/** The same for a folder whose roles may not work now, as in Private mode or without its project, and after an outage. */
const SHORT_REST_MS = 10_000;
/** How long only the inboxes of idle roles are watched. Whether they may work costs five requests, asked before they do. */
const IDLE_REST_MS = 60_000;

interface Rest {
  since: number;
  forMs: number;
  /** Those that the folder's last whole pass found in force. */
  roles: RoleGrant[];
  /** Whether nothing has happened on this computer that may change what that pass found. */
  isUndisturbed(): boolean;
  /** How often in turn an inbox was out of reach, and when last. */
  outages: number;
  outageAt: number;
}

/** Keeps a host for each role in force, and one poll of it going. */
export class RoleTicks {
  readonly #parts: RoleParts;
  readonly #roots: () => Promise<readonly string[]>;
  /** By folder. */
  readonly #rests = new Map<string, Rest>();
  #ticking = false;

  constructor(parts: RoleParts, roots: () => Promise<readonly string[]>) {
    this.#parts = parts;
    this.#roots = roots;
  }

  /** Does nothing while another tick runs. It does not wait for the stages that it starts. */
  async tick(): Promise<void> {
    if (this.#ticking) return;
    this.#ticking = true;
    const isCurrent = this.#parts.sessions.watch();
    try {
      for (const root of await this.#roots()) {
        if (isCurrent() && this.#isResting(root)) await this.#watchInboxes(root);
        if (isCurrent() && !this.#isResting(root) && (await checkoutAnswers(root)))
          await outsideRequestMemo(() => withRequestMemo(() => this.#passFolder(root, isCurrent)));
      }
    } finally {
      this.#ticking = false;
    }
  }

  /** The next tick looks at that folder, or at all. */
  wake(root?: string): void {
    if (root === undefined) this.#rests.clear();
    else this.#rests.delete(root);
  }

  #isResting(root: string): boolean {
    const rest = this.#rests.get(root);
    return lasts(rest) && rest.roles.every((role) => this.#isQuiet(role));
  }

  /** It waits for work, for the user or for its next attempt, and the service knows all of its policies. */
  #isQuiet(grant: RoleGrant): boolean {
    const { hosts, attention, recipients } = this.#parts;
    if (attention.waitsForRetry(grant)) return true;
    const entry = hosts.entryOf(grant);
    if (entry?.host.registrationId && !recipients.isInSync(grant.approval.id)) return false;
    return attention.held(grant) !== undefined || (entry?.isIdle === true && isInForce(grant));
  }

  /** A role that has mail is idle no longer; nor is one whose inbox is refused, since a whole pass may know why. */
  async #watchInboxes(root: string): Promise<void> {
    const { hosts, attention } = this.#parts;
    const rest = this.#rests.get(root);
    // One lost request must not keep a stage waiting.
    if (!rest || (rest.outages > 1 && ageOf(rest.outageAt) < SHORT_REST_MS)) return;
    const watch = async (grant: RoleGrant) => {
      const entry = hosts.entryOf(grant);
      if (!entry?.isIdle || entry.pending || attention.held(grant)) return;
      const look = async () => {
        try {
          entry.isIdle = !(await entry.host.hasMail());
          rest.outages = 0;
        } catch (failure) {
          if (isOutage(failure)) Object.assign(rest, { outages: rest.outages + 1, outageAt: Date.now() });
          else entry.isIdle = false;
        }
        entry.pending = undefined;
      };
      entry.pending = look();
      await waitAtMost(LOOK_MS, entry.pending);
    };
    await Promise.all(rest.roles.map(watch));
  }

  async #passFolder(root: string, isCurrent: () => boolean): Promise<void> {
    const { agent, sessions, hosts, attention } = this.#parts;
    const dropAllBut = (kept: RoleGrant[]) =>
      hosts.dropAll(
        ({ approval }) => approval.cwd === root && !kept.some((grant) => grant.approval.id === approval.id),
      );
    const isUndisturbed = agent.watchChanges();
    const last = this.#rests.get(root);
    // A role at work has its folder passed at every tick. What held another may have passed, but is asked less often.
    const isRestOver = !lasts(last);
    // Before the look, so that an approval meanwhile has the last word.
    const since = isRestOver ? Date.now() : last.since;
    const rest: Rest = { since, forMs: REST_MS, roles: [], isUndisturbed: () => true, outages: 0, outageAt: 0 };
    this.#rests.set(root, rest);
    try {
      const session = await sessions.open(root, 'manage');
      const grants = (await readGrants(session)).filter(canServe);
      if (session.identity.captureMode !== 'normal') {
        if (grants.length > 0) rest.forMs = SHORT_REST_MS;
        return dropAllBut([]);
      }
      if (grants.length > 0) Object.assign(rest, { forMs: IDLE_REST_MS, roles: grants, isUndisturbed });
      dropAllBut(grants);
      const pass = async (grant: RoleGrant) => {
        if (isRestOver) await releaseIfOver(this.#parts, session, grant).catch(() => {});
        await this.#pollGrant(session, grant, isCurrent).catch(async (failure) => {
          const policy = await this.#patienceWith(session, grant);
          if (isCurrent() && attention.checkFailed(grant, failure, false, policy)) hosts.drop(grant);
        });
      };
      await Promise.all(grants.map(pass));
    } catch (failure) {
      Object.assign(rest, { since: Date.now(), forMs: SHORT_REST_MS });
      // One lost request must not end hours of work: a running stage has its own checks, and its lease.
      if (!isOutage(failure)) dropAllBut([]);
    }
  }

  async #pollGrant(session: RoleSession, stored: RoleGrant, isCurrent: () => boolean): Promise<void> {
    const parts = this.#parts;
    const { hosts, attention, validity } = parts;
    const isWaiting = attention.waitsForRetry(stored);
    const grant = isWaiting ? stored : await refreshCredential(parts, session, stored);
    if (!isInForce(grant)) return hosts.drop(grant);
    if (isWaiting) return;
    const syncPolicies = async () => {
      if (hosts.hostOf(grant)?.registrationId)
        await parts.recipients.sync(recipientPorts(parts, session), grant.approval.id);
    };
    // A withdrawal must reach the service even so.
    if (attention.held(grant)) return syncPolicies().catch(() => {});

    await validity.stillValid(session, grant);
    if (!isCurrent()) return;
    if (!sameGrant(hosts.entryOf(grant)?.grant, grant)) {
      hosts.drop(grant);
      hosts.add(hostRole(parts, session, grant));
    }
    await syncPolicies();
    const entry = hosts.entryOf(grant);
    if (entry?.host.activeHandoffId) attention.forgetFailures(grant);
    if (entry && !entry.pending && !attention.held(grant) && !attention.waitsForRetry(grant))
      await waitAtMost(LOOK_MS, this.#startPoll(session, entry));
  }

  /** Resolves when the inbox has been read. */
  #startPoll(session: RoleSession, entry: HostedRole): Promise<void> {
    const { hosts, attention } = this.#parts;
    const { host, grant } = entry;
    const looked = Promise.withResolvers<void>();
    const poll = async () => {
      try {
        const outcome = await host.poll(looked.resolve);
        entry.isIdle = outcome === undefined;
        if (hosts.entryOf(grant) !== entry) return;
        if (outcome?.status === 'needs_attention') attention.hold(grant, 'task_needs_review');
        else attention.release(grant);
      } catch (failure) {
        const policy = await this.#patienceWith(session, grant);
        if (hosts.entryOf(grant) !== entry) return;
        attention.checkFailed(grant, failure, entry.activity !== undefined, policy);
      } finally {
        entry.pending = undefined;
        // Whoever has stopped the workflow on the web or the phone has nothing left to review here.
        if (attention.held(grant)?.reason === 'task_needs_review') this.wake(session.cwd);
      }
    };
    entry.activity = undefined;
    entry.isIdle = false;
    entry.pending = poll();
    return looked.promise;
  }

  /** A role that was held would lose the stage that it works on, or a finished result that still has to be delivered. */
  async #patienceWith(session: RoleSession, grant: RoleGrant): Promise<RetryPolicy | undefined> {
    const isAtWork = this.#parts.hosts.hostOf(grant)?.activeHandoffId !== undefined;
    return isAtWork || (await hasResultToDeliver(session, grant).catch(() => false)) ? whileLeased : undefined;
  }
}

/** A credential "until revoked" can be refreshed even after it has ended. */
function canServe(grant: RoleGrant): boolean {
  return isInForce(grant) || (grant.enabled && grant.review.approvalLifetime === 'until_revoked');
}

function lasts(rest: Rest | undefined): rest is Rest {
  return rest !== undefined && ageOf(rest.since) < rest.forMs && rest.isUndisturbed();
}
