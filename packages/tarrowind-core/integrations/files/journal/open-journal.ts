import { errorMessage } from '@tarrowind/shared/errors.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { MAX_JOURNAL_BYTES } from '../bounded-reads.ts';
import { type FileIdentity, identityOf } from '../entry-identity.ts';
import { PathFailure } from '../path-failure.ts';
import { writeGuardedFile } from './journal-file.ts';
import { assertJournalUnchanged, type JournalPlace, unlinkPinned } from './journal-folder.ts';
import { type JournalParser, recoverHomeWriteAhead, restoreJournalText } from './journal-recovery.ts';
import { jsonLine, onDeviceOfToday } from './stored-records.ts';

type Identified = { id: string } | { transactionId: string };

const idOf = (record: Identified) => ('id' in record ? record.id : record.transactionId);

function idParser(parse: (value: unknown) => Identified): JournalParser {
  return (value) => ({ id: idOf(parse(value)) });
}

/**
 * A journal that a transaction or a recovery is working with. It knows the file and the text that it last saw, and
 * changes nothing once either is another. `record` is always the last that was written whole.
 */
export class OpenJournal<T extends Identified> {
  readonly place: JournalPlace;
  readonly #parse: (value: unknown) => T;
  #record: T;
  #text: string;
  #identity: FileIdentity;

  private constructor(place: JournalPlace, parse: (value: unknown) => T, record: T, text: string, id: FileIdentity) {
    this.place = place;
    this.#parse = parse;
    this.#record = record;
    this.#text = text;
    this.#identity = id;
  }

  /** Fails if there is a journal already. */
  static async create<T extends Identified>(place: JournalPlace, parse: (value: unknown) => T, record: T) {
    const text = jsonLine(record);
    return new OpenJournal(place, parse, record, text, await writeGuardedFile(place, idOf(record), text));
  }

  /** The journal at a path below the home, after an interrupted write was settled; null when there is none. */
  static async read<T extends Identified>(
    realHome: string,
    relativePath: string,
    parse: (value: unknown) => T,
    label: string,
  ): Promise<OpenJournal<T> | null> {
    const place = await recoverHomeWriteAhead(realHome, relativePath, idParser(parse), label);
    const seen = place && (await linkStatus(place.path));
    if (!place || !seen) return null;
    if (!seen.isFile() || seen.size > MAX_JOURNAL_BYTES) throw new PathFailure(`${label} is unsafe`, place.path);
    const text = (await readSeenFile(place.path, seen))?.toString('utf8');
    if (text === undefined) throw new Error(`${label} changed while it was read`);
    let record: T;
    try {
      record = parse(JSON.parse(text));
    } catch (cause) {
      throw new PathFailure(`${label} is invalid: ${errorMessage(cause)}`, place.path, { cause });
    }
    return new OpenJournal(place, parse, onDeviceOfToday(record, place.parentIdentity.device), text, identityOf(seen));
  }

  /** A journal that its caller has read, because its shape was not known before. */
  static of<T extends Identified>(
    place: JournalPlace,
    parse: (value: unknown) => T,
    { text, identity }: { text: string; identity: FileIdentity },
  ): OpenJournal<T> {
    const record = onDeviceOfToday(parse(JSON.parse(text)), place.parentIdentity.device);
    return new OpenJournal(place, parse, record, text, identity);
  }

  get record(): T {
    return this.#record;
  }

  /** To be asked before every change that the journal covers. */
  assertUnchanged(): Promise<void> {
    return assertJournalUnchanged(this.place, this.#identity, this.#text);
  }

  async update(changes: Partial<T>): Promise<void> {
    const record = { ...this.#record, ...changes };
    const text = jsonLine(record);
    await this.assertUnchanged();
    await writeGuardedFile(this.place, idOf(record), text, this.#identity);
    this.#record = record;
    this.#text = text;
  }

  /** After a failure, which may have come in the midst of an update: makes the file say what `record` says. */
  async restore(): Promise<void> {
    this.#identity = await restoreJournalText(
      this.place,
      this.#identity,
      idOf(this.#record),
      this.#text,
      idParser(this.#parse),
    );
  }

  async remove(): Promise<void> {
    await this.assertUnchanged();
    await unlinkPinned(this.place, { path: this.place.path, identity: this.#identity, label: this.place.label });
  }
}
