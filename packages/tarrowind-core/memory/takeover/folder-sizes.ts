/** How much the agents have memorised, in files and in tokens. Nothing is read but sizes. */
import { lstat, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type {
  ArchiveSummary,
  ForeignMemoryRow,
  MemoryDirSummary,
} from '@tarrowind/shared/app-records/memory-takeover.ts';
import { INDEX_NAME, isMarkdown, listArchiveFolders, namesIn, statusOf } from './claude-folders.ts';
import { type ForeignHost, nativeMemoryFacts } from './facts.ts';

/** Claude Code loads no more of its index into a session. */
const SESSION_BYTES = 25_000;
/**
 * The measured folder itself is level 1, so files are found up to three folders below it.
 */
const MOST_LEVELS = 4;
/**
 * Counts matching files, not entries, and applies to each measured folder separately.
 */
const MOST_FILES = 5000;

/**
 * Estimates four bytes to a token and rounds up: 10 bytes give 3 tokens, 0 bytes give 0.
 */
const tokensIn = (bytes: number) => Math.ceil(bytes / 4);

export async function summarizeClaudeMemoryDir(memoryDir: string): Promise<MemoryDirSummary | null> {
  const index = await statusOf(join(memoryDir, INDEX_NAME));
  // Without an index the folder is not live, even if other Markdown files are still in it.
  if (!index) return null;
  const sizes: number[] = [];
  for (const name of await namesIn(memoryDir)) {
    // The index passes this test too, so it is part of the count and of the corpus. Hidden names
    // are skipped, and folders drop out at the next line.
    const status = isMarkdown(name) && !name.startsWith('.') ? await statusOf(join(memoryDir, name)) : undefined;
    if (status?.isFile()) sizes.push(status.size);
  }
  // The session figure stops at the limit while the corpus figure does not. An index of 40,000
  // bytes counts as 25,000 for the session, or 6,250 tokens, but as 10,000 tokens in the corpus.
  return {
    memoryDir,
    fileCount: sizes.length,
    approxSessionTokens: tokensIn(Math.min(index.size, SESSION_BYTES)),
    approxCorpusTokens: tokensIn(sizes.reduce((sum, size) => sum + size, 0)),
  };
}

export async function summarizeArchives(memoryDir: string): Promise<ArchiveSummary | null> {
  const archives = await listArchiveFolders(memoryDir);
  // The list is oldest first, so this is the newest archive. The number of files below covers all
  // archives, not just this one.
  const archiveDir = archives.at(-1);
  if (!archiveDir) return null;
  const names = await Promise.all(archives.map(namesIn));
  return { memoryDir, archiveDir, files: names.flat().filter(isMarkdown).length };
}

export async function measureForeignMemory(hostId: ForeignHost): Promise<ForeignMemoryRow> {
  const { localDirs } = nativeMemoryFacts[hostId];
  if (!localDirs) return { hostId, exists: false, fileCount: 0, approxTokens: null };
  // Cutting off the "~" leaves "/.codex/memories", which is then joined to the home folder.
  const found = await Promise.all(localDirs.map((path) => measureForeignMemoryDir(join(homedir(), path.slice(1)))));
  const exists = found.some((one) => one.exists);
  const fileCount = found.reduce((sum, one) => sum + one.fileCount, 0);
  const bytes = found.reduce((sum, one) => sum + one.bytes, 0);
  // Nobody knows how much of its items Antigravity loads into a session.
  return { hostId, exists, fileCount, approxTokens: hostId === 'antigravity' ? null : tokensIn(bytes) };
}

async function measureForeignMemoryDir(top: string): Promise<{ exists: boolean; fileCount: number; bytes: number }> {
  // A link is not followed here, so a linked folder counts as absent.
  const exists = !!(await lstat(top).catch(() => undefined))?.isDirectory();
  const measure = { exists, fileCount: 0, bytes: 0 };

  async function walk(folder: string, level: number): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      // The count is shared by all levels, so once it is reached the outer loops stop at their
      // next entry too.
      if (measure.fileCount === MOST_FILES) return;
      const path = join(folder, entry.name);
      // A link is not a directory entry, so the walk cannot leave the folder or run in circles.
      if (entry.isDirectory() && level < MOST_LEVELS) await walk(path, level + 1);
      if (!entry.isFile() || !/\.(md|json)$/.test(entry.name)) continue;
      measure.fileCount += 1;
      // A file that vanishes between listing and measuring still counts as a file, with no bytes.
      measure.bytes += (await statusOf(path))?.size ?? 0;
    }
  }

  if (exists) await walk(top, 1);
  return measure;
}
