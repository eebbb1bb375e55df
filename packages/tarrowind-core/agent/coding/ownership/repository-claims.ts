/** Other agents' tools say in `.claude-agents`, in any worktree of a repository, which paths they are working on. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { FileRefusal } from '../../project-files/file-refusal.ts';
import { readGitOutput } from '../git.ts';
import { isClaimPattern, patternCovers } from './claim-pattern.ts';
import { EVERY_PATH } from './coding-claim.ts';

/**
 * Counts everything in the folder, not just the claims.
 */
const MAX_FOLDER_ENTRIES = 500;
const MAX_CLAIM_BYTES = 100_000;
const DEFAULT_MINUTES = 90;
const WORKTREE_RECORD = 'worktree ';

/** Fails when a live claim covers the path, and also when a claim cannot be understood. */
export async function checkRepositoryClaims(repository: string, path: string): Promise<void> {
  for (const worktree of await worktreesOf(repository)) {
    // A folder that cannot be read is refused like a claim that cannot be understood, rather than
    // taken as empty.
    for (const file of await claimFilesIn(join(worktree, '.claude-agents')).catch(needsReview)) {
      for (const pattern of await livePatternsOf(file)) {
        // Comes before the comparison, so an unsupported pattern in a live claim stops a change to
        // any path, even one it could not have meant.
        if (!isClaimPattern(pattern)) throw new FileRefusal('Repository ownership pattern needs review.');
        if (path === EVERY_PATH || patternCovers(pattern, path)) {
          throw new FileRefusal('Another agent owns this file. Review the repository claim first.');
        }
        await restWhenDue();
      }
    }
  }
}

/**
 * With `-z` each line ends in a null character, so a folder name may contain a line break. If both
 * forms fail the list is empty, and since git lists at least the main worktree, no record at all
 * means that the check failed.
 */
async function worktreesOf(repository: string): Promise<string[]> {
  const list = async (end: string, ...more: string[]) =>
    (await readGitOutput(repository, ['worktree', 'list', '--porcelain', ...more])).split(end);
  // Git knows `-z` since 2.36, and Ubuntu 22.04 has an older one.
  const lines = await list('\0', '-z').catch(() => list('\n').catch(() => []));
  const records = lines.filter((line) => line.startsWith(WORKTREE_RECORD));
  if (records.length === 0) throw new FileRefusal('Repository ownership could not be checked.');
  return records.map((record) => record.slice(WORKTREE_RECORD.length));
}

async function claimFilesIn(folder: string): Promise<string[]> {
  const status = await linkStatus(folder);
  if (!status) return [];
  // A link or a plain file in place of the folder is refused, as claims might be hidden behind it.
  const names = status.isDirectory() ? await readdir(folder) : needsReview();
  if (names.length > MAX_FOLDER_ENTRIES) needsReview();
  return names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name));
}

async function livePatternsOf(path: string): Promise<string[]> {
  const file = await readBoundedFileNoFollow(path, MAX_CLAIM_BYTES);
  // Its agent has just finished.
  if (file.kind === 'missing') return [];
  const claim = file.kind === 'ok' ? parseJson(file.text) : undefined;
  if (!isRecord(claim)) return needsReview();
  const { agent, started_at, ttl_minutes: minutes = DEFAULT_MINUTES, paths } = claim;
  const start = typeof started_at === 'string' ? Date.parse(started_at) : Number.NaN;
  // A lifetime that is zero, negative or no number becomes NaN, as does an unreadable start.
  // Either spoils the sum, so one `isFinite` below catches both, and an overflow to infinity too.
  const lifetime = typeof minutes === 'number' && minutes > 0 ? minutes * 60_000 : Number.NaN;
  const isTextList = Array.isArray(paths) && paths.every((pattern) => typeof pattern === 'string');
  if (typeof agent !== 'string' || !Number.isFinite(start + lifetime) || !isTextList) return needsReview();
  // Begun 80 minutes ago with the default 90, a claim has 10 minutes left and its patterns count.
  // An expired one gives none, whatever its patterns look like.
  return start + lifetime > Date.now() ? paths : [];
}

/**
 * As it never returns, it can stand in for a value of any type and serve directly as a `catch`
 * handler.
 */
function needsReview(): never {
  throw new FileRefusal('Repository ownership needs review.');
}
