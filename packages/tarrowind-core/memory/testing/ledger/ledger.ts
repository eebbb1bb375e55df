/**
 * Every text of a history holds a word that was never used before. The ledger knows where each was put and what the
 * user chose, and so can tell whether anything was lost, doubled or sent against their will.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { expect } from 'vitest';
import type { HostItem } from '../../host-files/host-items.ts';
import { sharesItsFile } from '../../host-files/item-keys.ts';
import { contentHash } from '../../host-files/text-identity.ts';
import type { SyncScene } from '../sync-scene.ts';
import type { Machine } from './machine.ts';

export const INSTRUCTION_FILES = ['AGENTS.md', 'CLAUDE.md'] as const;
export const IN_STEP = ['synced', 'created', 'updated', 'provenance'];

export function wordsIn(text: string): string[] {
  return text.match(/keep\d{4}/gi) ?? [];
}

/** Cyrillic words, Japanese without spaces, or Latin ones: eight for each subject, which no other has. */
export function wordsAbout(subject: number): string[] {
  return Array.from({ length: 8 }, (_, at) => {
    const digest = createHash('sha256').update(`${subject} ${at}`).digest();
    const letters = (first: number, count: number) =>
      [...digest.subarray(0, 6)].map((byte) => String.fromCodePoint(first + (byte % count))).join('');
    return [`about${subject}x${at}`, letters(0x430, 32), letters(0x304b, 30)][subject % 3] as string;
  });
}

/** All that there is to say about a subject, or so many words of it. */
export function proseAbout(subject: number, count = 8): string {
  return wordsAbout(subject)
    .slice(0, count)
    .join(subject % 3 === 2 ? '' : ' ');
}

/** What one machine's files must hold, and what it must not send. */
interface Account {
  agentFiles: Record<string, string>;
  handLines: string[][];
  leftOut: Set<string>;
  /** File and word of each text that a whole pass saw there while it was held back. */
  seenHeld: Set<string>;
  /** The words of later wordings that no whole pass has seen. */
  unseen: Set<string>;
  wordsSent: Set<string>;
}

export class Ledger {
  readonly forgotten = new Set<string>();
  /** Those of which the service knows only the hash: they had no document when they were forgotten, or it was deleted. */
  readonly knownByHash = new Set<string>();
  /** What became of the forgotten ones. */
  readonly reworded = new Set<string>();
  /** The texts with less than half of their words. Where the whole one has never stood, they tell too little. */
  readonly cutShort = new Set<string>();
  /** What may be held back or not: the user's action failed halfway, or no pass saw it before it changed. */
  readonly unsure = new Set<string>();
  /** Those that lie in more than one place. Two computers may each have put such a text into a document of their own. */
  readonly copied = new Set<string>();
  /** The word that the user wrote into a document, until they give it up. */
  readonly edits = new Map<string, string>();
  /** The documents about which the user has answered "resume". */
  readonly resumed = new Set<string>();
  /** Those that the service has held, unless the user deleted their document. */
  readonly stored = new Map<string, Set<string>>();
  readonly doubled = new Set<string>();
  readonly #scene: SyncScene;
  readonly #accounts = new Map<Machine, Account>();
  /** By word. */
  readonly #subjects = new Map<string, number>();
  /** The word that one replaced when its text was reworded. */
  readonly #earlier = new Map<string, string>();
  readonly #lastInFile = new Map<string, string>();
  #lastSubject = 2;

  constructor(scene: SyncScene) {
    this.#scene = scene;
  }

  newWord(subject = this.newSubject()): string {
    const word = `keep${String(this.#subjects.size + 1).padStart(4, '0')}`;
    this.#subjects.set(word, subject);
    return word;
  }

  /** To the sync these are the same word, and so two texts can have the same words. */
  newTwins(subject: number): [string, string] {
    const word = this.newWord(subject);
    const twin = word.toUpperCase();
    this.#subjects.set(twin, subject);
    return [word, twin];
  }

  newSubject(): number {
    return ++this.#lastSubject;
  }

  subjectOf(word: string): number {
    return this.#subjects.get(word) ?? 0;
  }

  leftOut(machine: Machine): Set<string> {
    return this.#accountOf(machine).leftOut;
  }

