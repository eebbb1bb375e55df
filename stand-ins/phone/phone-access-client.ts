import { randomUUID } from 'node:crypto';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import type { NewRow, Row, TableName } from '../service/data/tables.ts';

const COMMAND_LIFE_MS = 5 * 60_000;

export type Provider = Row<'hosts'>['own_chats'][number]['provider'];

/** The stand-in's control interface, as far as it is needed here. */
export interface ServiceTables {
  read<Name extends TableName>(table: Name, where?: Partial<Row<Name>>): Promise<Row<Name>[]>;
  seed<Name extends TableName>(table: Name, row: NewRow<Name>): Promise<Row<Name>>;
}

/** Members of a command, in the place of the usual ones. They are not checked. */
type Fields = Record<string, unknown>;

/** A task as the phone holds on to it. */
export interface PhoneTask {
  session_id: string;
  workspace_id: string;
  provider: Provider;
}

/** A command that waits for the computer's next poll, and the task that it is for. */
export interface SentCommand extends PhoneTask {
  commandId: string;
}

/**
 * The phone's side of phone access. It lays its commands into the stand-in's tables and reads what the computer reported.
 *
 * @example
 * const task = await phone.start('codex', 'say: done');
 * await expect.poll(() => phone.texts(task)).toContain('done');
 */
export class PhoneAccessClient {
  readonly #standIn: ServiceTables;

  constructor(standIn: ServiceTables) {
    this.#standIn = standIn;
  }

  /** The computer that registered last. */
  async host(): Promise<Row<'hosts'>> {
    const host = (await this.#standIn.read('hosts')).at(-1);
    if (!host) throw new Error('No computer has switched phone access on.');
    return host;
  }

  /** In the computer's first folder, unless a `workspace_id` is given; with an `existing_task_ref`, in that chat. */
  async start(provider: Provider, text: string, fields: Fields = {}): Promise<SentCommand> {
    const workspace_id = fields.workspace_id ?? (await this.host()).projects[0]?.workspace_id;
    if (typeof workspace_id !== 'string') throw new Error('The computer offers no folder.');
    return this.command({ session_id: randomUUID(), workspace_id, provider }, { kind: 'start', text, ...fields });
  }

  send(task: PhoneTask, text: string): Promise<SentCommand> {
    return this.#inPresentTurn(task, { kind: 'send', text });
  }

  stop(task: PhoneTask): Promise<SentCommand> {
    return this.#inPresentTurn(task, { kind: 'interrupt' });
  }

  async answer(task: PhoneTask, decision: 'allow' | 'deny'): Promise<SentCommand> {
    const approval = (await this.task(task))?.approval;
    if (!approval) throw new Error('The task waits for no approval.');
    return this.#inPresentTurn(task, { kind: 'approve', approval_id: approval.id, decision });
  }

  async command({ session_id, workspace_id, provider }: PhoneTask, fields: Fields): Promise<SentCommand> {
    const expires_at = new Date(serviceNow() + COMMAND_LIFE_MS).toISOString();
    const { id: commandId } = await this.#standIn.seed('phoneCommands', {
      host_id: (await this.host()).id,
      session_id,
      fields: { workspace_id, provider, expires_at, ...fields },
    });
    return { session_id, workspace_id, provider, commandId };
  }

  /** Null until the computer has answered. */
  async result({ commandId }: SentCommand): Promise<Row<'phoneCommands'>['result']> {
    return (await this.#standIn.read('phoneCommands', { id: commandId }))[0]?.result ?? null;
  }

  async task({ session_id }: PhoneTask): Promise<Row<'phoneTasks'> | undefined> {
    return (await this.#standIn.read('phoneTasks', { id: session_id }))[0];
  }

  /** Of the task's events, or of those of one kind. */
  async texts(task: PhoneTask, kind?: 'status' | 'assistant' | 'error'): Promise<string[]> {
    const events = (await this.task(task))?.events ?? [];
    return events.filter((event) => !kind || event.kind === kind).map(({ text }) => text);
  }

  async ownChats(): Promise<Row<'hosts'>['own_chats']> {
    return (await this.host()).own_chats;
  }

  /** The computer learns of it when it next sends its own chats. */
  async askForDetail(reference: string, level: 'compact' | 'full' = 'compact'): Promise<void> {
    await this.#standIn.seed('chatDetails', { id: reference, host_id: (await this.host()).id, level });
  }

  async detail(reference: string): Promise<Record<string, unknown> | null> {
    return (await this.#standIn.read('chatDetails', { id: reference }))[0]?.detail ?? null;
  }

  async #inPresentTurn(task: PhoneTask, fields: Fields): Promise<SentCommand> {
    return this.command(task, { expected_turn_id: (await this.task(task))?.turn_id, ...fields });
  }
}
