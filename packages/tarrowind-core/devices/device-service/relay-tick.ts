import { ageOf } from '@tarrowind/shared/age.ts';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { SHORT_LIFE_MS } from '../relay/send.ts';
import type { RelayMessage } from '../sealed/envelope.ts';
import { accountKeyOf, type DeviceSession, type DeviceSessions } from './device-session.ts';
import { parseEndpointKeyOffer } from './key-offers.ts';
import { approvedPeer } from './peers.ts';
import type { RememberedRoots } from './remembered-roots.ts';
import { readRemoteProjects } from './remote-projects.ts';
import type { WorkflowRoles } from './workflow-roles.ts';

/** Between two polls of an account: after one that brought something to do, one that did not, and one that failed. */
const PAUSES = { busy: 2500, idle: 10_000, failed: 30_000 };
export type RelayPauses = typeof PAUSES;

/** How long a folder's session serves its polls. Opening one costs three requests, and each step checks it anyway. */
const SESSION_LIFE_MS = 10 * 60_000;

type Note = (what: string) => (failure: unknown) => unknown;

export interface RelayTickParts {
  log: Logger;
  now(): number;
  sessions: DeviceSessions;
  roots: RememberedRoots;
  roles: WorkflowRoles | undefined;
  pauses: RelayPauses | undefined;
  /** The reply to a peer's request, as plain JSON. A request that must get none fails. */
  answer(session: DeviceSession, request: RelayMessage): Promise<unknown>;
}

/** Polls the relay of each remembered folder's account when it is due, and hands on what has arrived. */
export class RelayTick {
  readonly #parts: RelayTickParts;
  /** By account, and by folder for one whose account could not be found. */
  readonly #nextPoll = new Map<string, { since: number; forMs: number }>();
  readonly #sessions = new Map<string, { session: DeviceSession; openedAt: number }>();
  /** By folder: what went wrong at its last turn. */
  readonly #troubles = new Map<string, Set<string>>();
  #pass: Promise<void> | undefined;

  constructor(parts: RelayTickParts) {
    this.#parts = parts;
  }

  /** Never fails, and never overlaps itself. */
  tick(): Promise<void> {
    this.#pass ??= this.#pollAll().finally(() => {
      this.#pass = undefined;
    });
    return this.#pass;
  }

  /** The next tick polls for this folder. */
  pollSoon({ cwd, identity }: DeviceSession): void {
    this.#sessions.delete(cwd);
    this.#nextPoll.delete(cwd);
    this.#nextPoll.delete(accountKeyOf(identity));
  }

  forgetSessions(): void {
    this.#sessions.clear();
  }

  async #pollAll(): Promise<void> {
    const { roots, sessions } = this.#parts;
    const polled = new Set<string>();
    for (const root of await roots.roots()) {
      if (sessions.stopped) return;
      const kept = this.#keptSession(root);
      if (!this.#isDue(root) || (kept && !this.#wantsPoll(kept, polled)) || !(await checkoutAnswers(root))) continue;
      const troubles = new Set<string>();
      const note: Note = (what) => (failure) => troubles.add(`devices: ${what} (${traceForLog(failure)})`);
      await withRequestMemo(() => this.#pollRoot(root, polled, note)).catch(note('a relay poll failed'));
      this.#logNew(root, troubles);
    }
  }

  #wantsPoll({ identity }: DeviceSession, polled: Set<string>): boolean {
    const account = accountKeyOf(identity);
    return !polled.has(account) && this.#isDue(account);
  }

  #keptSession(root: string): DeviceSession | undefined {
    const kept = this.#sessions.get(root);
    return kept && ageOf(kept.openedAt, this.#parts.now()) < SESSION_LIFE_MS ? kept.session : undefined;
  }

  async #sessionFor(root: string): Promise<DeviceSession> {
    const { sessions, now } = this.#parts;
    const kept = this.#keptSession(root);
    const stillHolds = await kept?.current().catch(() => undefined);
    if (kept && stillHolds) return kept;
    const session = await sessions.open(root);
    this.#sessions.set(root, { session, openedAt: now() });
    return session;
  }

  /** A deleted folder, or a night without network, must not write a line every few seconds. */
  #logNew(root: string, troubles: Set<string>): void {
    for (const line of troubles) if (!this.#troubles.get(root)?.has(line)) this.#parts.log.debug(line);
    this.#troubles.set(root, troubles);
  }

  async #pollRoot(root: string, polled: Set<string>, note: Note): Promise<void> {
    const { roles } = this.#parts;
    const session = await this.#sessionFor(root).catch((failure) => {
      this.#pause(root, 'idle');
      throw failure;
    });
    if (!this.#wantsPoll(session, polled)) return;
    const account = accountKeyOf(session.identity);
    polled.add(account);

    this.#pause(account, 'failed');
    const hasProjects = (await readRemoteProjects(session)).length > 0;
    const messages = hasProjects || roles ? await session.client.poll() : [];
    // An offered key stays in the inbox until the user takes it, which may be a day.
    const toDeliver = messages.filter((message) => !parseEndpointKeyOffer(message));
    this.#pause(account, toDeliver.length > 0 ? 'busy' : 'idle');
    for (const message of toDeliver) {
      // Unacknowledged, it comes again at the next poll.
      await this.#deliver(session, message, hasProjects).catch(note('a relay message was not handled'));
    }
  }

  async #deliver(session: DeviceSession, message: RelayMessage, hasProjects: boolean): Promise<void> {
    const { roles, answer } = this.#parts;
    const { kind, action } = fieldsOf(message.payload);
    const sender = () => approvedPeer(session, message.sender.deviceId, message.sender);
    if (kind === 'native_workflow_page' && roles) {
      await sender();
      await roles.receivePage(message);
      await session.client.acknowledge(message.id);
    } else if (kind === 'native_flow_chat' && roles) {
      await sender();
      if (await roles.receiveChat(message)) await session.client.acknowledge(message.id);
    } else if (kind === 'agent_control' && (hasProjects || action === 'catalog' || action === 'workflow_status')) {
      // A reply whose sending failed is sent again as it is: a new one under the same id would be refused.
      if (!(await session.client.sendAgain(await sender(), message.messageId))) {
        const reply = await answer(session, message);
        await session.client.send(await sender(), message.runId, message.messageId, reply, SHORT_LIFE_MS);
      }
      await session.client.acknowledgeAnswered(message);
    }
  }

  #isDue(what: string): boolean {
    const pause = this.#nextPoll.get(what);
    return !pause || ageOf(pause.since, this.#parts.now()) >= pause.forMs;
  }

  #pause(what: string, after: keyof RelayPauses): void {
    const { now, pauses = PAUSES } = this.#parts;
    this.#nextPoll.set(what, { since: now(), forMs: pauses[after] });
  }
}
