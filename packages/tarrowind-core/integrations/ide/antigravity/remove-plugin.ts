/** Removes exactly the plugin that was previewed, and keeps it in an archive. One move, or a copy: no journal is needed. */
import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { flushFolder, makeFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { because, commandFailureText, failedStep, failureOf, telling } from '../../failures.ts';
import { assertPathAbsent } from '../../files/entry-identity.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import { archiveNativePlugin, assertPinnedPluginTree } from '../../files/plugin-archive.ts';
import type { AgentProgram, IntegrationSession } from '../../hosts/integration-session.ts';
import { inventoryText } from '../../inventory/lenient-json.ts';
import { parsePluginInventoryRecord } from '../../inventory/plugin-state.ts';
import { appendArchiveNote } from '../../plans/run-steps.ts';
import { type CommandResult, succeeded, successResult } from '../../runtime/command-runner.ts';
import { runAgy } from './agy-command.ts';
import { ARCHIVES } from './archives.ts';
import { assertAntigravityInstalledGuard } from './installed-guard.ts';
import { assertPluginAsSnapshotted, type PluginSnapshot } from './owned-plugin.ts';
import { antigravityPluginDestination, type InstallMode } from './plugin-roots.ts';

export const SELECTED = 'Antigravity Vextal plugin selected for removal';
/**
 * Used both for the step that is shown and for the call that is made, so the two cannot drift
 * apart.
 */
export const AGY_UNINSTALL = ['plugin', 'uninstall', 'vextal'];

const ALTERNATE = 'alternate Antigravity Vextal plugin root';

/**
 * All that the preview saw, kept so that the removal can be held to it. The paths lie below
 * `realHome`, and `installMode` names the root where the plugin was found, not the way it is
 * removed.
 */
export interface AntigravityUninstallPlan {
  id: string;
  realHome: string;
  installMode: InstallMode;
  pluginPath: string;
  /** In the other root, which must stay empty. */
  alternatePluginPath: string;
  plugin: PluginSnapshot;
}

/**
 * The id is made once for each plan, so a removal does not share its archive folder with another
 * plan's.
 */
const archiveName = ({ id }: AntigravityUninstallPlan) => `antigravity-native-uninstall-${id}`;

/** What is back right after its removal was brought back by the agent itself. */
const assertRemoved = (pluginPath: string) =>
  assertPathAbsent(pluginPath, 'removed Antigravity Vextal plugin').catch(
    telling(agentFailures.antigravity.stillActive),
  );

/**
 * The home and the path are compared first, because the checks after them rely on the stored
 * paths. The whole tree comes last and so lies closest to the move that may follow. Any difference
 * throws, and nothing is changed here.
 */
export async function assertAntigravityUninstallGuard(home: string, removal: AntigravityUninstallPlan): Promise<void> {
  const { installMode, pluginPath, plugin } = removal;
  if ((await realpath(home)) !== removal.realHome)
    throw new Error('Antigravity home changed after the removal preview');
  if ((await antigravityPluginDestination(home, installMode)) !== pluginPath) {
    throw new Error('Antigravity plugin path changed after the removal preview');
  }
  await assertAntigravityInstalledGuard(home, { installMode, destination: pluginPath, plugin });
  await assertPathAbsent(removal.alternatePluginPath, ALTERNATE);
  await assertPluginAsSnapshotted(pluginPath, plugin, SELECTED);
}

/** For the app's own root, and for what `agy` no longer knows. */
export async function uninstallAntigravityLocalPlugin(
  home: string,
  removal: AntigravityUninstallPlan,
): Promise<CommandResult> {
  const { pluginPath, plugin } = removal;
  // Set only after the rename. It tells the `catch` whether the plugin has left its place; until
  // then there is nothing to move back.
  let archived: string | undefined;
  try {
    const archives = await resolveHomeDirectory(removal.realHome, ARCHIVES, true, 'Antigravity removal archive');
    const archive = join(archives, archiveName(removal));
    // The folder is made and flushed before the plugin moves, so the move has a durable place to
    // go to.
    await makeFolder(archive);
    await flushFolder(archives);
    // Asserted again although the plan's apply has just done so: making the archive took time, and
    // the rename takes whatever lies at the path.
    await assertAntigravityUninstallGuard(home, removal);
    await rename(pluginPath, join(archive, 'plugin'));
    archived = join(archive, 'plugin');
    // A rename changes two folders. The one that gained the plugin is flushed before the one that
    // lost it.
    await flushFolder(archive);
    await flushFolder(dirname(pluginPath));
    await assertRemoved(pluginPath);
    // A rename keeps the folder's identity, so the snapshot from the preview still applies at the
    // new path. If a file has changed, this throws, and `moveBack` makes the same check: while the
    // difference remains, the plugin stays in the archive and the failure says where.
    await assertPluginAsSnapshotted(archived, plugin, 'archived Antigravity Vextal plugin');
    return successResult(
      `Removed Tarrowind-managed Antigravity Vextal ${plugin.version}; reversible archive: ${archive}`,
    );
  } catch (error) {
    const trouble = archived ? await moveBack(archived, removal) : '';
    return failedStep(error, 'MANAGED_UNINSTALL_FAILED', trouble);
  }
}

/** Gives what must be added to the failure's text. */
async function moveBack(archived: string, { pluginPath, plugin }: AntigravityUninstallPlan): Promise<string> {
  try {
    // Something may have appeared at the old path since the move. It is not overwritten: this
    // throws, and the archive stays where it is.
    await assertPathAbsent(pluginPath, 'Antigravity plugin rollback destination');
    await assertPluginAsSnapshotted(archived, plugin, 'Antigravity plugin removal archive');
    await rename(archived, pluginPath);
    await flushFolder(dirname(pluginPath));
    return '';
  } catch (error) {
    // Returned and not thrown, so that the error that caused the rollback stays the main one. The
    // text starts with a semicolon because it is appended to that error's message.
    return `; rollback needs attention: ${errorMessage(error)}; reversible archive preserved at ${dirname(archived)}`;
  }
}

/** For a plugin that `agy` lists in its root. It must do the removing, so that its registry forgets the plugin too. */
export async function uninstallAntigravityCliPluginWithArchive(
  session: IntegrationSession,
  agy: AgentProgram,
  removal: AntigravityUninstallPlan,
): Promise<CommandResult> {
  // Lifts the identity and the files out of `plugin` to the top level, where the archive helpers
  // look for them.
  const tree = { ...removal, pluginIdentity: removal.plugin.identity, files: removal.plugin.files };
  let archive: string;
  try {
    archive = await archiveNativePlugin(tree, ARCHIVES, archiveName(removal), 'Antigravity CLI plugin removal archive');
    // The archive is made while the plugin is still in place. This second look then makes sure
    // that what `agy` is about to remove is still the tree that was previewed. Up to here a
    // failure leaves the plugin installed.
    await assertPinnedPluginTree(tree, 'Antigravity CLI Vextal plugin');
  } catch (error) {
    const what =
      'Tarrowind left the Antigravity plugin installed because its reversible archive could not be created and verified';
    return failedStep(because(what, error), 'REVERSIBLE_ARCHIVE_FAILED');
  }
  // Nothing is moved back on this path. The archive's location is handed on with the result of
  // `agy`, whether that is a success or a failure.
  return appendArchiveNote(await runAgy(session, agy, AGY_UNINSTALL), archive);
}

export async function assertAntigravityUninstallCompleted(
  session: IntegrationSession,
  removal: AntigravityUninstallPlan,
): Promise<void> {
  await assertRemoved(removal.pluginPath);
  await assertPathAbsent(removal.alternatePluginPath, ALTERNATE);
  // The app's own root has no registry to ask, so an empty place is proof enough.
  if (removal.installMode === 'managed-ide') return;
  const listed = await session.runHostExecutable('antigravity', session.hosts.antigravity.inventoryArgs);
  // A failed list counts the other way here than in the choice of `agy` before the removal: there
  // it was let through, here it throws, because success must not be reported unconfirmed.
  if (!succeeded(listed)) {
    const what = 'Antigravity returned success, but Tarrowind could not verify removal';
    throw failureOf('antigravity', listed, `${what}: ${commandFailureText(listed)}`);
  }
  // Only a plain `false` passes. An answer that leaves the state open is treated like a plugin
  // that is still registered.
  if (parsePluginInventoryRecord(inventoryText(listed)).installed !== false) {
    const text = 'Antigravity returned success, but the Vextal plugin is still registered as installed';
    throw new Failure(agentFailures.antigravity.stillActive, text);
  }
}
