/**
 * Every text of a history holds a word that was never used before. The ledger knows where each was put and what the
 * user chose, and so can tell whether anything was lost, doubled or sent against their will.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { expect } from 'vitest';
import type { HostItem } from '../../host-files/host-items.ts';
import type { SyncScene } from '../sync-scene.ts';
import type { Machine } from './machine.ts';

export const INSTRUCTION_FILES = ['AGENTS.md', 'CLAUDE.md'] as const;
const IN_STEP = ['synced', 'created', 'updated', 'provenance'];

export function wordsIn(text: string): string[] {
  return text.match(/keep\d{4}/g) ?? [];
}

/** What one machine's files must hold, and what it must not send. */
interface Account {
  agentFiles: Record<string, string>;
  handLines: string[][];
  leftOut: Set<string>;
}

export class Ledger {
  readonly forgotten = new Set<string>();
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
  #words = 0;

  constructor(scene: SyncScene) {
    this.#scene = scene;
  }

  newWord(): string {
    return `keep${String(++this.#words).padStart(4, '0')}`;
  }

  leftOut(machine: Machine): Set<string> {
    return (this.#accounts.get(machine) as Account).leftOut;
  }

  /** After an agent or a person has written: from now on the files must stay so. */
  noteFiles(machine: Machine): void {
    const leftOut = this.#accounts.get(machine)?.leftOut ?? new Set();
    this.#accounts.set(machine, { agentFiles: machine.agentFiles(), handLines: handLines(machine), leftOut });
  }

  /** Holds after every step, however it ended. */
  async checkAlways(): Promise<void> {
    for (const [machine, { agentFiles, handLines: lines, leftOut }] of this.#accounts) {
      expect(machine.agentFiles(), `the agents' files on ${machine.name}`).toEqual(agentFiles);
      expect(handLines(machine), `the hand-written lines on ${machine.name}`).toEqual(lines);
      const unwanted = (word: string) => leftOut.has(word) || this.forgotten.has(word);
      const leaks = machine.sent.splice(0).filter((request) => wordsIn(request).some(unwanted));
      expect(leaks, `what ${machine.name} sent though it was left out or forgotten`).toEqual([]);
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
    const { items: picks } = await machine.computer.state();
    const suppressed = await standIn.read('suppressions');
    const questions = [...report.suggestions, ...(await standIn.read('suggestions'))];
    const isForgotten = ({ content_hash, item_key }: HostItem) =>
      suppressed.some((suppression) => suppression.content_hash === content_hash) ||
      questions.some((asked) => asked.reason === 'suppressed_changed' && asked.item_key === item_key);

    for (const item of items) {
      const [word = ''] = wordsIn(item.body);
      const homes = live.filter(({ kind, body }) => kind === item.kind && body.includes(word));
      if (homes.length > 1) {
        expect(this.copied, `${word} is in ${homes.map(({ path }) => path).join(' and ')}`).toContain(word);
        this.doubled.add(word);
      }
      if (homes.length > 0 || picks[item.item_key] === 'exclude' || isForgotten(item)) continue;
      const row = rowOf(report, item);
      // The edition does not list skills: one that the other computer has replaced lies in an earlier version.
      if (item.kind === 'skill' && this.stored.get(row?.document_id ?? '')?.has(word)) continue;
      const explained =
        row && (!IN_STEP.includes(row.state) || 'reason' in row || ('agents_disagree' in row && row.agents_disagree));
      const lost = `${word} (${item.item_key} on ${machine.name}) is in no document, and its row is ${JSON.stringify(row)}`;
      expect(explained, lost).toBe(true);
    }
  }
}

function rowOf({ notes, plans, skills }: FerylSyncReport, { item_key }: HostItem) {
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
