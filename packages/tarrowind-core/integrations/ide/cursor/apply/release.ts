/** Carries out an install, update or repair: the plugin and the clearing of all legacy items, as one transaction. */
import type { IntegrationApplyResult, IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { because, failedStep } from '../../../failures.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { runSteps } from '../../../plans/run-steps.ts';
import { type CommandResult, succeeded } from '../../../runtime/command-runner.ts';
import { assertCursorLegacySnapshot } from '../legacy/current-state.ts';
import { assertCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { assertCursorMarketplaceAbsent } from '../owners/marketplace-cache.ts';
import { beginCursorOuterTransaction } from '../transaction/begin.ts';
import { finalizeCursorOuterTransaction } from '../transaction/finish.ts';
import type { CursorTransactionHandle } from '../transaction/journal-file.ts';
import {
  assertStillAsPreviewed,
  type PreparedChange,
  performLegacyStep,
  publishPlugin,
  recordInstalled,
  settleAfter,
} from './within-transaction.ts';

export async function applyCursorRelease(
  session: IntegrationSession,
  plan: IntegrationPlan,
  change: PreparedChange,
): Promise<IntegrationApplyResult> {
  const { artifact, snapshot, guard } = change;
  // Settles leftovers and compares the preview with the disk before a transaction of our own
  // exists.
  await assertStillAsPreviewed(session, change);
  await assertCursorMarketplaceAbsent(session.home, snapshot);
  // Begun outside the `try`, because without a handle there would be nothing to settle.
  const handle = await beginCursorOuterTransaction(session, artifact, snapshot, guard);
  try {
    const outcome = await runSteps(plan, async (step) => {
      // The copy step publishes the plugin, and every other kind of step clears a legacy item
      // away.
      const result = await (step.kind === 'managed-copy'
        ? installAsSoleOwner(session, handle, change)
        : performLegacyStep(session, handle, snapshot, step));
      // A failed step settles the transaction here and returns instead of throwing, so the catch
      // below does not settle it a second time.
      return succeeded(result) ? result : { ...result, stderr: await settleAfter(result.stderr, session, handle) };
    });
    // Only a full success is finalized, since a failed step has already been settled.
    if (outcome.ok) await finalizeCursorOuterTransaction(session, handle);
    return outcome;
  } catch (cause) {
    // Takes what was thrown, by a step or by the finalizing. The settling comes first, so that the
    // new failure's text can also tell of a recovery that failed.
    throw new Failure(UNEXPLAINED, await settleAfter(errorMessage(cause), session, handle), { cause });
  }
}

async function installAsSoleOwner(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  { artifact, snapshot }: PreparedChange,
): Promise<CommandResult> {
  const assertSameLegacyItems = () => assertCursorLegacySnapshot(session, snapshot);
  const assertNoOtherCopy = () => assertCursorMarketplaceAbsent(session.home, snapshot);
  const assertBoth = () => assertNoOtherCopy().then(assertSameLegacyItems);
  // The whole comparison runs at the start and again before activation. In between only a
  // competing marketplace copy is looked for, and before the manifest only the extension's
  // identity.
  const result = await publishPlugin(session, handle, artifact, {
    beforeStart: assertBoth,
    beforeReserve: assertNoOtherCopy,
    beforeActivation: assertBoth,
    beforeManifest: () => assertCursorLegacyVsixIdentity(session, snapshot.legacyVsixIdentity),
  });
  // A failed publish is passed on as it is, and the caller settles the transaction.
  if (!succeeded(result)) return result;
  try {
    await recordInstalled(session, handle);
    return result;
  } catch (error) {
    // The plugin is already in place here, but could not be verified or recorded. Returning a
    // failed result makes the caller settle the transaction, and the installer's output is kept in
    // `stdout`.
    const failure = because('Native Cursor plugin verification failed', error);
    return { ...failedStep(failure, 'NATIVE_INSTALL_VERIFY_FAILED'), stdout: result.stdout };
  }
}
