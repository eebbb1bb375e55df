/** Installs the plugin in its own folder, and makes the retired import that Cursor loads run it. */
import type { IntegrationApplyResult, IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { failedStep } from '../../../failures.ts';
import { assertDirectoryIdentity, assertPathAbsent, readDirectoryState } from '../../../files/entry-identity.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { runSteps } from '../../../plans/run-steps.ts';
import { type CommandResult, succeeded, successResult } from '../../../runtime/command-runner.ts';
import { managedCursorPluginPath } from '../../managed-roots.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import { stageArtifact } from '../../stage-copy.ts';
import { recoverCursorManagedInstall } from '../install/recover-install.ts';
import { assertCursorLegacySnapshot } from '../legacy/current-state.ts';
import type { CursorLegacySnapshot } from '../legacy/snapshot.ts';
import {
  applyCursorBackendCacheOverlay,
  cursorBackendCacheOverlayMatches,
  overlayTargets,
} from '../overlay/cache-files.ts';
import type { Overlay } from '../overlay/contents.ts';
import { assertBackendOwnerActive } from '../owners/backend-owner.ts';
import { assertCursorInstalledGuard } from '../owners/installed-plugin.ts';
import { readCursorPluginMetadata, verifyHomePluginDirectory } from '../publication/plugin-identity.ts';
import { beginCursorTransaction } from '../transaction/begin.ts';
import type { CursorTransactionHandle } from '../transaction/journal-file.ts';
import { recoverCursorOuterTransaction } from '../transaction/settle.ts';
import { assertCursorBackendOverlaySnapshot, checksBesideBackend, OWNER_LOST } from './beside-backend.ts';
import {
  assertStillAsPreviewed,
  type PreparedChange,
  publishPlugin,
  recordInstalled,
  settleAfter,
} from './within-transaction.ts';

const UNCONFIRMED = 'Cursor no longer confirms the backend Vextal owner';

/**
 * Turns a thrown error into a failed command result, the form in which a step reports failure.
 */
const failed = (error: unknown) => failedStep(error, 'CURSOR_NATIVE_UPDATE_FAILED');

/**
 * The two assertions come before any step and reject the whole call. Once the steps run, an error
 * becomes a failed step result instead.
 */
export async function applyCursorOverlayUpdate(
  session: IntegrationSession,
  plan: IntegrationPlan,
  change: PreparedChange,
  overlay: Overlay,
): Promise<IntegrationApplyResult> {
  await assertStillAsPreviewed(session, change);
  await assertCursorInstalledGuard(session.home, change.guard);
  // The guard captured by the preview picks the way: an installed plugin is replaced under a
  // journal that can bring it back, and any other state gets a first install by a plain rename.
  const update = change.guard.state === 'installed' ? replaceInstalledPlugin : installCursorBackendOverlay;
  return runSteps(plan, () => update(session, change, overlay).catch(failed));
}

/** With no plugin to lose it needs no journal: should the overlay fail, the next inspection finds it stale. */
async function installCursorBackendOverlay(session: IntegrationSession, change: PreparedChange, overlay: Overlay) {
  const { artifact, snapshot } = change;
  // An interrupted earlier install is settled first, so that the state read next is not a
  // half-finished one.
  const { parent, destination } = await recoverCursorManagedInstall(session.home, true);
  // The preview saw no installed plugin. One that turned up since belongs to somebody else's
  // change and must not be overwritten.
  if ((await readDirectoryState(destination, 'Cursor Vextal plugin')) !== 'missing') {
    throw new Error('A native Cursor Vextal plugin appeared after the update preview');
  }
  // The copy is staged in the destination's parent, so that the rename below stays on one file
  // system and the plugin appears whole or not at all.
  const stage = await stageArtifact(artifact, parent, '.vextal.native-stage-');
  try {
    // Staging takes time, so the owner, the legacy items and the free destination are checked
    // again directly before the rename.
    await assertBackendOwnerActive(session, UNCONFIRMED);
    await assertCursorLegacySnapshot(session, snapshot);
    await assertPathAbsent(destination, 'Cursor native plugin destination');
    await rename(stage.root, destination);
  } catch (error) {
    // Removes only the stage. An error in doing so is swallowed, so that the caller gets the one
    // that stopped the install.
    await removeTree(stage.root).catch(() => {});
    throw error;
  }
  // Flushing the parent makes the rename itself last through a power cut before anything builds on
  // it.
  await flushFolder(parent);
  await verifyCursorTree(destination, artifact.files);
  if ((await readCursorPluginMetadata(destination, true))?.version !== artifact.version) {
    throw new Error('Cursor native plugin version did not match the signed update');
  }
  // Comes last, so that the import is pointed at the plugin only once its files and version have
  // been verified.
  await writeOverlay(session, snapshot, overlay);
  return successResult(`Installed versioned Cursor Vextal ${artifact.version}; Cursor was not restarted`);
}

/** A rollback brings the previous plugin back. It leaves the overlay, which is then stale. */
async function replaceInstalledPlugin(session: IntegrationSession, change: PreparedChange, overlay: Overlay) {
  const { artifact, snapshot, guard } = change;
  await assertBackendOwnerActive(session, OWNER_LOST);
  // The transaction is begun with empty lists, so it has no legacy files or folders to move. The
  // full `snapshot` is still what the checks and the overlay use.
  const nothingToMigrate = { ...snapshot, files: [], directories: [] };
  const handle = await beginCursorTransaction(session.home, artifact, nothingToMigrate, guard);
  let result: CommandResult;
  try {
    result = await publishPlugin(session, handle, artifact, checksBesideBackend(session, snapshot));
    // The order matters: the installed tree is verified and recorded, then the overlay is written,
    // then both are verified and committed. A throw in any of these goes to the catch and from
    // there to the settling below.
    if (succeeded(result)) {
      await recordInstalled(session, handle);
      await writeOverlay(session, snapshot, overlay);
      await finalizeCursorBackendOverlayTransaction(session, handle, snapshot, overlay);
      return result;
    }
  } catch (error) {
    result = failed(error);
  }
  // Reached only on failure, whether the installer returned it or something threw. The transaction
  // is settled, and any trouble in doing that is added to the text.
  return { ...result, stderr: await settleAfter(result.stderr, session, handle) };
}

/**
 * The owner is asked for twice. Asking first with UNCONFIRMED gives an owner that is already lost
 * that text, where the shared check after it would say OWNER_LOST.
 */
async function writeOverlay(
  session: IntegrationSession,
  snapshot: CursorLegacySnapshot,
  overlay: Overlay,
): Promise<void> {
  await assertBackendOwnerActive(session, UNCONFIRMED);
  await assertCursorBackendOverlaySnapshot(session, snapshot);
  await applyCursorBackendCacheOverlay(snapshot, overlay);
}

async function finalizeCursorBackendOverlayTransaction(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  snapshot: CursorLegacySnapshot,
  overlay: Overlay,
): Promise<void> {
  const { realHome, journal } = handle;
  const { nativeDestinationRelativeHome: destination, installedNativeFiles: files } = journal.record;
  await assertBackendOwnerActive(session, UNCONFIRMED);
  // Each cache folder must still be the very one in the snapshot. Matching contents in a folder
  // that was swapped in would not be enough.
  for (const { absolutePath, identity } of overlayTargets(snapshot)) {
    await assertDirectoryIdentity(absolutePath, identity, 'Cursor backend cache after handoff');
  }
  if (!(await cursorBackendCacheOverlayMatches(snapshot, overlay))) {
    throw new Error('Cursor backend cache handoff could not be verified');
  }
  // The plugin is verified at the destination that the journal records under the real home, then
  // its files once more at the managed path.
  await verifyHomePluginDirectory(realHome, destination, files, 'Cursor native plugin at final commit');
  await verifyCursorTree(managedCursorPluginPath(session.home), files);
  // Everything that can refuse stands above this line. The phase must be written before the call
  // below, because a failed change is settled by that same function and the journal is what tells
  // the two apart.
  await journal.update({ phase: 'committed' });
  await recoverCursorOuterTransaction(session, handle);
}
