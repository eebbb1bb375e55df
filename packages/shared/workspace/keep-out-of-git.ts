/** What the app keeps in a project's `.vextal` is for this computer alone, and `git add .` would publish it. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../failures/failure.ts';
import { projectFailures } from '../failures/projects.ts';
import { linkStatus } from '../files/link-status.ts';
import { replaceFile } from '../files/writing/replace-file.ts';

const IGNORED = [
  // The link. Colleagues who have one of their own could no longer pull.
  '/config.json',
  // Memory sync's state, its lock, what is kept aside or half written, and the copies that a cloud makes of them.
  '/feryl-agents*',
  // Such a copy of what Claude Code reads. The file itself is also in the repository's exclude file.
  '/agent-memory*',
];

/** A clone can bring files of any size, and reading a huge one would halt the app. No person writes that much there. */
export const MAX_FILE_BYTES = 64 * 1024;

/** Leaves what people keep there themselves to Git, their own `.gitignore` included. */
export async function keepOutOfGit(folder: string): Promise<void> {
  const path = join(folder, '.gitignore');
  const status = await linkStatus(path);
  if (!status) return replaceFile(path, `${[...IGNORED, '/.gitignore'].join('\n')}\n`);
  // What a link leads to is not for the repository, and Git would not follow it.
  if (!status.isFile() || status.size > MAX_FILE_BYTES) {
    throw new Failure(projectFailures.ignoreFileBlocked, `Refusing to replace ${path}`);
  }
  const present = await readFile(path);
  const known = present.toString().split(/\r?\n/);
  const missing = IGNORED.filter((pattern) => !known.includes(pattern));
  if (missing.length === 0) return;
  const gap = present.at(-1) === 0x0a ? '' : '\n';
  await replaceFile(path, [present, Buffer.from(`${gap}${missing.join('\n')}\n`)]);
}
