/** Moves memory files aside, where the agent does not load them, and back. No text is ever replaced or lost. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ArchiveReceipt, RestoreReport } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { moveUnlessTaken } from '@tarrowind/shared/files/move-unless-taken.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { ARCHIVES_NAME, INDEX_NAME, isMarkdown, listArchiveFolders, namesIn } from './claude-folders.ts';
import { type FileVersion, makeFreshFolder, readMemoryFile } from './memory-files.ts';

/**
 * Moves the files that still are these versions. The index goes last, and not at all when a file has changed: while it
 * is there the folder counts as live, so the next takeover finishes what a kill or the agent came between.
 */
export async function archiveClaudeMemoryDir(memoryDir: string, versions: FileVersion[]): Promise<ArchiveReceipt> {
  const archiveDir = await makeFreshFolder(join(memoryDir, ARCHIVES_NAME), new Date().toISOString().slice(0, 10));
  const moved: string[] = [];
  let someChanged = false;
  for (const { name, sha256 } of versions.toSorted((a, b) => indexLast(a.name, b.name))) {
    const live = join(memoryDir, name);
    if ((name === INDEX_NAME && someChanged) || !(await linkStatus(live))) continue;
    if (await moveUnlessChanged(live, join(archiveDir, name), sha256)) moved.push(name);
    else someChanged = true;
  }
  return { archiveDir, moved, skippedLive: (await namesIn(memoryDir)).filter(isMarkdown).sort() };
}

/** Each name comes back from its newest archive, unless the agent has written a file of that name since. */
export async function restoreClaudeMemoryArchive(memoryDir: string): Promise<RestoreReport> {
  const archiveDirs = (await listArchiveFolders(memoryDir)).reverse();
  const report: RestoreReport = { restored: await restoreIndexes(memoryDir, archiveDirs), kept: [], archiveDirs };
  const handled = new Set<string>();
  for (const archive of archiveDirs) {
    for (const name of (await readdir(archive)).filter(isMarkdown)) {
      if (handled.has(name)) continue;
      handled.add(name);
      if (await moveBack(join(archive, name), join(memoryDir, name))) report.restored.push({ name, from: archive });
      else report.kept.push({ name, at: archive });
    }
  }
  return report;
}

/**
 * The agent begins a new index when it finds none, so the long one may be the older. The newest takes its old name, if
 * that is free, and the others come back beside it.
 */
async function restoreIndexes(memoryDir: string, archives: string[]): Promise<RestoreReport['restored']> {
  const restored: RestoreReport['restored'] = [];
  const names = await Promise.all(archives.map(namesIn));
  const otherNames = new Set(names.flat().filter((name) => name !== INDEX_NAME));
  for (const archive of archives.filter((_, at) => names[at]?.includes(INDEX_NAME))) {
    for (let turn = 1; ; turn++) {
      const name = turn === 1 ? INDEX_NAME : INDEX_NAME.replace('.', `-${turn}.`);
      if (otherNames.has(name) || !(await moveBack(join(archive, INDEX_NAME), join(memoryDir, name)))) continue;
      restored.push({ name, from: archive });
      break;
    }
  }
  return restored;
}

function indexLast(a: string, b: string): number {
  return Number(a === INDEX_NAME) - Number(b === INDEX_NAME);
}

async function moveUnlessChanged(live: string, archived: string, sha256: string): Promise<boolean> {
  if ((await digestOf(live)) !== sha256) return false;
  await rename(live, archived);
  // The agent may have written between the look and the move. A relative link leads nowhere from its new place.
  if (((await digestOf(archived)) ?? sha256) === sha256) return true;
  await moveUnlessTaken(archived, live);
  return false;
}

function digestOf(path: string): Promise<string | undefined> {
  return readMemoryFile(path).then(sha256Hex, () => undefined);
}

/** Tells whether the file is back. Its text may be there already: copied by hand, or by a restore that was killed. */
async function moveBack(archived: string, live: string): Promise<boolean> {
  if (await moveUnlessTaken(archived, live)) return true;
  // A link may lead to the archived file itself.
  const text = (await linkStatus(live))?.isFile() ? await digestOf(live) : undefined;
  if (!text || text !== (await digestOf(archived))) return false;
  await unlink(archived);
  return true;
}