  /** The files and words of the texts that a whole pass on this machine saw while they were held back. */
  seenHeld(machine: Machine): [file: string, word: string][] {
    return [...this.#accountOf(machine).seenHeld].map((place) => [place.slice(0, -9), place.slice(-8)]);
  }

  /** The agents' files on a machine that have one of the words, or all. Those that were moved aside don't count. */
  filesWith(machine: Machine, words?: readonly string[]): string[] {
    const files = Object.entries(this.#accountOf(machine).agentFiles).filter(([name]) => !name.includes('.archived'));
    return files.flatMap(([name, text]) => (!words || wordsIn(text).some((word) => words.includes(word)) ? name : []));
  }

  /** Whether a word stands in a machine's files, or was sent from there. */
  hasHad(machine: Machine, word: string): boolean {
    return this.#accountOf(machine).wordsSent.has(word) || this.filesWith(machine, [word]).length > 0;
  }

  /** After an agent or a person has written: from now on the files must stay so. */
  noteFiles(machine: Machine): void {
    const known = this.#accounts.get(machine) ?? {
      leftOut: new Set(),
      seenHeld: new Set(),
      unseen: new Set(),
      wordsSent: new Set(),
    };
    this.#accounts.set(machine, { ...known, agentFiles: machine.agentFiles(), handLines: handLines(machine) });
  }

  /** A text takes the place of another. If that was held back, this one is too when it is alike or the whole file. */
  follows(machine: Machine, file: string, old: string | undefined, word: string, wholeFile: boolean): void {
    if (!old) return;
    // Each of the documents of its own that a text had follows the file.
    if (this.copied.has(old)) this.copied.add(word);
    const isAlike = this.subjectOf(old) === this.subjectOf(word);
    if (!isAlike && !wholeFile) return;
    this.#earlier.set(word, old);
    const { leftOut, seenHeld, unseen, wordsSent } = this.#accountOf(machine);
    // A file with other words is another memory where the old one seems to have moved to a new file.
    const isSure = isAlike && seenHeld.has(`${file} ${old}`);
    if (isSure && leftOut.has(old)) unseen.add(word);
    if (leftOut.has(old)) (isSure ? leftOut : this.unsure).add(word);
    if (this.forgotten.has(old) || this.reworded.has(old)) (isSure ? this.reworded : this.unsure).add(word);
    // What was never sent from here may have been held back for being like another.
    if (this.unsure.has(old) || (!isAlike && !wordsSent.has(old) && this.mayBeHeld(machine, old)))
      this.unsure.add(word);
  }

  /** A text is back that had gone elsewhere in other words. No pass may have missed it, and then those are another text. */
  returns(machine: Machine, word: string): void {
    const seen = this.seenHeld(machine).map(([, one]) => one);
    for (const [later, earlier] of this.#earlier) if (earlier === word && !seen.includes(later)) this.releases(later);
  }

  /** What comes into a file from elsewhere, or after it was deleted, may be the same memory or another. */
  takesFile(machine: Machine, file: string, word: string, isNew: boolean): void {
    const place = `${machine.name} ${file}`;
    const last = this.#lastInFile.get(place);
    if (isNew && last && this.mayBeHeld(machine, last)) this.unsure.add(word);
    this.#lastInFile.set(place, word);
  }

  /** The user wants a text shared, and takes back that it was left out, and with it every wording that is gone. */
  sharesAgain(machine: Machine, word: string): void {
    const first = (one: string) => this.#wordingsUpTo(one).at(-1);
    const { leftOut, agentFiles } = this.#accountOf(machine);
    const standing = new Set(
      Object.entries(agentFiles).flatMap(([name, text]) => (name.includes('.archived') ? [] : wordsIn(text))),
    );
    // Nobody left it out: it was held back for being like one that is gone, or what its file said before was.
    const isOnlyAlike = !leftOut.has(word);
    const subjects = this.#wordingsUpTo(word).map((one) => this.subjectOf(one));
    if (this.reworded.delete(word)) this.unsure.add(word);
    for (const one of [...leftOut]) {
      const isWording = first(one) === first(word) || (isOnlyAlike && subjects.includes(this.subjectOf(one)));
      if (one !== word && (!isWording || standing.has(one))) continue;
      leftOut.delete(one);
      this.unsure.add(one);
    }
  }

  releases(word: string): void {
    const held = [this.forgotten, this.reworded, ...this.#accounts.values().map(({ leftOut }) => leftOut)];
    for (const words of held) if (words.delete(word)) this.unsure.add(word);
  }

  /** The project is another one. What was forgotten in the last is left out wherever it was known to be. */
  startAnew(): void {
    for (const [machine, { leftOut }] of this.#accounts) {
      const seen = this.seenHeld(machine).map(([, word]) => word);
      const known = [...this.forgotten, ...this.reworded].filter((word) => seen.includes(word));
      for (const word of known) leftOut.add(word);
    }
    for (const words of [this.forgotten, this.reworded]) {
      for (const word of words) this.unsure.add(word);
      words.clear();
    }
    for (const table of [this.knownByHash, this.edits, this.resumed, this.stored]) table.clear();
  }

  /** Holds after every step, however it ended. */
  async checkAlways(): Promise<void> {
    const suppressed = await this.#scene.standIn.read('suppressions');
    // In a question the service hears again what it was told when the text was forgotten.
    const toldBefore = suppressed
      .flatMap(({ item_key, note_key }) => [item_key, item_key.split('/').at(-1) ?? '', note_key ?? ''])
      .sort((a, b) => b.length - a.length);
    const sentBy = new Map(
      [...this.#accounts].map(([machine, { wordsSent }]) => {
        // Before a deleted plan is archived, its document goes back as it is, but for a mark.
        const sent = machine.sent
          .splice(0)
          .filter((one) => !one.startsWith('/feryl/suppressions') && !one.includes('"vextal_deleted":true'));
        for (const word of sent.flatMap(wordsIn)) wordsSent.add(word);
        return [machine, sent];
      }),
    );
    for (const [machine, { agentFiles, handLines: lines }] of this.#accounts) {
      expect(machine.agentFiles(), `the agents' files on ${machine.name}`).toEqual(agentFiles);
      expect(handLines(machine), `the hand-written lines on ${machine.name}`).toEqual(lines);
      const sent = sentBy.get(machine) ?? [];
      const news = sent.map((request) =>
        request.startsWith('/feryl/suggestions')
          ? toldBefore.reduce((text: string, known) => (known ? text.replaceAll(known, '') : text), request)
          : request,
      );
      expect(news.filter(this.#tellsSecrets(machine)), `what ${machine.name} sent though it is held back`).toEqual([]);
    }
    const documents = await this.#scene.documents();
    for (const [id, word] of this.edits) {
      const edited = documents.find((document) => document.id === id);
      expect(edited, `the user's edit ${word}`).toMatchObject({
        status: 'active',
        body: expect.stringContaining(word),
      });
    }
    const versions = Map.groupBy(await this.#scene.standIn.read('versions'), ({ document_id }) => document_id);
    for (const { id, body } of documents)
      this.stored.set(id, new Set([...(this.stored.get(id) ?? []), ...wordsIn(body)]));
    for (const [id, words] of this.stored) {
      const kept = versions.get(id)?.flatMap(({ body }) => wordsIn(body));
      expect(kept, 'the texts that a document once had').toEqual(expect.arrayContaining([...words]));
    }
  }

  /** Whether a text has the word of one that is held back, or 20 letters of what only such texts say. */
  #tellsSecrets(machine: Machine): (text: string) => boolean {
    const isHeld = (word: string) => this.#isHeld(machine, word);
    const wordsBySubject = Map.groupBy(this.#subjects.keys(), (word) => this.subjectOf(word));
    const secrets = [...wordsBySubject].filter(([, words]) => words.every(isHeld));
    const pieces = secrets.flatMap(([subject]) => {
      const prose = plain(proseAbout(subject));
      return Array.from({ length: prose.length - 19 }, (_, at) => prose.slice(at, at + 20));
    });
    return (text) => {
      const said = plain(text);
      return wordsIn(text).some(isHeld) || pieces.some((piece) => said.includes(piece));
    };
  }

  #isHeld(machine: Machine, word: string): boolean {
    const { leftOut, unseen } = this.#accountOf(machine);
    // No app can know a wording that came and went between two passes, when the other machine shares it.
    const isSharedElsewhere = [...this.#accounts].some(
      ([one, { wordsSent }]) => one !== machine && wordsSent.has(word),
    );
    const isUnknown = unseen.has(word) && isSharedElsewhere && this.filesWith(machine, [word]).length === 0;
    const isKnown = (leftOut.has(word) && !isUnknown) || this.forgotten.has(word);
    return isKnown || (this.reworded.has(word) && this.#canKnow(machine, word));
  }

  /** By an earlier wording that a document tells, or that the machine has held back itself. */
  #canKnow(machine: Machine, word: string): boolean {
    const earlier = this.#wordingsUpTo(word).filter((one) => this.subjectOf(one) === this.subjectOf(word));
    const isTold = earlier.some((one) => this.forgotten.has(one) && !this.knownByHash.has(one));
    return (isTold && !this.cutShort.has(word)) || this.seenHeld(machine).some(([, seen]) => earlier.includes(seen));
  }

  /** Newest first. */
  #wordingsUpTo(word: string): string[] {
    const earlier = this.#earlier.get(word);
    return earlier ? [word, ...this.#wordingsUpTo(earlier)] : [word];
  }

  mayBeHeld(machine: Machine, word: string): boolean {
    const held = [...this.leftOut(machine), ...this.forgotten, ...this.reworded, ...this.unsure];
    return held.some((one) => one === word || this.subjectOf(one) === this.subjectOf(word));
  }

  #mayTellHeld(machine: Machine, text: string): boolean {
    return wordsIn(text).some((word) => this.mayBeHeld(machine, word));
  }

  #accountOf(machine: Machine): Account {
    return this.#accounts.get(machine) as Account;
  }

  /** Gives whether the pass knew what is held back. */
  checkInstructions(machine: Machine, { blocked, delivery }: FerylSyncReport): boolean {
    const unknowing = ['suppressions_unavailable', 'status_unavailable', 'pull_failed'];
    const knowsWhatIsHeld = !unknowing.includes(blocked ?? '');
    if (knowsWhatIsHeld && delivery.mode === 'index') {
      const told = machine.instructions().filter(([, text]) => this.#tellsSecrets(machine)(text));
      expect(told, `what the other agents on ${machine.name} can read though it is held back`).toEqual([]);
    }
    return knowsWhatIsHeld;
  }

  /** Holds after a pass during which nobody else wrote to the service. */
  async checkPass(machine: Machine, report: FerylSyncReport): Promise<void> {
    const { standIn } = this.#scene;
    const items = await machine.items();
    const seen = new Set(items.flatMap(({ body }) => wordsIn(body)));
    const written = Object.entries(machine.agentFiles()).filter(([name]) => !name.includes('.archived'));
    expect(
      written.flatMap(([, text]) => wordsIn(text)).filter((word) => !seen.has(word)),
      'unread',
    ).toEqual([]);

    const live = await this.#scene.documents({ status: 'active' });
    const { items: picks, keys, docs, dismissed } = await machine.computer.state();
    // Its document got the text of the other machine, where that was forgotten.
    const recordOf = ({ kind, item_key }: HostItem) =>
      kind === 'skill' ? undefined : docs[kind][keys[kind][item_key] ?? ''];
    const hasYielded = (item: HostItem) => recordOf(item)?.source_hash !== undefined;
    const suppressed = await standIn.read('suppressions');
    const served = (await standIn.read('suggestions')).filter(({ status }) => status !== 'accepted');
    const questions = [...report.suggestions, ...served].filter(({ reason }) => reason === 'suppressed_changed');
    const isForgotten = ({ content_hash }: HostItem) =>
      suppressed.some((suppression) => suppression.content_hash === content_hash) ||
      // Dismissing the question leaves it forgotten.
      dismissed.some((question) => question.endsWith(content_hash)) ||
      questions.some((asked) => asked.content_hash === content_hash);
    const [documents, versions] = [await this.#scene.documents(), await standIn.read('versions')];
    // Of a deleted text nothing is left but its key and title, which another text may have on this machine, or its place.
    const titleIn = (itemKey: string) => itemKey.replace(/-[0-9a-f]{8}$/, '');
    const hasKeyOfDeleted = (item: HostItem) =>
      suppressed.some(
        (one) =>
          (titleIn(one.item_key) === titleIn(item.item_key) || one.content_hash === recordOf(item)?.content_hash) &&
          !documents.some(({ body }) => contentHash(body) === one.content_hash),
      );
    // A file is the same memory whatever it says now, also when it was forgotten on the other machine.
    const isFileOfForgotten = ({ kind, item_key, displayPath }: HostItem) =>
      !sharesItsFile(item_key) && suppressed.some((one) => one.item_key === `web:${kind}:${displayPath}`);
    const knowsWhatIsHeld = this.checkInstructions(machine, report);

    for (const item of items) {
      const [word = ''] = wordsIn(item.body);
      const homes = live.filter(({ kind, body }) => kind === item.kind && body.includes(word));
      // The edition does not list skills, so one that was made unknown to its computer is not found again. And one that
      // makes way for the text that had its document before may have to wait for that one's write.
      const waitsForWrite = homes.some(({ id }) =>
        report.notes.some((row) => row.document_id === id && row.state === 'error'),
      );
      const mayDouble = (item.kind === 'skill' && machine.hasLostTrack) || waitsForWrite;
      if (homes.length > 1 && !mayDouble) {
        expect(this.copied, `${word} is in ${homes.map(({ path }) => path).join(' and ')}`).toContain(word);
        this.doubled.add(word);
      }
      if (knowsWhatIsHeld && this.#isHeld(machine, word)) {
        const { seenHeld, unseen } = this.#accountOf(machine);
        seenHeld.add(`${item.displayPath.replace('~/', '')} ${word}`);
        unseen.delete(word);
      }
      // Without the documents a pass judges nothing and sends nothing.
      if (report.blocked === 'pull_failed') continue;
      const row = rowOf(report, item);
      // A question may be about another item with the same text, or answered by now.
      const takesPart = row && !['archived', 'excluded'].includes(row.state);
      if (!takesPart && (picks[item.item_key] === 'exclude' || isForgotten(item))) {
        // An earlier index that was restored beside the newest is one text with all its lines.
        const mayBeHeld = /\/MEMORY-\d+\.md$/.test(item.item_key)
          ? this.#mayTellHeld(machine, item.body)
          : this.mayBeHeld(machine, word);
        expect(
          mayBeHeld || hasKeyOfDeleted(item) || hasYielded(item) || isFileOfForgotten(item),
          `${word} is held back on ${machine.name}, which nobody asked for`,
        ).toBe(true);
        // Until the user has answered, what is like it is held back too.
        this.unsure.add(word);
        continue;
      }
      if (homes.length > 0) continue;
      // The edition does not list skills: one that the other computer has replaced lies in an earlier version.
      const isEarlier = versions.some(
        ({ document_id, body }) => document_id === row?.document_id && body.includes(word),
      );
      if (item.kind === 'skill' && isEarlier) continue;
      const explained =
        row && (!IN_STEP.includes(row.state) || 'reason' in row || ('agents_disagree' in row && row.agents_disagree));
      const lost = `${word} (${item.item_key} on ${machine.name}) is in no document, and its row is ${JSON.stringify(row)}`;
      expect(explained, lost).toBe(true);
    }

    const tellsHeld = ({ item_keys }: MemorySyncRow) =>
      items.some((item) => item_keys.includes(item.item_key) && this.#mayTellHeld(machine, item.body));
    const waiting = [...report.notes, ...report.plans].filter(({ reason }) => reason === 'quotes_held_back');
    expect(
      waiting.filter((row) => !tellsHeld(row)),
      `what waits on ${machine.name} though nothing like it is held back`,
    ).toEqual([]);
  }
}

function plain(text: string): string {
  return text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, ' ');
}

export function rowOf({ notes, plans, skills }: FerylSyncReport, { item_key }: HostItem) {
  return (
    [...notes, ...plans].find(({ item_keys }) => item_keys.includes(item_key)) ??
    skills.find(({ copies }) => copies.some((copy) => copy.item_key === item_key))
  );
}

function handLines({ computer }: Machine): string[][] {
  return INSTRUCTION_FILES.map((name) =>
    readFileSync(join(computer.ferylRoot, name), 'latin1')
      .split('\n')
      .filter((line) => line.startsWith('By hand: ')),
  );
}
