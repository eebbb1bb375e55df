import { isSameFile } from '@tarrowind/shared/files/link-status.ts';
import { FileRefusal } from './file-refusal.ts';
import { openInside, readOpened, walkInside } from './open-inside.ts';
import { LINKED_PROJECT_PATH, projectPath } from './project-path.ts';

const MAX_START_LINE = 100_000;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const PAGE_LINES = 120;
const PAGE_BYTES = 24_000;

const NOT_READABLE = 'Read a regular text file of at most 2 MiB that has no other links.';
const REFUSALS = { linked: LINKED_PROJECT_PATH, irregular: NOT_READABLE, hardLinked: NOT_READABLE };

export interface FilePage {
  path: string;
  startLine: number;
  content: string;
  totalLines: number;
  /** Null at the file's end. */
  nextLine: number | null;
}

export async function readProjectFilePage(projectRoot: string, path: string, startLine = 1): Promise<FilePage> {
  if (!Number.isInteger(startLine) || startLine < 1 || startLine > MAX_START_LINE) {
    throw new FileRefusal('Use a starting line from 1 to 100000.');
  }
  const lines = (await readSteadyText(await projectPath(projectRoot, path))).split('\n');
  const page: string[] = [];
  let bytes = 0;
  for (const line of lines.slice(startLine - 1, startLine - 1 + PAGE_LINES)) {
    bytes += Buffer.byteLength(line) + 1;
    if (bytes > PAGE_BYTES) break;
    page.push(line);
  }
  if (bytes > 0 && page.length === 0) throw new FileRefusal('This line exceeds the page limit.');
  const next = startLine + page.length;
  const totalLines = lines.length;
  return { path, startLine, content: page.join('\n'), totalLines, nextLine: next <= totalLines ? next : null };
}

async function readSteadyText({ root, path }: { root: string; path: string }): Promise<string> {
  await using file = await openInside(root, path, REFUSALS);
  if (file.size > MAX_FILE_BYTES) throw new FileRefusal(NOT_READABLE);
  const bytes = await readOpened(file);
  const now = await walkInside(root, path, LINKED_PROJECT_PATH);
  if (!bytes || !isSameFile(now, file.status) || now.size !== file.status.size || now.mtimeNs !== file.status.mtimeNs) {
    throw new FileRefusal('The file changed while it was read.');
  }
  if (bytes.includes(0)) throw new FileRefusal(NOT_READABLE);
  return bytes.toString('utf8');
}
