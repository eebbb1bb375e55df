import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { git, repositoryWith } from '../../../coding/testing/repository.ts';

const TREE = 'repository/trees/one';
const AGENTS_FILES = [`${TREE}/app/AGENTS.md`, `${TREE}/AGENTS.md`, 'AGENTS.md'];

/** A note that lies in the home besides each `AGENTS.md`, and what a task in an untrusted folder is told to read then. */
export const NOTES: [note: string, told: string[]][] = [
  ['.claude/CLAUDE.md', AGENTS_FILES],
  ['.claude/AGENTS.md', [...AGENTS_FILES, '.claude/AGENTS.md']],
  ['repository/CLAUDE.md', AGENTS_FILES],
  [`${TREE}/app/src/CLAUDE.md`, AGENTS_FILES],
  [`${TREE}/app/CLAUDE.md`, []],
  [`${TREE}/.claude/CLAUDE.md`, [`${TREE}/.claude/CLAUDE.md`]],
  ['repository/CLAUDE.local.md', ['repository/CLAUDE.local.md']],
  ['CLAUDE.md', ['CLAUDE.md']],
];

/** Gives a folder of a worktree that lies in its main checkout, with an `AGENTS.md` in each folder above. */
export function folderWithNotes(note: string): string {
  const repository = repositoryWith(homedir(), { 'AGENTS.md': 'Mind the tides.' });
  git(repository, 'worktree', 'add', 'trees/one');
  const files = ['AGENTS.md', `${TREE}/app/AGENTS.md`, note];
  writeFiles(homedir(), Object.fromEntries(files.map((file) => [file, 'Mind the moon.'])));
  return join(homedir(), TREE, 'app');
}
