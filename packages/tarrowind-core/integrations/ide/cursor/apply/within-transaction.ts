/** What every change of Cursor's plugin does inside its transaction, and how that ends when something fails. */
import { join } from 'node:path';
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { sameStepCommand } from '../../../plans/plan.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import type { CommandResult } from '../../../runtime/command-runner.ts';
import { managedCursorPluginPath } from '../../managed-roots.ts';
import { assertPreparedCursorTree, verifyCursorTree } from '../../prepared-tree.ts';
import { type InstallChecks, installCursorLocalPlugin } from '../install/install-plugin.ts';
import { assertCursorLegacySnapshot, type ScopedLegacySnapshot } from '../legacy/current-state.ts';
import type { CursorInstalledGuard } from '../owners/installed-plugin.ts';
import { settleCursor } from '../settle-all.ts';
import type { CursorTransactionHandle } from '../transaction/journal-file.ts';
import { applyCursorLegacyMigration } from '../transaction/migrate-wiring.ts';
import { uninstallCursorLegacyVsix } from '../transaction/remove-extension.ts';
import { recoverCursorOuterTransaction } from '../transaction/settle.ts';
import { CLEAN_UP_STEP } from './steps.ts';

/** What a preview captured. */
export interface PreparedChange {
  artifact: PreparedArtifact;
  /**
   * What the legacy items looked like. It is compared with the disk again before and during the
   * change.
   */
  snapshot: ScopedLegacySnapshot;
  /**
   * The state of the installed plugin. `assertStillAsPreviewed` does not look at it, so callers
   * check it themselves or hand it to the transaction.
   */
  guard: CursorInstalledGuard;
}

export async function assertStillAsPreviewed(session: IntegrationSession, { artifact, snapshot }: PreparedChange) {
  // Must come first: settling an interrupted transaction can move files, and the comparison below
  // has to see the result.
  await settleCursor(session);
  await assertPreparedCursorTree(artifact);
  await assertCursorLegacySnapshot(session, snapshot);
}

export function publishPlugin(
  { home }: IntegrationSession,
  { realHome, journal }: CursorTransactionHandle,
  artifact: PreparedArtifact,
  checks: InstallChecks,
): Promise<CommandResult> {
  // The id and the destination come from the journal and are not chosen here, so the folder that
  // is written is the one that a recovery will look for.
  const { id, nativeDestinationRelativeHome } = journal.record;
  const destination = join(realHome, nativeDestinationRelativeHome);
  // Lets the installer confirm, while it works, that the journal is still the one this transaction
  // wrote.
  const assertUnchanged = () => journal.assertUnchanged();
  return installCursorLocalPlugin(home, artifact, { id, destination, assertUnchanged }, checks);
}

export async function recordInstalled(
  { home }: IntegrationSession,
  { journal }: CursorTransactionHandle,
): Promise<void> {
  // The tree is verified against the journal before the phase moves on. If that throws, the
  // journal keeps its earlier phase and never claims an install that was not proven.
  await verifyCursorTree(managedCursorPluginPath(home), journal.record.installedNativeFiles);
  await journal.update({ phase: 'native-installed' });
}

/** Performs one of `legacySteps`. */
export function performLegacyStep(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  snapshot: ScopedLegacySnapshot,
  step: IntegrationPlanStep,
): Promise<CommandResult> {
  // A step without a kind is the extension's uninstall, the only one that runs Cursor's own
  // executable.
  if (!step.kind) return uninstallCursorLegacyVsix(session, handle, snapshot);
  if (step.kind === 'managed-launcher') return applyCursorLegacyMigration(snapshot, handle, 'launcher');
  // The clean-up and the quarantine share a kind, so their commands decide. Whatever is not the
  // clean-up is handled as the quarantine of extension folders.
  return applyCursorLegacyMigration(snapshot, handle, sameStepCommand(step, CLEAN_UP_STEP) ? 'global' : 'extension');
}

/** Settles a transaction in which something failed. Gives the failure's text, and its own after it if it fails too. */
export function settleAfter(
  failure: string,
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  what = 'Cursor transaction',
): Promise<string> {
  // A recovery that fails does not reject but is added to the text, so the first failure is never
  // lost. With "copy failed" and a recovery that ends in "disk full" it gives "copy failed; Cursor
  // transaction recovery needs attention: disk full".
  return recoverCursorOuterTransaction(session, handle).then(
    () => failure,
    (second) => `${failure}; ${what} recovery needs attention: ${errorMessage(second)}`,
  );
}
