/** Carries out an install or an update. With legacy wiring, the plugin and the wiring change together or not at all. */

import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type {
  IntegrationApplyResult,
  IntegrationPlan,
  IntegrationPlanStep,
} from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { flushFolder } from '@tarrowind/shared/files/disk.ts';
import { because, failedStep } from '../../../failures.ts';
import { syncDirectoryTree, syncFile } from '../../../files/durable-writes.ts';
import { type ManifestFileEntry, manifestEntries } from '../../../files/file-trees.ts';
import type { AgentProgram, IntegrationSession } from '../../../hosts/integration-session.ts';
import { runSteps } from '../../../plans/run-steps.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { type CommandResult, succeeded } from '../../../runtime/command-runner.ts';
import { assertPreparedAntigravityTree, verifyAntigravityTree } from '../../prepared-tree.ts';
import { runAgy } from '../agy-command.ts';
import { installAntigravityIdePlugin } from '../install-plugin.ts';
import { type AntigravityInstalledGuard, assertAntigravityInstalledGuard } from '../installed-guard.ts';
import { beginAntigravityNativeRollback } from '../legacy/begin.ts';
import { writeAntigravityJournal } from '../legacy/journal-file.ts';
import { applyAntigravityLegacyMigration } from '../legacy/migrate.ts';
import { snapshotAntigravityPlugin } from '../owned-plugin.ts';
import { placeOfNewCopy } from '../plugin-roots.ts';
import { recoverAntigravityOuterTransaction } from '../settle-all.ts';
import type { AntigravityLegacySnapshot } from '../wiring/snapshot.ts';

export const INSTALLED = 'installed Antigravity Vextal plugin';

/** All that the preview rested on. */
export interface PreparedInstall {
  artifact: PreparedArtifact;
  target: AntigravityInstalledGuard;
  /** The other root, which must stay as it was. */
  alternate: AntigravityInstalledGuard;
  legacy: AntigravityLegacySnapshot | undefined;
  /** Present exactly when the target is its root. */
  agy: AgentProgram | undefined;
}

/**
 * Both checks come before any step, and their errors are thrown to the caller instead of ending up
 * in a step's result. After them the journal is used when legacy wiring or `agy` is involved; a
 * plain install hands its target guard to the installer.
 */
export async function applyAntigravityInstall(
  session: IntegrationSession,
  plan: IntegrationPlan,
  install: PreparedInstall,
): Promise<IntegrationApplyResult> {
  await assertPreparedAntigravityTree(install.artifact);
  await assertAntigravityInstalledGuard(session.home, install.alternate);
  if (install.legacy || install.agy) return installWithRollback(session, plan, install);
  return runSteps(plan, () => installAntigravityIdePlugin(session.home, install.artifact, install.target));
}

/** Also for `agy` alone: a copy that it leaves half done could never be proven to be ours, and would block every plan. */
async function installWithRollback(
  session: IntegrationSession,
  plan: IntegrationPlan,
  { artifact, target, legacy, agy }: PreparedInstall,
): Promise<IntegrationApplyResult> {
  const { home } = session;
  // Without legacy wiring, a new id and the resolved home take the place of the snapshot, so the
  // rollback begins the same way for both.
  const transaction = legacy ?? { id: randomUUID(), realHome: await realpath(home) };
  // This must come before the first step: every later recovery goes by the journal begun here.
  const journal = await beginAntigravityNativeRollback(home, artifact, transaction, target);

  async function perform(step: IntegrationPlanStep): Promise<CommandResult> {
    // The cleanup is known by its kind; any other step is taken as the install.
    if (legacy && step.kind === 'managed-legacy-cleanup') return applyAntigravityLegacyMigration(legacy, journal);
    const result = await (agy ? runAgy(session, agy, step.args) : installAntigravityIdePlugin(home, artifact));
    // A failed check becomes a failed result here, which is what makes the step loop below start
    // the recovery.
    return verified(result, async () => {
      // Looked up only after the command has run, because `agy` may have filled the app's root
      // although the journal names the other one.
      const place = await placeOfNewCopy(transaction.realHome, journal.nativeDestinationRelativeHome);
      // With legacy wiring another step still follows, so the copy is only checked here. With
      // `agy` alone the install is the whole change, and the journal is committed at once.
      await (legacy ? assertExactCopy : commitCopyOfAgy)(join(transaction.realHome, place));
    });
  }

  async function assertExactCopy(copy: string): Promise<void> {
    await verifyAntigravityTree(copy, artifact.files);
    if (agy) await flushCopy(copy, artifact.files);
  }

  /** The folder is the business of agy, so all that is asked of it is the version. */
  async function commitCopyOfAgy(copy: string): Promise<void> {
    const { version, files } = await snapshotAntigravityPlugin(copy, INSTALLED);
    // Thrown before the journal is marked, so a copy with the wrong version is still rolled back.
    if (version !== artifact.version) throw new Failure(UNEXPLAINED, `Vextal ${version} is still installed`);
    const installedNativeFiles = manifestEntries(files);
    await flushCopy(copy, installedNativeFiles);
    // From here on `recoverAntigravityTransaction` commits instead of rolling back, since it goes
    // by `phase`. The flush has to be done by then. The files noted are those found in the copy,
    // not those of the artifact.
    await writeAntigravityJournal(transaction.realHome, { ...journal, phase: 'committed', installedNativeFiles });
  }

  const outcome = await runSteps(plan, async (step) => {
    const result = await perform(step);
    try {
      // Settled at once, while the journal still describes the failed step. If that fails too, its
      // message is appended to the step's own: `x` becomes `x; native rollback needs attention:
      // …`, and neither error is lost.
      if (!succeeded(result)) await recoverAntigravityOuterTransaction(home);
      return result;
    } catch (error) {
      return { ...result, stderr: `${result.stderr.trim()}; native rollback needs attention: ${errorMessage(error)}` };
    }
  });
  // Settles the journal after the last step. Nothing catches an error here, so it reaches the
  // caller even though the steps succeeded.
  if (outcome.ok) await recoverAntigravityOuterTransaction(home);
  return outcome;
}

/** Nothing says that agy flushes what it writes, and the commit takes the only other plugin away. */
async function flushCopy(root: string, files: readonly ManifestFileEntry[]): Promise<void> {
  // From the inside out: the contents first, then the folders of the tree, then the parent that
  // holds the entry of the root itself.
  for (const { relativePath } of files) await syncFile(join(root, relativePath));
  await syncDirectoryTree(root, INSTALLED);
  await flushFolder(dirname(root));
}

/**
 * Runs the check only after a success, and passes an earlier failure on untouched. When the check
 * throws, the result turns into a failure that keeps the command's stdout.
 */
async function verified(result: CommandResult, verify: () => Promise<void>): Promise<CommandResult> {
  try {
    if (succeeded(result)) await verify();
    return result;
  } catch (error) {
    const failure = because('Native Antigravity plugin verification failed', error);
    return { ...failedStep(failure, 'NATIVE_INSTALL_VERIFY_FAILED'), stdout: result.stdout };
  }
}
