/** Where the agents of a machine keep their memories, plans and skills, and how one text there takes the place of another. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { MEMORY_FOLDER } from '../sync-scene.ts';
import { type Ledger, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';

/** Where an agent keeps one memory, plan or skill. Few, so that both machines often use the same. */
export interface Slot {
  name: string;
  /** Below the home. */
  file: string;
  /** Whether other memories are in the same file. */
  shared: boolean;
  read(machine: Machine): string | undefined;
  /** Undefined deletes it. */
  write(machine: Machine, text: string | undefined, minutesAgo: number): void;
}

function fileSlot(name: string, head = ''): Slot {
  return {
    name,
    file: name,
    shared: false,
    read: (machine) => textOf(machine, name)?.slice(head.length),
    write: (machine, text, age) => (text ? machine.computer.write(name, head + text, age) : machine.remove(name)),
  };
}

/** One of several in a file; an empty line parts them. A new one may come above the others. */
function sharedSlot(file: string, title: string, headOf: (machine: Machine) => string, start = headOf): Slot {
  const parts = (machine: Machine) => textOf(machine, file)?.split('\n\n').filter(Boolean) ?? [];
  return {
    name: `${file} ${title}`,
    file,
    shared: true,
    read: (machine) =>
      parts(machine)
        .find((part) => part.startsWith(start(machine)))
        ?.slice(headOf(machine).length),
    write(machine, text, age) {
      const all = parts(machine);
      const at = all.findIndex((part) => part.startsWith(start(machine)));
      const place = at >= 0 ? at : Number(wordsIn(text ?? '')[0]?.slice(-1)) % 2 ? 0 : all.length;
      machine.computer.write(
        file,
        all.toSpliced(place, at >= 0 ? 1 : 0, ...(text ? [headOf(machine) + text] : [])).join('\n\n'),
        age,
      );
    },
  };
}

const PLANS = 'shop/.cursor/plans';
const SKILLS = ['.claude/skills', '.agents/skills'];
export const TOPICS = ['setup', 'test data', 'test data tips'].map((name) => fileSlot(`${MEMORY_FOLDER}/${name}.md`));
const INDEX = `${MEMORY_FOLDER}/MEMORY.md`;
/** One applies to the other checkout too. */
export const GROUPS = ['Deploys', 'Test data', 'Выпуски', '設計'].map((title) =>
  sharedSlot('.codex/memories/MEMORY.md', title, (machine) => {
    const checkouts = title === 'Test data' ? ['shop', 'clone'] : ['shop'];
    return `# Task Group: ${title}\napplies_to: cwd=${checkouts.map((name) => machine.path(name)).join(', ')}\n`;
  }),
);
export const SLOTS = [
  ...TOPICS,
  ...['Style', 'Release steps', 'Стиль', '設計'].map((title) => sharedSlot(INDEX, title, () => `- ${title} — `)),
  sharedSlot(
    INDEX,
    'without a title',
    () => '- ',
    () => '- keep',
  ),
  ...GROUPS,
  ...['Implementation plan', 'Rollout'].map((title, at) => fileSlot(`${PLANS}/p${at}.plan.md`, `# ${title}\n\n`)),
  ...SKILLS.map((folder) => skillSlot(`${folder}/deploy/SKILL.md`)),
];

/** The files that were renamed too. */
export function slotsOf(machine: Machine): Slot[] {
  const renamed = [MEMORY_FOLDER, PLANS, ...SKILLS].flatMap((folder) =>
    Object.keys(machine.agentFiles()).filter((name) => name.startsWith(`${folder}/renamed`)),
  );
  return [...SLOTS, ...renamed.map(slotAt)];
}

export function slotAt(name: string): Slot {
  return isSkill(name) ? skillSlot(name) : fileSlot(name);
}

export function isSkill(name: string): boolean {
  return name.endsWith('/SKILL.md');
}

/** A skill has the name of its folder. */
function skillSlot(name: string): Slot {
  return fileSlot(name, `---\nname: ${basename(dirname(name))}\ndescription: Deploys.\n---\n`);
}

export function put(ledger: Ledger, machine: Machine, slot: Slot, text: string, minutesAgo: number): void {
  const [old] = wordsIn(slot.read(machine) ?? '');
  const [word = ''] = wordsIn(text);
  slot.write(machine, text, minutesAgo);
  if (!slot.shared) ledger.takesFile(machine, slot.file, word, old === undefined);
  ledger.follows(machine, slot.file, old, word, !slot.shared);
  ledger.noteFiles(machine);
}

export function rewordedIn(ledger: Ledger, machine: Machine, slot: Slot): [text: string, old: string, word: string] {
  const text = slot.read(machine) ?? '';
  const [old = ''] = wordsIn(text);
  const word = ledger.newWord(ledger.subjectOf(old));
  return [text.replace(old, word), old, word];
}

function textOf(machine: Machine, name: string): string | undefined {
  return existsSync(machine.path(name)) ? readFileSync(machine.path(name), 'utf8') : undefined;
}
