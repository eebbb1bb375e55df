/** What agents and people do to the files of a machine. */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect } from 'vitest';
import { restoreClaudeMemoryArchive } from '../../takeover/archive.ts';
import { takeOverNativeMemoryDirs } from '../../takeover/takeover.ts';
import { MEMORY_FOLDER } from '../sync-scene.ts';
import { INSTRUCTION_FILES, proseAbout, wordsAbout, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import { checkedPass } from './passes.ts';
import type { Scene } from './scene.ts';
import { GROUPS, isSkill, put, rewordedIn, SLOTS, type Slot, slotAt, slotsOf, TOPICS } from './slots.ts';

/** Texts of one subject are alike; those of two are not. */
export function agentWrites({ dice, ledger }: Scene, machine: Machine): string {
  const slot = dice.any(slotsOf(machine)) as Slot;
  const subject = dice.oneIn(2) ? dice.below(3) : ledger.newSubject();
  const word = ledger.newWord(subject);
  const outline = slot.name.includes('plans') ? `\n\n## First${subject}\n\n## Second${subject}` : '';
  put(ledger, machine, slot, `${word} ${proseAbout(subject)}${outline}`, dice.oneOf(0, 30, 100_000));
  return `writes ${word} (subject ${subject}) to ${slot.name}`;
}

/**
 * The agent deletes a held-back text, and at once or later writes a long one into its file. That has most of the same
 * words among many others, and is no wording of it.
 */
export async function agentWritesAtLength(scene: Scene, machine: Machine): Promise<string> {
  const { dice, ledger } = scene;
  const shared = SLOTS.filter((slot) => slot.shared);
  const [file, old] =
    dice.any(ledger.seenHeld(machine).filter(([name]) => shared.some((slot) => slot.file === name))) ?? [];
  if (!file || !old) return 'has nothing long to write';
  const subject = ledger.subjectOf(old);
  const slots = shared.filter((slot) => slot.file === file);
  for (const slot of slots) {
    const [word] = wordsIn(slot.read(machine) ?? '');
    if (word && ledger.subjectOf(word) === subject) slot.write(machine, undefined, 0);
  }
  ledger.noteFiles(machine);
  const isLater = dice.oneIn(2);
  if (isLater) await checkedPass(scene, machine);

  const others = Array.from({ length: 24 }, () => ledger.newSubject()).filter((one) => one % 3 === subject % 3);
  const [ownWords, ...otherWords] = [subject, ...others].map(wordsAbout);
  const text = ownWords!.flatMap((word, at) => [...otherWords.map((words) => words[at]), ...(at < 6 ? [word] : [])]);
  const word = ledger.newWord(others[0]);
  const slot = dice.any(slots) as Slot;
  put(ledger, machine, slot, `${word} ${text.join(' ')}`, 0);
  await checkedPass(scene, machine);
  return `deletes what is like ${old}, and ${isLater ? 'later' : 'at once'} writes ${word} at length to ${slot.name}`;
}

export function agentChangesAWord({ dice, ledger }: Scene, machine: Machine): string {
  const slot = dice.any(slotsOf(machine).filter((one) => wordsIn(one.read(machine) ?? '').length > 0));
  if (!slot) return 'has nothing to reword';
  const [text, old, word] = rewordedIn(ledger, machine, slot);
  put(ledger, machine, slot, text, 0);
  return `changes ${old} to ${word} in ${slot.name}`;
}

/** And sometimes changes a word of it at once. */
export function agentRenames({ dice, ledger }: Scene, machine: Machine): string {
  const files = slotsOf(machine).filter(({ shared, read }) => !shared && wordsIn(read(machine) ?? '').length > 0);
  const slot = dice.any(files);
  if (!slot) return 'has nothing to rename';
  const name = `renamed-${ledger.newSubject()}`;
  const to = slotAt(slot.name.replace(/[^/]+?(\/SKILL\.md|(\.plan)?\.md)$/, (_, end) => name + end));
  const text = slot.read(machine) ?? '';
  const [newText, old, word] = dice.oneIn(2) ? rewordedIn(ledger, machine, slot) : [text];
  mkdirSync(dirname(machine.path(to.name)), { recursive: true });
  renameSync(machine.path(slot.name), machine.path(to.name));
  if (word || isSkill(to.name)) to.write(machine, newText, 0);
  // To the service a skill of another name is another one.
  if (isSkill(to.name)) for (const one of wordsIn(text)) ledger.copied.add(one);
  if (word) ledger.follows(machine, slot.file, old, word, true);
  ledger.noteFiles(machine);
  return `renames ${slot.name} to ${to.name}${word ? ` and changes ${old} to ${word}` : ''}`;
}

export function agentDeletes({ dice, ledger }: Scene, machine: Machine): string {
  const slot = dice.any(slotsOf(machine).filter((one) => one.read(machine)));
  slot?.write(machine, undefined, 0);
  ledger.noteFiles(machine);
  return `deletes ${slot?.name}`;
}

/** The agent learns what it knows already, here in another file or on the other machine. */
export function agentLearnsTheSame({ dice, ledger, machines }: Scene, machine: Machine): string {
  const teacher = dice.any(machines) as Machine;
  const from = dice.any(SLOTS.filter((slot) => wordsIn(slot.read(teacher) ?? '').length === 1));
  const text = from?.read(teacher) ?? '';
  const [word] = wordsIn(text);
  if (!from || !word) return 'learns nothing';
  const to = TOPICS.includes(from) ? (dice.any(TOPICS) as Slot) : from;
  to.write(machine, text, 0);
  ledger.copied.add(word);
  ledger.returns(machine, word);
  if (!to.shared) ledger.takesFile(machine, to.file, word, true);
  ledger.noteFiles(machine);
  return `copies ${word} to ${to.name}`;
}

/** In two agents or in one: the same words in another order, which to the user may be quite another text. */
export function agentsSayTheSame({ dice, ledger }: Scene, machine: Machine): string[] {
  // Where the title is no part of the text.
  const slots = [...TOPICS, ...GROUPS];
  const subject = ledger.newSubject();
  const [word, twin] = ledger.newTwins(subject);
  const words = wordsAbout(subject);
  for (const said of [
    [word, ...words],
    [...words.toReversed(), twin],
  ]) {
    const [slot] = slots.splice(dice.below(slots.length), 1);
    put(ledger, machine, slot as Slot, said.join(' '), 0);
  }
  // They become one note, but a checkout that sees only one of them may give that a document of its own.
  ledger.copied.add(word).add(twin);
  return [word, twin];
}

/** At any line, so inside our section too. */
export function handEdits({ dice, ledger }: Scene, machine: Machine): string {
  const path = join(machine.computer.ferylRoot, dice.oneOf(...INSTRUCTION_FILES));
  const lines = readFileSync(path, 'latin1').split('\n');
  const at = dice.below(lines.length);
  const text = lines.toSpliced(at, 0, `By hand: café ${ledger.newWord()}`).join('\n');
  const target = dice.oneOf(path, `${path}.saving`);
  writeFileSync(target, text, 'latin1');
  renameSync(target, path);
  ledger.noteFiles(machine);
  return `writes line ${at} of ${basename(path)} by hand`;
}

export async function takesOver(scene: Scene, machine: Machine): Promise<string> {
  const ingest = async () => ({ ok: true as const, summary: '' });
  const dirs = [machine.path(MEMORY_FOLDER)];
  await keepingEveryFile(scene, machine, () => takeOverNativeMemoryDirs({ dirs, ingest, log: machine.log }));
  const backups = Object.values(readFiles(machine.path('.config')));
  const archived = Object.entries(machine.agentFiles()).filter(([name]) => name.includes('.archived'));
  expect(
    archived.filter(([, text]) => !backups.includes(text)),
    'archived without a backup',
  ).toEqual([]);
  return 'takes over';
}

export async function restores(scene: Scene, machine: Machine): Promise<string> {
  const archived = Object.entries(machine.agentFiles()).filter(([name]) => name.includes('.archived'));
  for (const word of archived.flatMap(([, text]) => wordsIn(text))) scene.ledger.copied.add(word);
  await keepingEveryFile(scene, machine, () => restoreClaudeMemoryArchive(machine.path(MEMORY_FOLDER)));
  return 'restores';
}

/**
 * Live and archived files together stay what they were. A death between link and unlink may leave one in both, and an
 * earlier index comes back beside the newest.
 */
async function keepingEveryFile({ ledger }: Scene, machine: Machine, work: () => Promise<unknown>): Promise<void> {
  const nameOf = (path: string) => basename(path).replace(/^MEMORY-\d+/, 'MEMORY');
  const contents = () => new Set(Object.entries(machine.agentFiles()).map(([path, text]) => `${nameOf(path)} ${text}`));
  const before = contents();
  process.env.HOME = machine.computer.home;
  await work().catch(() => {});
  expect(contents(), 'live and archived files').toEqual(before);
  ledger.noteFiles(machine);
}
