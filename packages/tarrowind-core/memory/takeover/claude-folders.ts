/** Where Claude Code keeps each project's memory, and where a takeover puts it aside. What cannot be read is absent. */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ClaudeMemoryScan } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';

export const INDEX_NAME = 'MEMORY.md';
export const ARCHIVES_NAME = '.archived';

/**
 * A folder that is missing or cannot be read looks the same as an empty one, so callers loop over
 * nothing instead of failing.
 */
export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);
/**
 * Follows links, so a link reports on its target, and one that leads nowhere gives undefined.
 */
export const statusOf = (path: string) => stat(path).catch(() => undefined);
export const isMarkdown = (name: string) => name.endsWith('.md');

/** A folder can be both live and archived. */
export async function scanClaudeMemoryDirs(): Promise<ClaudeMemoryScan> {
  const projects = join(homedir(), '.claude', 'projects');
  const scan: ClaudeMemoryScan = { liveDirs: [], archivedDirs: [] };
  for (const project of await namesIn(projects)) {
    const memoryDir = join(projects, project, 'memory');
    // The two questions do not depend on each other, so they are asked together. Either, both or
    // neither may hold, and a project with neither goes into no list.
    const [index, archived] = await Promise.all([statusOf(join(memoryDir, INDEX_NAME)), hasArchivedMemory(memoryDir)]);
    if (index) scan.liveDirs.push(memoryDir);
    if (archived) scan.archivedDirs.push(memoryDir);
  }
  return scan;
}

async function hasArchivedMemory(memoryDir: string): Promise<boolean> {
  for (const archive of await listArchiveFolders(memoryDir)) {
    // An archive folder without entries does not count, so a folder that was made but never filled
    // does not make the project archived.
    if ((await namesIn(archive)).length > 0) return true;
  }
  return false;
}

/** Oldest first. They are named "<date>", then "<date>-2" and so on. */
export async function listArchiveFolders(memoryDir: string): Promise<string[]> {
  const archives = join(memoryDir, ARCHIVES_NAME);
  const folders: string[] = [];
  // Sorting in place is fine here, as the list was made for this call. The order matters to
  // callers: `summarizeArchives` takes the last one as the newest.
  for (const name of (await namesIn(archives)).sort(byAge)) {
    if ((await statusOf(join(archives, name)))?.isDirectory()) folders.push(join(archives, name));
  }
  return folders;
}

function byAge(a: string, b: string): number {
  const [first, second] = [placeOf(a), placeOf(b)];
  // The turns are compared as numbers, so "2026-01-05-10" comes after "2026-01-05-2", which plain
  // text order would reverse.
  return compareCodeUnits(first.date, second.date) || first.turn - second.turn;
}

function placeOf(name: string): { date: string; turn: number } {
  // "2026-01-05" gives turn 1 by default and "2026-01-05-2" gives turn 2. A name of another form
  // matches nothing, and is then placed by its whole text with turn 0.
  const [, date, turn = 1] = /^(\d{4}-\d\d-\d\d)(?:-(\d+))?$/.exec(name) ?? [];
  return date ? { date, turn: Number(turn) } : { date: name, turn: 0 };
}
