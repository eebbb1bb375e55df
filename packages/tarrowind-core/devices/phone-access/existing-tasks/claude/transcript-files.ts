/** Claude Code keeps a folder for each working folder, and in it a file of JSON lines for each session. */
import { lstat, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { jsonObjects, type Message } from '../../../../agent/cli/sessions/lines.ts';
import { existingTaskWindowMs, MAX_TASKS } from '../choose.ts';

const MAX_FOLDERS = 5000;
const MAX_FILES = 20_000;
const HEAD_BYTES = 64 * 1024;
const TAIL_BYTES = 512 * 1024;
/** So many looks at the disk wait at a time, which leaves room between them for a prompt's hook. */
const LOOKS_AT_ONCE = 128;
const EXTENSION = '.jsonl';

export interface TranscriptFile {
  path: string;
  size: number;
  mtimeMs: number;
}

export const sessionIdOf = ({ path }: TranscriptFile) => basename(path, EXTENSION);

/** A session that moved between folders has several files; the newest is the one that counts. */
export async function locateTranscript(sessionId: string): Promise<TranscriptFile | undefined> {
  if (!isUuid(sessionId)) return undefined;
  const folders = await projectFolders();
  return (await newestFirst(folders.map((folder) => join(folder, sessionId + EXTENSION))))[0];
}

/** Newest first. Those of sub-agents are left out. */
export async function recentTranscripts(now: number): Promise<TranscriptFile[]> {
  const paths: string[] = [];
  for (const folder of await projectFolders()) {
    const names = await readdir(folder).catch(() => []);
    const sessions = names.filter((name) => name.endsWith(EXTENSION) && !name.startsWith('agent-'));
    for (const name of sessions.slice(0, MAX_FILES - paths.length)) paths.push(join(folder, name));
    if (paths.length === MAX_FILES) break;
  }
  return (await newestFirst(paths, now - existingTaskWindowMs)).slice(0, MAX_TASKS);
}

/** Of a long transcript, only the whole lines of its head and of its tail. */
export async function readTranscriptRecords(transcript: TranscriptFile): Promise<Message[]> {
  const { path, size } = transcript;
  if (!/^[\w-]{1,128}$/.test(sessionIdOf(transcript))) return [];
  await using file = await openNoFollow(path);
  const linesAt = async (position: number, length: number) => {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
    return buffer.toString('utf8', 0, bytesRead).split('\n');
  };
  const lines =
    size <= HEAD_BYTES + TAIL_BYTES
      ? await linesAt(0, size)
      : (await linesAt(0, HEAD_BYTES)).slice(0, -1).concat((await linesAt(size - TAIL_BYTES, TAIL_BYTES)).slice(1));
  const records: Message[] = [];
  lines.forEach(jsonObjects((record) => records.push(record)));
  return records;
}

async function projectFolders(): Promise<string[]> {
  const projects = join(homedir(), '.claude', 'projects');
  const entries = await readdir(projects, { withFileTypes: true }).catch(() => []);
  return entries.slice(0, MAX_FOLDERS).flatMap((entry) => (entry.isDirectory() ? join(projects, entry.name) : []));
}

/** The regular files among the paths that have changed since then. */
async function newestFirst(paths: string[], sinceMs = 0): Promise<TranscriptFile[]> {
  const files: TranscriptFile[] = [];
  const look = async (path: string) => {
    const status = await lstat(path).catch(() => undefined);
    if (status?.isFile() && status.mtimeMs >= sinceMs) files.push({ path, size: status.size, mtimeMs: status.mtimeMs });
  };
  for (let from = 0; from < paths.length; from += LOOKS_AT_ONCE) {
    await Promise.all(paths.slice(from, from + LOOKS_AT_ONCE).map(look));
  }
  return files.sort((a, b) => b.mtimeMs - a.mtimeMs);
}
