/** Puts the plugin into the app's own root: a whole stage takes the old folder's place, under a journal. */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { failedStep } from '../../failures.ts';
import { assertPathAbsent } from '../../files/entry-identity.ts';
import type { PreparedArtifact } from '../../releases/prepare-artifact.ts';
import { type CommandResult, successResult } from '../../runtime/command-runner.ts';
import type { ManagedPluginPaths } from '../managed-roots.ts';
import { verifyAntigravityTree } from '../prepared-tree.ts';
import type { RecordedTree } from '../recorded-tree.ts';
import { stageArtifact } from '../stage-copy.ts';
import { writeSwapJournal } from '../swap-journal-file.ts';
import { archiveReplacedPlugin, archivesFolder } from './archives.ts';
import { type AntigravityInstalledGuard, assertAntigravityInstalledGuard } from './installed-guard.ts';
import { assertOwnedVersion, type PinnedPlugin } from './owned-plugin.ts';
import { endSwap, recoverAntigravityManagedInstall } from './recover-install.ts';

const STAGE = 'Antigravity staging directory';

/** Without a guard the destination must be free: a migration has moved the previous plugin aside. */
export async function installAntigravityIdePlugin(
  home: string,
  artifact: PreparedArtifact,
  guard?: AntigravityInstalledGuard,
): Promise<CommandResult> {
  // Stays undefined until the stage exists, which tells the `catch` whether there is anything to
  // recover and remove.
  let stage: RecordedTree | undefined;
  try {
    // Asked on both sides of the recovery: first so that a root changed since the preview stops
    // everything, then again because the recovery works on that same root.
    if (guard) await assertAntigravityInstalledGuard(home, guard);
    const paths = await recoverAntigravityManagedInstall(home, true);
    if (guard) await assertAntigravityInstalledGuard(home, guard);
    // Made ahead of the stage, so that a failure here comes while the old plugin is still in its
    // place.
    if (guard?.plugin) await archivesFolder(home, true);
    stage = await stageArtifact(artifact, paths.parent);
    await swapIn(home, paths, stage, artifact.version, guard?.plugin);
    return successResult(`Installed verified plugin at ${paths.destination}`);
  } catch (error) {
    // A failure comes back as a result and is not thrown; what the recovery could not settle is
    // added to its text.
    const trouble = stage ? await recoverFromFailure(home, stage) : '';
    return failedStep(error, 'MANAGED_INSTALL_FAILED', trouble);
  }
}

async function swapIn(
  home: string,
  paths: ManagedPluginPaths,
  { root, identity, files }: RecordedTree,
  version: string,
  previous: PinnedPlugin | undefined,
): Promise<void> {
  const { parent, destination } = paths;
  await assertOwnedVersion(root, { identity, version }, STAGE);
  // Written before the first rename, so that an interruption from here on leaves a record of the
  // stage, the version and the files to recover by.
  await writeSwapJournal(paths.journal, { schemaVersion: 1, stageName: basename(root), targetVersion: version, files });
  if (previous) {
    await assertOwnedVersion(destination, previous, 'existing Antigravity Vextal plugin');
    // The old plugin is moved, not deleted. Until the stage is renamed the destination is empty,
    // and the flush makes this step durable before the next one.
    await rename(destination, paths.backup);
    await flushFolder(parent);
  }
  // Holds with or without a previous plugin. On POSIX a rename can silently replace an empty
  // folder, so a free place has to be proven first.
  await assertPathAbsent(destination, 'Antigravity native install destination');
  // Checked a second time, since the stage could have changed during the steps after the first
  // check.
  await assertOwnedVersion(root, { identity, version }, STAGE);
  await rename(root, destination);
  await flushFolder(parent);
  // A rename keeps a folder's identity, so the stage's own identity must turn up here; the next
  // check covers the files.
  await assertOwnedVersion(destination, { identity, version }, 'installed Antigravity Vextal plugin');
  await verifyAntigravityTree(destination, files);
  // Comes before `endSwap`, so the journal is still open while the backup is being put away.
  if (previous) await archiveReplacedPlugin(home, paths.backup, randomUUID());
  await endSwap(paths);
}

/** Gives what must be added to the failure's text. A journal's write may fail after it took effect, so the disk decides. */
async function recoverFromFailure(home: string, stage: RecordedTree): Promise<string> {
  try {
    await recoverAntigravityManagedInstall(home, true);
  } catch (error) {
    return `; recovery needs attention: ${errorMessage(error)}`;
  }
  // Reached only after a recovery that worked; otherwise the stage stays, as the journal may still
  // name it. A failed removal is swallowed so that the first failure is the one reported.
  await removeTree(stage.root).catch(() => {});
  return '';
}
