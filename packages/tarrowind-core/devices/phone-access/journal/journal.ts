import { randomUUID } from 'node:crypto';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { hasExpired, type RemoteCommand } from '../commands/command.ts';
import {
  breakOff,
  type CommandOutcome,
  type CommandRecord,
  hasActiveTurn,
  isSettled,
  note,
  type RemoteCommandResult,
  RemoteControlJournal,
  type RemoteSession,
} from './records.ts';

const MAX_BYTES = 32 * 1024 * 1024;
const KEPT_AFTER_EXPIRY_MS = 24 * 60 * 60_000;

const RESTARTED =
  'Tarrowind restarted while this task was active. The last turn may be incomplete. Refresh and send a new instruction to continue; no command was replayed.';
const UPDATES_DROPPED = 'Some earlier updates could not be delivered. This computer had no room to keep them.';

export const journalPath = (identity: string) => userConfigPath(`remote-control-state.json.${identity}.json`);

/** One identity's commands and undelivered events, on disk so that a restart repeats nothing and loses nothing. */
export class Journal {
  readonly state: RemoteControlJournal;
  readonly #writes = new SerialQueue();
  #waitingWrite: Promise<void> | undefined;

  /** The stored journal, else a new one with a host of its own. No turn has outlived the app that wrote it. */
  static async load(identity: string, log: Logger): Promise<Journal> {
    const file = await readBoundedFileNoFollow(journalPath(identity), MAX_BYTES);
    const stored = file.kind === 'ok' ? RemoteControlJournal.safeParse(parseJson(file.text)).data : undefined;
    const isOwn = stored?.identity === identity;
    if (!isOwn && file.kind !== 'missing') log.debug('remote control started with a new identity journal');
    const journal = new Journal(
      isOwn ? stored : { version: 1, identity, host_id: randomUUID(), sessions: {}, commands: {} },
    );
    for (const session of Object.values(journal.state.sessions).filter(hasActiveTurn)) breakOff(session, RESTARTED);
    await journal.save();
    return journal;
  }

  private constructor(state: RemoteControlJournal) {
    this.state = state;
  }

  /** The name under which the vault keeps a command's lease. */
  leaseName(commandId: string): string {
    return `${this.state.host_id}:command:${commandId}`;
  }

  /** The agents' ids of the conversations that phone access drives. */
  ownedThreadIds(): Set<string> {
    return new Set(Object.values(this.state.sessions).flatMap(({ thread_id }) => thread_id ?? []));
  }

  async saveResult(record: CommandRecord, outcome: CommandOutcome): Promise<RemoteCommandResult> {
    const result = { host_id: this.state.host_id, command_id: record.command.id, lease_token: '', ...outcome };
    record.phase = 'result';
    record.result = result;
    await this.save();
    return result;
  }

  /** Completes when the journal is on disk as it is now, or as it is later. One waiting write serves all who ask. */
  save(): Promise<void> {
    this.#waitingWrite ??= this.#writes.run(() => {
      this.#waitingWrite = undefined;
      return replaceFile(journalPath(this.state.identity), this.#readableText());
    });
    return this.#waitingWrite;
  }

  /** For changes that the next write may as well take along. */
  saveSoon(): void {
    this.save().catch(() => {});
  }

  settled(): Promise<void> {
    return this.#writes.settled();
  }

  /** A file over the limit would be thrown away at the next start, with the host and every undelivered result. */
  #readableText(): string {
    this.#forgetCommandsExpiredAt(serviceNow() - KEPT_AFTER_EXPIRY_MS);
    for (;;) {
      const text = JSON.stringify(this.state, withoutWhatCommandsSay);
      if (Buffer.byteLength(text) <= MAX_BYTES) return text;
      if (!this.#forgetCommandsExpiredAt(serviceNow()) && !this.#halveLongestBacklog()) {
        throw new Error('The remote-control journal is full.');
      }
    }
  }

  /** Should one of them come again, it is refused as expired. */
  #forgetCommandsExpiredAt(time: number): boolean {
    const { commands } = this.state;
    const old = Object.entries(commands).filter(([, record]) => isSettled(record) && hasExpired(record.command, time));
    for (const [id] of old) delete commands[id];
    return old.length > 0;
  }

  #halveLongestBacklog(): boolean {
    const size = ({ events }: RemoteSession) => events.reduce((sum, { text }) => sum + text.length, 0);
    const [longest] = Object.values(this.state.sessions)
      .filter(({ events }) => events.length > 2)
      .sort((a, b) => size(b) - size(a));
    longest?.events.splice(0, Math.ceil(longest.events.length / 2), note(UPDATES_DROPPED));
    return longest !== undefined;
  }
}

/** No command is ever run from the disk, so neither its lease nor the task in it has to lie there. */
function withoutWhatCommandsSay(key: string, value: unknown): unknown {
  if (key === 'lease_token') return '';
  return key === 'command' ? { ...(value as RemoteCommand), text: undefined } : value;
}
