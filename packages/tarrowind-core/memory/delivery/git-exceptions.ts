/** Knows of exceptions such as `!.cursor/**` in a project's `.gitignore`, which count more than the exclude file. */
import { basename, dirname, join } from 'node:path';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { askGit } from '@tarrowind/shared/workspace/ask-git.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { KeptValues } from '../host-files/kept-values.ts';

/** The person's own ignore file for all projects is left out, for it counts less than the exclude file. */
const QUESTION = ['-c', 'core.excludesFile=', 'check-ignore', '--verbose', '--non-matching', '--no-index'];

const answers = new KeptValues<string[]>();

/**
 * Which files below the first root Git would see though the exclude file names them. It is asked once about the same lines,
 * and only if one of them may be an exception for such a file. Without an answer, that one counts.
 */
export async function exceptedPaths(
  { prefix, roots: [root = ''] }: { prefix: string; roots: string[] },
  paths: string[],
): Promise<string[]> {
  const rules = await Promise.all(
    paths.map((path) => linesOnTheWay(dirname(join(root, path)), (prefix + path).split('/').length)),
  );
  const asked = paths.filter((path, at) => {
    const lines = rules[at] ?? [];
    // The last line that fits decides, and a file's plain name fits.
    return lines.slice(lines.lastIndexOf(basename(path)) + 1).some((line) => mayExcept(line, prefix + path));
  });
  if (asked.length === 0) return [];

  const key = JSON.stringify([root, asked, rules]);
  const known = answers.get(key);
  if (known) return known;
  const { code, stdout } = await askGit(root, [...QUESTION, ...asked]);
  const lines = stdout.split('\n');
  // A Mac without Git has a program in its place that says nothing, ends with 1, and may open a dialog each time.
  const excepted = asked.filter((_, at) => !lines[at] || /\.gitignore"?:\d+:!/.test(lines[at]));
  return code === 0 || code === 1 ? answers.set(key, excepted) : excepted;
}

/** Of each `.gitignore` from the top of the work tree down to a folder. */
async function linesOnTheWay(folder: string, depth: number): Promise<string[]> {
  const files = foldersUpward(folder, depth).map((level) => join(level, '.gitignore'));
  const reads = await Promise.all(files.reverse().map((file) => readBoundedFileNoFollow(file, 2 ** 20)));
  // What can't be read may hold anything.
  const texts = reads.map((read) => (read.kind === 'ok' ? read.text : read.kind === 'missing' ? '' : '!*'));
  return texts.flatMap((text) => text.split(/\r?\n/));
}

/** Compares what stands between the wildcards. A line that ends in "/" is for folders alone. */
export function mayExcept(line: string, path: string): boolean {
  const exception = line.trim();
  if (!exception.startsWith('!') || exception.endsWith('/')) return false;
  const parts = exception.toUpperCase().split(/^!|\[.*\]|[*?\\/]+/);
  const name = path.toUpperCase();
  return parts.every((part) => name.includes(part)) && name.endsWith(parts.at(-1) ?? '');
}
