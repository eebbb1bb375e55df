/*
 * Carries out a previewed plan that brings a release into Claude Code or Codex. It first makes
 * sure that the agent is still as the preview saw it, then takes the steps in order and stops at
 * the first failure that `mayFail` does not excuse. For Codex, a `CacheProtection` is shared by
 * all steps and puts deleted plugin versions back after each agent command. Success is reported
 * only once the agent has confirmed the release; an error on the way becomes a failed result that
 * keeps the steps taken so far.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  IntegrationApplyResult,
  IntegrationPlan,
  IntegrationPlanStep,
  StepResult,
} from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { applyCodexLegacyMigration } from '../../codex/legacy/approved-migration.ts';
import { beginCodexLegacyMigration, type CodexLegacyTransaction } from '../../codex/legacy/journal.ts';
import { failureOf } from '../../failures.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { hasNativeCliDispatcher } from '../../launcher/native-dispatcher.ts';
import { migrateLegacyCliLauncher } from '../../launcher/replace-launcher.ts';
import { sameStepCommand } from '../../plans/plan.ts';
import { findMissingPrerequisite } from '../../plans/prerequisites.ts';
import { applyResultOf, stepResultOf } from '../../plans/run-steps.ts';
import { stageNativeMarketplace, verifyNativeMarketplace } from '../../releases/native-marketplace.ts';
import { type CommandResult, succeeded, successResult } from '../../runtime/command-runner.ts';
import { inspectMarketplaceHost } from '../inspect/inspect-host.ts';
import { commandStep, NATIVE_COMMANDS } from '../plugin-commands.ts';
import { CacheProtection } from './cache-protection.ts';
import { confirmNativeRelease } from './confirm-release.ts';
import { type PreparedNativeMarketplace, pluginFactsOf } from './prepared-release.ts';

/** Never fails: a failure is a result. No release folder is ever removed, for the agent may have it registered. */
export async function applyNativeMarketplacePlan(
  session: IntegrationSession,
  release: PreparedNativeMarketplace,
  plan: IntegrationPlan,
): Promise<IntegrationApplyResult> {
  const cache = new CacheProtection();
  const stepResults: StepResult[] = [];
  try {
    await assertAsPreviewed(session, release);
    // Must precede the first command, which may already delete versions. For Claude Code nothing
    // is begun, and the later calls on `cache` do nothing.
    if (release.artifact.host === 'codex') await cache.beginRelease(session, release);
    const migration = release.legacy && (await beginCodexLegacyMigration(release.legacy));
    for (const step of plan.steps) {
      const result = await perform(session, release, step, cache, migration);
      // Recorded before it is judged, so that a failed step is the last in the list.
      stepResults.push(stepResultOf(step, result));
      if (!succeeded(result) && !mayFail(release, step)) {
        throw failureOf(
          plan.hostId,
          result,
          result.stderr.trim() || result.errorCode || 'The agent could not activate Vextal.',
        );
      }
    }
    // Comes before the confirmation, so the old versions are settled even if the agent then fails
    // to confirm.
    await cache.finish();
    await confirmNativeRelease(session, release);
    return applyResultOf(plan, stepResults);
  } catch (error) {
    await cache.finishAfterFailure();
    const preserved = `${errorMessage(error)} Previous release files are preserved; retry with a fresh preview.`;
    // Versions that could not be put back matter more than what stopped the plan, so that message
    // wins; the first error stays as the cause.
    const failure = new Failure(UNEXPLAINED, cache.trouble ?? preserved, { cause: error });
    return applyResultOf(plan, stepResults, failure);
  } finally {
    // Needed on both ways out, or the journal would stay listed in `activeCodexCacheRecords` after
    // the plan has ended.
    cache.release();
  }
}

async function assertAsPreviewed(
  session: IntegrationSession,
  { artifact, program, previewed }: PreparedNativeMarketplace,
) {
  // Inspects anew, as the agent may have been changed or replaced while the user looked at the
  // preview. Nothing has been written at this point, so a refusal leaves no traces of the plan.
  const inspection = await inspectMarketplaceHost(session, artifact.host);
  if (
    inspection.inspectionError ||
    !session.stillRunsAs(artifact.host, program) ||
    !isDeepStrictEqual(pluginFactsOf(inspection), previewed)
  ) {
    const reason = 'The agent changed after the preview. Recheck and prepare a new preview.';
    throw new Failure(agentFailures[artifact.host].changed, reason);
  }
  const refusal = await findMissingPrerequisite(session, artifact.host);
  if (refusal) throw refusal;
}

async function perform(
  session: IntegrationSession,
  release: PreparedNativeMarketplace,
  step: IntegrationPlanStep,
  cache: CacheProtection,
  migration: CodexLegacyTransaction | undefined,
): Promise<CommandResult> {
  const { artifact, directory, program, legacy, launcher } = release;
  if (step.kind === 'managed-copy') {
    await stageNativeMarketplace(session.home, artifact);
    return successResult();
  }
  // What is old goes only once the agent has confirmed what replaces it.
  if (step.kind === 'managed-launcher' && launcher) {
    await confirmNativeRelease(session, release);
    return migrateLegacyCliLauncher(session.home, launcher, () => hasNativeCliDispatcher(session, artifact.host));
  }
  if (step.kind === 'managed-legacy-cleanup' && legacy && migration) {
    await confirmNativeRelease(session, release);
    return applyCodexLegacyMigration(session, legacy, migration);
  }
  // Checked before each command and not just once after the copy, since the files could change
  // between two steps.
  await verifyNativeMarketplace(directory, artifact);
  const result = await session.run(step.executable, step.args, session.applyTimeoutMs, program.env);
  // Runs before the result is returned, so a failed command gets its deletions undone too. If
  // restoring throws, that error replaces the result, and the step is missing from the list.
  await cache.restore();
  return result;
}

/**
 * Claude Code goes on listing a marketplace that it has removed, and refuses to remove it twice. So after an update that
 * broke off there this step always fails; the registration that follows replaces the old one either way.
 */
function mayFail({ artifact, program }: PreparedNativeMarketplace, step: IntegrationPlanStep): boolean {
  // A failed removal in Codex has no such excuse and ends the plan.
  const { unregister } = NATIVE_COMMANDS['claude-code'];
  return artifact.host === 'claude-code' && sameStepCommand(step, commandStep(program, unregister));
}
