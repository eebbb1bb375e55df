/** Carries out a removal. A retired import that runs our plugin is archived first, in a transaction of its own. */
import type {
  IntegrationApplyResult,
  IntegrationPlan,
  StepResult,
} from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { failureOf } from '../../../failures.ts';
import { snapshotTree } from '../../../files/file-trees.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { runSteps, stepResultOf } from '../../../plans/run-steps.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import { type CommandResult, succeeded } from '../../../runtime/command-runner.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import { assertBackendOwnerActive } from '../owners/backend-owner.ts';
import { assertCursorInstalledGuard } from '../owners/installed-plugin.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { assertCursorMarketplaceAbsent } from '../owners/marketplace-cache.ts';
import { pinPluginDirectory } from '../publication/plugin-identity.ts';
import { settleCursor } from '../settle-all.ts';
import { beginCursorOuterTransaction } from '../transaction/begin.ts';
import { finalizeCursorOuterTransaction } from '../transaction/finish.ts';
import type { CursorUninstallPreview } from '../uninstall/preview.ts';
import { uninstallCursorLocalPlugin } from '../uninstall/remove-plugin.ts';
import { checksBesideBackend } from './beside-backend.ts';
import {
  assertStillAsPreviewed,
  type PreparedChange,
  performLegacyStep,
  publishPlugin,
  recordInstalled,
  settleAfter,
} from './within-transaction.ts';

export async function applyCursorRemoval(
  session: IntegrationSession,
  plan: IntegrationPlan,
  preview: CursorUninstallPreview,
): Promise<IntegrationApplyResult> {
  // Leftover transactions are settled first, because that can change what is installed.
  await settleCursor(session);
  // Refuses before any step starts. The same question is asked again within the removal, as the
  // extension could appear in the meantime.
  await assertCursorLegacyVsixAbsentForNativeUninstall(session);
  return runSteps(plan, () => removeAsSoleOwner(session, preview));
}

/**
 * Works in two stages. The first publishes the plugin anew and clears the import away in one
 * transaction, and the second removes the plugin on its own. If it stops between them, the plugin
 * stays installed without the import.
 */
export async function applyCursorBackendRemoval(
  session: IntegrationSession,
  plan: IntegrationPlan,
  change: PreparedChange,
  preview: CursorUninstallPreview,
): Promise<IntegrationApplyResult> {
  await assertStillAsPreviewed(session, change);
  await assertCursorInstalledGuard(session.home, change.guard);
  await assertBackendOwnerActive(
    session,
    'Cursor no longer confirms the retired backend owner is active; Tarrowind left both owners untouched',
  );
  const detached = await detachBackend(session, plan, change);

  // The transaction has laid the same files out anew, in another folder.
  const { pluginPath } = preview;
  const label = 'Cursor Vextal plugin after backend detachment';
  // The identity and files in `preview` describe the folder from before the detachment. They are
  // captured again here, as the removal would otherwise be given a folder that no longer exists.
  const pluginIdentity = await pinPluginDirectory(pluginPath, label);
  const files = await snapshotTree(pluginPath, label, installedTreeLimits.cursor);
  // What was just captured must equal the release that was published, so that nothing else is
  // taken for our plugin and removed.
  await verifyCursorTree(pluginPath, change.artifact.files);
  // Only the last step is left to run. Of a plan with three steps, the detachment performs the
  // first two and this the third.
  const outcome = await runSteps({ ...plan, steps: plan.steps.slice(-1) }, () =>
    removeAsSoleOwner(session, { ...preview, pluginIdentity, files }),
  );
  // The earlier results go in front, so that the list follows the order of the whole plan.
  return { ...outcome, stepResults: [...detached, ...outcome.stepResults] };
}

/** Performs all steps but the last. */
async function detachBackend(session: IntegrationSession, plan: IntegrationPlan, change: PreparedChange) {
  const { artifact, snapshot, guard } = change;
  const handle = await beginCursorOuterTransaction(session, artifact, snapshot, guard);
  try {
    // The plugin is published before any legacy step, so that a verified copy is in place by the
    // time the import goes.
    const published = await publishPlugin(session, handle, artifact, checksBesideBackend(session, snapshot));
    requireSuccess(
      published,
      "Cursor's signed local plugin could not be pinned before detaching the retired backend owner",
    );
    await recordInstalled(session, handle);
    const results: StepResult[] = [];
    // The last step is left out because it removes the plugin, which belongs to the second stage.
    for (const step of plan.steps.slice(0, -1)) {
      const result = await performLegacyStep(session, handle, snapshot, step);
      // Throwing ends the loop, so no later step runs after a failed one.
      requireSuccess(result, `${step.description} failed`);
      results.push(stepResultOf(step, result));
    }
    await finalizeCursorOuterTransaction(session, handle);
    return results;
  } catch (cause) {
    // Failed results have been turned into errors by `requireSuccess`, so this one place settles
    // the transaction for them and for whatever else was thrown.
    const text = await settleAfter(errorMessage(cause), session, handle, 'Cursor backend-detach');
    throw new Failure(UNEXPLAINED, text, { cause });
  }
}

function requireSuccess(result: CommandResult, what: string): void {
  // A result without any error output is told by its error code instead.
  if (!succeeded(result)) throw failureOf('cursor', result, `${what}: ${result.stderr || result.errorCode}`);
}

function removeAsSoleOwner(session: IntegrationSession, preview: CursorUninstallPreview): Promise<CommandResult> {
  // The uninstaller is handed the checks as a callback and runs them itself, so they see the state
  // at that moment and not the one at the call.
  return uninstallCursorLocalPlugin(session.home, preview, async () => {
    await assertCursorMarketplaceAbsent(session.home, undefined, 'uninstall');
    await assertCursorLegacyVsixAbsentForNativeUninstall(session);
  });
}

async function assertCursorLegacyVsixAbsentForNativeUninstall(session: IntegrationSession): Promise<void> {
  // Any identity at all ends the removal, whichever version it names. Only an absent extension
  // lets it go on.
  const identity = await queryCursorLegacyVsixIdentity(session);
  if (!identity) return;
  throw new Failure(
    agentFailures.cursor.oldExtension,
    `Cursor legacy VSIX ownership ${identity} appeared after the uninstall preview; Tarrowind left or restored the verified native plugin and owned launcher`,
  );
}
