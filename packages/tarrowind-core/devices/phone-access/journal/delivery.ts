import { randomUUID } from 'node:crypto';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { fieldsOf, jsonBytes } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { ApprovalView, SessionEvent } from '../../../agent/cli/sessions/contract.ts';
import { ifBlocked, type Post, wasAnswered } from '../service-requests.ts';
import type { Journal } from './journal.ts';
import {
  type CommandOutcome,
  type CommandRecord,
  type EventsBatch,
  isSettled,
  note,
  type RemoteCommandResult,
  type RemoteSession,
} from './records.ts';

const BATCH_EVENTS = 100;
const BATCH_BYTES = 256 * 1024;
const SERVICE_LIMIT_BYTES = 512 * 1024;
/** After these answers, sending the same again is of no use. */
const REFUSED = [403, 404, 409];

const TEXTS = {
  cutShort: 'Tarrowind restarted before the command was acknowledged. Its outcome is unknown and it was not retried.',
  resultRefused:
    'A command acknowledgement expired or was rejected. Its local outcome is uncertain; it was not retried.',
  batchRefused:
    'Some task updates were rejected because the active turn changed. Refresh before sending new instructions.',
  undelivered: 'Some earlier updates could not be delivered. The previous command was not retried.',
  tooLarge: 'A local task update exceeds the relay limit.',
  blocked: 'A firewall blocked the words of this update. They are still in the task on this computer.',
  approvalBlocked: 'A firewall blocked the words of this request. Allow it only if you know what it would do.',
};

export interface DeliveryOptions {
  log: Logger;
  secrets: SecretVault;
  journal: Journal;
  post: Post;
  /** Undefined while the service takes no approvals. */
  waitingApproval(sessionId: string): ApprovalView | null | undefined;
}

/** Brings what the journal holds to the service. A failure that may pass ends the delivery, which the next one resumes. */
export class Delivery {
  readonly #options: DeliveryOptions;
  readonly #journal: Journal;

  constructor(options: DeliveryOptions) {
    this.#options = options;
    this.#journal = options.journal;
  }

  /** Results first: the events behind one build on the turn that it names. Not to be called while a command runs. */
  async flush(): Promise<void> {
    const { commands, sessions } = this.#journal.state;
    for (const record of Object.values(commands)) if (!isSettled(record)) await this.#flushResult(record);
    for (const [id, session] of Object.entries(sessions)) {
      if (session.events.length > 0 && !session.delivery_blocked) await this.#flushEvents(id, session);
    }
  }

  async #flushResult(record: CommandRecord): Promise<void> {
    const { log, secrets } = this.#options;
    const { command } = record;
    const result = record.result ?? (await this.#journal.saveResult(record, cutShort()));
    const leaseName = this.#journal.leaseName(command.id);
    const wasTaken = await this.#postResult(result, command.lease_token || (await secrets.get(leaseName)));

    const session = this.#journal.state.sessions[command.session_id];
    if (wasTaken) {
      if (session) acknowledge(session, result);
      delete record.result;
    } else {
      if (session) block(session, TEXTS.resultRefused);
      log.warn('remote control command receipt quarantined; outcome uncertain, command not replayed');
    }
    record.phase = wasTaken ? 'acked' : 'quarantined';
    // From now on the record only says that the command has run.
    record.command = { ...command, lease_token: '', text: null };
    await this.#journal.save();
    await secrets.delete(leaseName);
  }

  /** False when it can never be delivered. */
  async #postResult(result: RemoteCommandResult, lease_token: string | null): Promise<boolean> {
    if (!lease_token) return false;
    try {
      await this.#options.post('/agent-control/worker/results', { ...result, lease_token });
      return true;
    } catch (failure) {
      if (wasAnswered(failure, ...REFUSED)) return false;
      throw failure;
    }
  }

  async #flushEvents(id: string, session: RemoteSession): Promise<void> {
    if (!session.pending_batch) {
      session.pending_batch = this.#nextBatch(id, session);
      await this.#journal.save();
    }
    const batch = session.pending_batch;
    const send = (sent: EventsBatch) => this.#options.post('/agent-control/worker/events', sent);
    try {
      await send(batch).catch(ifBlocked(() => send(withoutWords(batch))));
      session.acked_turn_id = batch.turn_id;
      dropPendingEvents(session);
    } catch (failure) {
      if (wasAnswered(failure, 400) && jsonBytes(batch) > SERVICE_LIMIT_BYTES) {
        delete session.pending_batch;
      } else if (wasAnswered(failure, ...REFUSED)) {
        block(session, TEXTS.batchRefused);
        this.#options.log.warn('remote control task updates quarantined; stale turn state was not applied');
      } else throw failure;
    }
    await this.#journal.save();
  }

  #nextBatch(session_id: string, session: RemoteSession): EventsBatch {
    const approval = this.#options.waitingApproval(session_id);
    const head = {
      request_id: randomUUID(),
      host_id: this.#journal.state.host_id,
      session_id,
      expected_turn_id: session.acked_turn_id,
      ...session.snapshot,
      ...(approval !== undefined && { approval }),
    };
    const events = fitting(session.events, BATCH_BYTES - jsonBytes({ ...head, events: [] }));
    // A note goes in the place of what would hold up all behind it for good. It takes over the id that is acknowledged.
    const [first] = session.events;
    if (first && events.length === 0) events.push({ ...note(TEXTS.tooLarge), id: first.id });
    return { ...head, events };
  }
}

function cutShort(): CommandOutcome {
  return { status: 'failed', session: { status: 'needs_attention', turn_id: null }, events: [note(TEXTS.cutShort)] };
}

function fitting(events: SessionEvent[], room: number): SessionEvent[] {
  const taken: SessionEvent[] = [];
  let bytes = -1;
  for (const event of events.slice(0, BATCH_EVENTS)) {
    bytes += jsonBytes(event) + 1;
    if (bytes > room) break;
    taken.push(event);
  }
  return taken;
}

/** One note stands for all of its events. An approval can still be answered. */
function withoutWords(batch: EventsBatch): EventsBatch {
  const { id, tool } = fieldsOf(batch.approval);
  return {
    ...batch,
    approval: batch.approval && { id, tool, summary: TEXTS.approvalBlocked, detail: null },
    events: batch.events.slice(0, 1).map((first) => ({ ...note(TEXTS.blocked), id: first.id })),
  };
}

function dropPendingEvents(session: RemoteSession): void {
  const sent = new Set(session.pending_batch?.events.map(({ id }) => id));
  session.events = session.events.filter(({ id }) => !sent.has(id));
  delete session.pending_batch;
}

function block(session: RemoteSession, why: string): void {
  session.delivery_blocked = true;
  session.delivery_error = why;
}

/** Both sides agree on the turn again, so a blocked session goes on, and first says what was lost. */
function acknowledge(session: RemoteSession, result: RemoteCommandResult): void {
  session.acked_turn_id = result.session.turn_id;
  if (!session.delivery_blocked) return;
  dropPendingEvents(session);
  session.events.unshift(note(session.delivery_error ?? TEXTS.undelivered));
  delete session.delivery_blocked;
  delete session.delivery_error;
}
