/** Moves Claude Code's memory into the service. No file leaves its place before the service and a backup both have it. */
import type { ArchiveReceipt, TakeoverResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { archiveClaudeMemoryDir } from './archive.ts';
import { createVerifiedBackup, type VerifiedBackup } from './backup.ts';
import { setNativeAutoMemory } from './claude-switch.ts';
import { type Ingest, type IngestOutcome, isBelowIngestThreshold } from './ingest.ts';
import { type ClaudeMemoryFolder, type FileVersion, readClaudeMemoryDir } from './memory-files.ts';

type DirTakeoverOutcome =
  | { status: 'ingest-refused' | 'backup-failed'; detail: string; reason: Sentence }
  | { status: 'archive-failed' | 'done'; detail: string; backupDir: string; receipt: ArchiveReceipt | null };

const NOTHING_TO_LOSE: IngestOutcome = {
  ok: true,
  summary: 'nothing above the ingest threshold (all content under 8 chars) — nothing to lose',
};

/** Stops at a folder that cannot be imported or backed up, and then leaves the agent's memory on. Run it again to finish. */
export async function takeOverNativeMemoryDirs(work: {
  dirs: string[];
  ingest: Ingest;
  log: Logger;
}): Promise<Omit<TakeoverResult, 'state'>> {
  const { dirs, ingest, log } = work;
  const completed: TakeoverResult['completed'] = [];
  if (dirs.length === 0) return { status: 'nothing-to-do', completed, disabled: false };

  const taken = new Set<string>();
  for (const dir of dirs) {
    // Worktrees often share one memory through a link; under its second name it would be found without an index.
    const real = await realpathOrResolved(dir);
    if (taken.has(real)) continue;
    taken.add(real);
    const outcome = await takeOverClaudeMemoryDir(dir, ingest);
    const line = redactForLog(`native memory takeover of ${dir}: ${outcome.status}: ${outcome.detail}`);
    log[outcome.status === 'done' ? 'info' : 'warn'](line);
    if (!('backupDir' in outcome)) {
      const status = outcome.status === 'backup-failed' ? 'backup-failed' : 'refused';
      return { status, refusedDir: dir, reason: outcome.reason, completed, disabled: false };
    }
    completed.push({ dir, receipt: outcome.receipt, backupDir: outcome.backupDir });
  }

  const { status, detail } = await setNativeAutoMemory('disable');
  if (status === 'failed') log.warn(redactForLog(`couldn't turn native auto-memory off: ${detail}`));
  return { status: 'done', completed, disabled: status !== 'failed' };
}

async function takeOverClaudeMemoryDir(memoryDir: string, ingest: Ingest): Promise<DirTakeoverOutcome> {
  let folder: ClaudeMemoryFolder;
  let ingested: IngestOutcome;
  try {
    folder = await readClaudeMemoryDir(memoryDir);
    ingested = isBelowIngestThreshold(folder) ? NOTHING_TO_LOSE : await ingest(folder);
  } catch (error) {
    return { status: 'ingest-refused', detail: errorMessage(error), reason: UNEXPLAINED };
  }
  if (!ingested.ok) return { status: 'ingest-refused', detail: ingested.reason, reason: ingested.sentence };

  const names = folder.versions.map(({ name }) => name);
  let backup: VerifiedBackup;
  try {
    backup = await createVerifiedBackup(memoryDir, names);
  } catch (error) {
    return { status: 'backup-failed', detail: errorMessage(error), reason: UNEXPLAINED };
  }

  const { backupDir } = backup;
  try {
    const receipt = await archiveClaudeMemoryDir(memoryDir, sentAndCopied(folder.versions, backup));
    return { status: 'done', detail: ingested.summary, backupDir, receipt };
  } catch (error) {
    return { status: 'archive-failed', detail: errorMessage(error), backupDir, receipt: null };
  }
}

/** Where the service got one text and the backup another, the version is one that no file has, so the file stays. */
function sentAndCopied(sent: FileVersion[], backup: VerifiedBackup): FileVersion[] {
  const copied = new Map(backup.files.map(({ name, sha256 }) => [name, sha256]));
  return sent.map(({ name, sha256 }) => ({ name, sha256: copied.get(name) === sha256 ? sha256 : '' }));
}
