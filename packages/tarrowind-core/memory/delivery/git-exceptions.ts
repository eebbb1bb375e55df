/** Knows of exceptions such as `!.cursor/**` in a project's `.gitignore`, which count more than the exclude file. */
import { dirname, join } from 'node:path';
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
  // Each `.gitignore` from the file up to the top of the work tree.
  const filesFor = (path: string) =>
    foldersUpward(dirname(join(root, path)), (prefix + path).split('/').length).map((folder) =>
      join(folder, '.gitignore'),
    );
  const files = [...new Set(paths.flatMap(filesFor))];
  const rules = new Map(await Promise.all(files.map(async (file) => [file, await linesOf(file)] as const)));
  const asked = paths.filter((path) =>
    filesFor(path).some((file) => rules.get(file)?.some((line) => mayExcept(line, prefix + path))),
  );
  if (asked.length === 0) return [];

  const key = JSON.stringify([root, asked, ...rules]);
  const known = answers.get(key);
  if (known) return known;
  const { code, stdout } = await askGit(root, [...QUESTION, ...asked]);
  const lines = stdout.split('\n');
  // A Mac without Git has a program in its place that says nothing, ends with 1, and may open a dialog each time.
  const excepted = asked.filter((_, at) => !lines[at] || /\.gitignore"?:\d+:!/.test(lines[at]));
  return code === 0 || code === 1 ? answers.set(key, excepted) : excepted;
}

/** What can't be read may hold anything. */
async function linesOf(file: string): Promise<string[]> {
  const read = await readBoundedFileNoFollow(file, 2 ** 20);
  const text = read.kind === 'ok' ? read.text : read.kind === 'missing' ? '' : '!*';
  return text.split(/\r?\n/);
}

/** Compares what stands between the wildcards. A line that ends in "/" is for folders alone. */
export function mayExcept(line: string, path: string): boolean {
  const exception = line.trim();
  if (!exception.startsWith('!') || exception.endsWith('/')) return false;
  const parts = exception.toUpperCase().split(/^!|\[.*\]|[*?\\/]+/);
  const name = path.toUpperCase();
  return parts.every((part) => name.includes(part)) && name.endsWith(parts.at(-1) ?? '');
}
