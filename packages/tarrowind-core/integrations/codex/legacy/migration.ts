/*
 * Takes an approved migration from its waiting journal to exchanged files. The backup and a plan
 * for the files are written first, then one `FileSwap` per file exchanges it, and a second pass
 * verifies them all before the commit. The journal's phase decides what a failure leads to: before
 * the plan is recorded the approval just stays waiting, after that the files are rolled back, and
 * once committed the work is completed. Success and failure both end in
 * `settleCodexLegacyMigration`.
 */
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { failedStep } from '../../failures.ts';
import { assertPathAbsent } from '../../files/entry-identity.ts';
import { describeBytes } from '../../files/file-contents.ts';
import { type CommandResult, successResult } from '../../runtime/command-runner.ts';
import { writeCodexLegacyBackup } from './backup.ts';
import { assertCodexPreviewUnchanged, type CodexLegacyCapture, type CodexLegacyFile } from './capture.ts';
import { FileSwap } from './file-swap.ts';
import { type CodexLegacyMutation, type CodexLegacyTransaction, mutationPaths } from './journal.ts';
import { settleCodexLegacyMigration } from './recovery.ts';

/**
 * Backs the captured files up and exchanges them all, or none. `assertOwner` is asked once more while the old
 * wiring can still be put back. Never fails: a failure is a result.
 */
export async function runCodexLegacyMigration(
  capture: CodexLegacyCapture,
  transaction: CodexLegacyTransaction,
  assertOwner: () => Promise<unknown>,
): Promise<CommandResult> {
  const { journal } = transaction;
  // Declared outside the `try` so that a later failure can still tell where the backup is. It
  // stays undefined if the preparation itself fails.
  let backup: string | undefined;
  try {
    const { codexHomeRelative, semanticFingerprint } = journal.record;
    // The journal may stem from an earlier capture, so the two are matched before anything is
    // written.
    if (codexHomeRelative !== capture.codexHomeRelative || semanticFingerprint !== capture.semanticFingerprint) {
      throw new Error('The approved Codex migration no longer matches its durable intent');
    }
    await assertCodexPreviewUnchanged(capture);
    const cleanup = await prepareCodexLegacyCleanup(capture, transaction);
    backup = cleanup.backup;

    for (const { file, mutation } of cleanup.planned)
      await new FileSwap(transaction, mutation).migrateCodexLegacyFile(file);
    for (const mutation of journal.record.mutations) await new FileSwap(transaction, mutation).verifyPublished();
    // This takes long enough for Codex to write to its files, which is no reason to undo anything.
    await assertOwner();
    // The point of no return: from here on a failure or a kill leads to completion, no longer to a
    // rollback.
    await journal.update({ phase: 'committed' });
    await settleCodexLegacyMigration(transaction);
  } catch (error) {
    // A failure while settling must not hide the first one, so it is turned into text that follows
    // it: "not installed; recovery needs attention: ...".
    const trouble = await settleAfterFailure(transaction).then(
      () => '',
      (second) => `; recovery needs attention: ${errorMessage(second)}`,
    );
    const stdout = backup ? `Legacy backup retained at ${backup}` : '';
    return { ...failedStep(error, 'CODEX_LEGACY_MIGRATION_FAILED', trouble), stdout };
  }
  const stdout = backup
    ? `Migrated exact legacy Codex wiring; reversible backup retained at ${backup}`
    : 'Verified the native Codex plugin; exact legacy wiring was already retired';
  return successResult(stdout);
}

/** Backs the files up, and records how each will be exchanged. Nothing of the user's has changed by then. */
async function prepareCodexLegacyCleanup(capture: CodexLegacyCapture, transaction: CodexLegacyTransaction) {
  const { journal } = transaction;
  // The id comes from the journal and not from the capture, because a journal that was taken up
  // again may have a different one, and the paths are checked against it.
  const { id, phase } = journal.record;
  if (phase !== 'native-pending') throw new Error('Codex legacy migration transaction is not ready for cleanup');
  const backup = capture.files.length > 0 ? await writeCodexLegacyBackup(capture, id) : undefined;
  const planned = [];
  for (const [index, file] of capture.files.entries()) {
    planned.push({ file, mutation: await planMutation(transaction, file, index) });
  }
  // Phase and plan go into one update, so that no journal says `cleanup-prepared` without listing
  // what a recovery has to look after.
  await journal.update({ phase: 'cleanup-prepared', mutations: planned.map(({ mutation }) => mutation) });
  return { backup, planned };
}

async function planMutation(
  { realHome, journal }: CodexLegacyTransaction,
  file: CodexLegacyFile,
  index: number,
): Promise<CodexLegacyMutation> {
  const paths = mutationPaths(journal.record, file.role, index);
  // Both names must be free, so that an existing file is neither overwritten nor later mistaken
  // for one of this migration.
  await assertPathAbsent(join(realHome, paths.holdingRelativeHome), 'Codex legacy holding path');
  await assertPathAbsent(join(realHome, paths.replacementRelativeHome), 'Codex legacy replacement path');
  return {
    role: file.role,
    ...paths,
    mode: file.mode,
    phase: 'pending',
    sourceIdentity: file.identity,
    sourceParentIdentity: file.parentIdentity,
    holdingIdentity: null,
    replacementIdentity: null,
    publishedIdentity: null,
    original: describeBytes(file.original),
    replacement: describeBytes(file.migrated),
  };
}

async function settleAfterFailure(transaction: CodexLegacyTransaction): Promise<void> {
  const { journal } = transaction;
  await journal.restore();
  const { phase } = journal.record;
  // Recorded before the rollback starts, so that a kill halfway lets the next recovery go on with
  // it. A waiting approval keeps its phase, and a committed migration must not be turned back.
  if (phase !== 'native-pending' && phase !== 'committed') await journal.update({ phase: 'rollback-required' });
  await settleCodexLegacyMigration(transaction);
}
