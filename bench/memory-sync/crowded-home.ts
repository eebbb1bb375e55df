/** Homes with many items, of texts that no pass has seen. */
import { join } from 'node:path';
import { wordSource } from '@tarrowind/core/memory/consolidation/testing/items.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import {
  type Computer,
  type Files,
  lines,
  placeFiles,
  skillFile,
} from '@tarrowind/stand-ins/agents/homes/place-files.ts';

const source = wordSource(1);
/** Some 9 KB: 200 such files are within a reader's budget. */
export const WORDS_OF_A_FILE = 1200;
const MOST_FILES = 199;

export const words = (count: number) => source(count, 20_000);

/** Each of these answers the paths of the files that it wrote. */
export type Filling = (computer: Computer) => string[];

/** Claude Code's memories, plans and skills; what the readers' limits leave over are lines of its index. */
export function oneAgent(items: number): Filling {
  const each = Math.min(MOST_FILES, Math.floor(items / 4));
  return ({ home, root }) => [
    ...index(claudeMemoryFolder(home, root), items - 3 * each, () => `${words(3)} — ${words(12)}`),
    ...several(claudeMemoryFolder(home, root), each, memory),
    ...several(join(home, '.claude', 'plans'), each, plan),
    ...several(join(home, '.claude', 'skills'), each, skill),
  ];
}

export function fiveAgents(items: number): Filling {
  return ({ home, root }) => [
    ...several(claudeMemoryFolder(home, root), items / 5, memory),
    ...several(join(home, '.codex', 'skills'), items / 5, skill),
    ...several(join(root, '.cursor', 'plans'), items / 5, plan),
    ...several(join(home, '.gemini', 'antigravity', 'skills'), items / 5, skill),
    ...several(join(home, '.codeium', 'windsurf', 'memories'), items / 5, memory),
  ];
}

/** As many lines as an index has room for. */
export const fullIndex: Filling = ({ home, root }) =>
  index(claudeMemoryFolder(home, root), 10_000, () => `${newName().slice(0, 5)} ${newName().slice(0, 4)}`);

const newName = () => crypto.randomUUID().slice(0, 8);
const text = () => lines(`# ${words(4)}`, '', `## ${words(2)}`, '', words(WORDS_OF_A_FILE));
const memory = (name: string) => ({ [`${name}.md`]: lines('---', `name: ${words(4)}`, '---', text()) });
const plan = (name: string) => ({ [`${name}.plan.md`]: text() });
const skill = (name: string) => ({ [`${name}/SKILL.md`]: skillFile(name, words(12), text()) });

function index(folder: string, count: number, line: () => string): string[] {
  return place(folder, { 'MEMORY.md': Array.from({ length: count }, () => `- ${line()}\n`).join('') });
}

function several(folder: string, count: number, make: (name: string) => Files): string[] {
  return place(folder, Object.assign({}, ...Array.from({ length: count }, () => make(`n${newName()}`))));
}

function place(folder: string, files: Files): string[] {
  placeFiles(folder, files);
  return Object.keys(files).map((name) => join(folder, name));
}
