/** What agents and people do to the files of a machine. */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect } from 'vitest';
import { restoreClaudeMemoryArchive } from '../../takeover/archive.ts';
import { takeOverNativeMemoryDirs } from '../../takeover/takeover.ts';
import { MEMORY_FOLDER } from '../sync-scene.ts';
import { INSTRUCTION_FILES, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import type { Scene } from './scene.ts';

/** Where an agent keeps one memory, plan or skill. Few, so that both machines often use the same. */
interface Slot {
  name: string;
  read(machine: Machine): string | undefined;
  /** Undefined deletes it. */
  write(machine: Machine, text: string | undefined, minutesAgo: number): void;
}

function fileSlot(name: string, head = ''): Slot {
  return {
    name,
    read: (machine) => textOf(machine, name)?.slice(head.length),
    write: (machine, text, age) => (text ? machine.computer.write(name, head + text, age) : machine.remove(name)),
  };
}

/** One of several in a file; an empty line parts them. */
function sharedSlot(file: string, title: string, headOf: (machine: Machine) => string): Slot {
  const parts = (machine: Machine) => textOf(machine, file)?.split('\n\n').filter(Boolean) ?? [];
  return {
    name: `${file} ${title}`,
    read: (machine) =>
      parts(machine)
        .find((part) => part.startsWith(headOf(machine)))
        ?.slice(headOf(machine).length),
    write(machine, text, age) {
      const others = parts(machine).filter((part) => !part.startsWith(headOf(machine)));
      machine.computer.write(file, [...others, ...(text ? [headOf(machine) + text] : [])].join('\n\n'), age);
    },
  };
}

const TOPICS = ['setup', 'test data', 'test data tips'].map((name) => fileSlot(`${MEMORY_FOLDER}/${name}.md`));
const SLOTS = [
  ...TOPICS,
  ...['Style', 'Release steps'].map((title) => sharedSlot(`${MEMORY_FOLDER}/MEMORY.md`, title, () => `- ${title} — `)),
  ...['Deploys', 'Test data'].map((title) =>
    sharedSlot(
      '.codex/memories/MEMORY.md',
      title,
      ({ computer }) => `# Task Group: ${title}\napplies_to: cwd=${computer.ferylRoot}\n`,
    ),
  ),
  ...['Implementation plan', 'Rollout'].map((title, at) =>
    fileSlot(`shop/.cursor/plans/p${at}.plan.md`, `# ${title}\n\n`),
  ),
  ...['.claude', '.agents'].map((folder) =>
    fileSlot(`${folder}/skills/deploy/SKILL.md`, '---\nname: deploy\ndescription: Deploys.\n---\n'),
  ),
];

/** Texts of one subject are alike; those of two are not. */
export function agentWrites({ dice, ledger }: Scene, machine: Machine): string {
  const slot = dice.any(SLOTS) as Slot;
  const [old] = wordsIn(slot.read(machine) ?? '');
  const subject = dice.below(3);
  const word = ledger.newWord();
  const prose = Array.from({ length: 8 }, (_, at) => `about${subject}x${at}`).join(' ');
  const outline = slot.name.includes('plans') ? `\n\n## First${subject}\n\n## Second${subject}` : '';
  slot.write(machine, `${prose} ${word}${outline}`, dice.oneOf(0, 30, 100_000));
  if (old && ledger.leftOut(machine).has(old)) ledger.leftOut(machine).add(word);
  ledger.noteFiles(machine);
  return `writes ${word} (subject ${subject}) to ${slot.name}`;
}

export function agentDeletes({ dice, ledger }: Scene, machine: Machine): string {
  const slot = dice.any(SLOTS.filter((one) => one.read(machine)));
  slot?.write(machine, undefined, 0);
  ledger.noteFiles(machine);
  return `deletes ${slot?.name}`;
}

/** The agent learns what it knows already, here in another file or on the other machine. */
export function agentLearnsTheSame({ dice, ledger, machines }: Scene, machine: Machine): string {
  const teacher = dice.any(machines) as Machine;
  const from = dice.any(SLOTS.filter((slot) => slot.read(teacher)));
  const text = from?.read(teacher) ?? '';
  const [word] = wordsIn(text);
  if (!from || !word || ledger.leftOut(machine).has(word)) return 'learns nothing';
  const to = TOPICS.includes(from) ? (dice.any(TOPICS) as Slot) : from;
  to.write(machine, text, 0);
  ledger.copied.add(word);
  ledger.noteFiles(machine);
  return `copies ${word} to ${to.name}`;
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
  // They may come back under names that the user has not left out, or has included since.
  for (const word of archived.flatMap(([, text]) => wordsIn(text))) {
    scene.ledger.leftOut(machine).delete(word);
    scene.ledger.copied.add(word);
  }
  await keepingEveryFile(scene, machine, () => restoreClaudeMemoryArchive(machine.path(MEMORY_FOLDER)));
  return 'restores';
}

/** Live and archived files together stay what they were. A death between link and unlink may leave one in both. */
async function keepingEveryFile({ ledger }: Scene, machine: Machine, work: () => Promise<unknown>): Promise<void> {
  const contents = () =>
    new Set(Object.entries(machine.agentFiles()).map(([name, text]) => `${basename(name)} ${text}`));
  const before = contents();
  process.env.HOME = machine.computer.home;
  await work().catch(() => {});
  expect(contents(), 'live and archived files').toEqual(before);
  ledger.noteFiles(machine);
}

function textOf(machine: Machine, name: string): string | undefined {
  return existsSync(machine.path(name)) ? readFileSync(machine.path(name), 'utf8') : undefined;
}
