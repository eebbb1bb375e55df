/** Knows of exceptions such as `!.cursor/**` in a project's `.gitignore`, which count more than the exclude file. */
import { basename, dirname, join } from 'node:path';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { askGit } from '@tarrowind/shared/workspace/ask-git.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { KeptValues } from '../host-files/kept-values.ts';

const MOST_BYTES = 2 ** 20;
/** In Git's words. It names the person's own file for all projects, which counts less, by its whole path. */
const EXCEPTION = /^(?!"?(?:\/|\w:)).*\.gitignore"?:\d+:!/;

const answers = new KeptValues<boolean>();

/**
 * Whether Git would see a file below the first root though the exclude file names it. It is asked once about the same lines,
 * and only if one of them may be an exception for that file. Without an answer, that one counts.
 */
export async function isExcepted(
  { roots: [root = ''], prefix }: { roots: string[]; prefix: string },
  path: string,
): Promise<boolean> {
  const lines = await linesOnTheWay(dirname(join(root, path)), (prefix + path).split('/').length);
  // The last line that fits decides, and a file's plain name fits.
  const last = lines.slice(lines.lastIndexOf(basename(path)) + 1);
  if (!last.some((line) => mayExcept(line, prefix + path))) return false;

  const question = JSON.stringify([root, path, lines]);
  const known = answers.get(question);
  if (known !== undefined) return known;
  const { code, stdout } = await askGit(root, ['check-ignore', '--verbose', '--non-matching', '--no-index', path]);
  // A Mac without Git has a program in its place that says nothing, ends with 1, and may open a dialog each time.
  const answer = stdout === '' || EXCEPTION.test(stdout);
  return code === 0 || code === 1 ? answers.set(question, answer) : answer;
}

/** Of each `.gitignore` from the top of the work tree down to a folder. */
async function linesOnTheWay(folder: string, depth: number): Promise<string[]> {
  const files = foldersUpward(folder, depth).map((level) => join(level, '.gitignore'));
  const reads = await Promise.all(files.reverse().map((file) => readBoundedFileNoFollow(file, MOST_BYTES)));
  // What can't be read may hold anything.
  const texts = reads.map((read) => (read.kind === 'ok' ? read.text : read.kind === 'missing' ? '' : '!*'));
  return texts.flatMap((text) => text.split('\n').map((line) => line.trim()));
}

/** Compares what stands between the wildcards. A line that ends in "/" is for folders alone. */
function mayExcept(line: string, path: string): boolean {
  if (!line.startsWith('!') || line.endsWith('/')) return false;
  const name = path.toLowerCase();
  const parts = line
    .slice(1)
    .toLowerCase()
    .split(/[*?\\/]+|\[.*/);
  return parts.every((part) => name.includes(part)) && name.endsWith(parts.at(-1) ?? '');
}
