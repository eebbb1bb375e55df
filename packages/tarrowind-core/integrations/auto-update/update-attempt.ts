/** One try at updating one agent's plugin, from the plan to the recorded result. */
import type {
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateResult } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isDevelopmentVersion, versionAtLeast } from '../../engine/release/plugin-versions.ts';
import { because, toldOf } from '../failures.ts';
import type { IntegrationManager } from '../integration-manager.ts';
import { type AutoUpdateSettings, nowIso, type Outcome } from './settings.ts';
import { verifiedArtifactOf } from './settings-file.ts';

/**
 * Names just the methods an update uses, so a caller need not supply a whole manager.
 */
export type Updater = Pick<
  IntegrationManager,
  | 'inspectAll'
  | 'prepareMaintenanceUpdatePlan'
  | 'applyPlan'
  | 'discardPlan'
  | 'publishedNativeVersion'
  | 'publishedIntegrationCatalog'
>;

/** Cursor's files may differ under the same version, so for a release the version alone proves nothing. */
export function needsProofOfFiles(hostId: IntegrationHostId, installed: string, published: string): boolean {
  return hostId === 'cursor' && installed === published && !isDevelopmentVersion(installed);
}

export function failed(failure: unknown): Outcome {
  return { kind: 'failed', detail: errorMessage(failure), sentence: toldOf(failure) };
}

export function upToDate(detail: string): Outcome {
  return { kind: 'skipped-up-to-date', detail };
}

/** Fails only when the settings cannot be written. */
export async function updateInstalledHost(
  manager: Updater,
  settings: AutoUpdateSettings,
  agent: IntegrationInspection,
): Promise<AutoUpdateResult> {
  const { hostId } = agent;
  // Taken before the plan is made and passed with every record below, so the next check is counted
  // from the start of this attempt and not from its end.
  const lastCheckedAt = nowIso();
  let plan: IntegrationPlan;
  try {
    plan = await manager.prepareMaintenanceUpdatePlan(hostId);
  } catch (error) {
    return settings.recordResult(hostId, failed(because('Could not create update plan', error)), { lastCheckedAt });
  }

  const record = ({ kind, ...rest }: Outcome, changes = {}) =>
    settings.recordResult(hostId, { kind, planId: plan.id, ...rest }, { lastCheckedAt, ...changes });
  // For hosts other than Cursor the first argument is `false`, which is no version, so `proof` is
  // empty and no artifact is stored for them.
  const proof = verifiedArtifactOf(
    hostId === 'cursor' && plan.targetVersion,
    plan.verifiedTargetArtifactSha256,
    plan.verifiedTargetTreeFingerprint,
  );
  try {
    const reason = reasonNotToApply(plan, agent);
    if (reason) {
      // Up to date by version number alone is not enough; the plan must also have found that the
      // files match. An empty object leaves an earlier `verifiedArtifact` as it is.
      const isProven = reason.kind === 'skipped-up-to-date' && plan.installedArtifactMatchesTarget;
      return await record(reason, isProven ? proof : {});
    }
    // Stored first, so that a crash in the middle is known at the next start.
    await record({ kind: 'running' }, { lastAttemptAt: lastCheckedAt }).catch(async (error) => {
      // Left as it is, the screen would tell for hours of an update that never began.
      await record(failed(error)).catch(() => {});
      // Ends the attempt before `applyPlan`, as an update that is not noted on disk could not be
      // recognised as interrupted later. The `finally` below still discards the plan.
      throw error;
    });
    // Both handlers go into one `then`, so a rejected `applyPlan` becomes a failed outcome that is
    // recorded like any other.
    const outcome = await manager.applyPlan(plan).then(
      (result) => outcomeOf(result, plan),
      (error) => failed(because('Update execution failed', error)),
    );
    return await record(outcome, outcome.kind === 'succeeded' ? proof : {});
  } finally {
    // Nothing is left to release of a plan that was applied.
    await manager.discardPlan(plan).catch(() => {});
  }
}

/**
 * Gives `undefined` when the plan should be applied. A plan for another host or action is turned
 * down before any of its other fields are trusted.
 */
function reasonNotToApply(plan: IntegrationPlan, agent: IntegrationInspection): Outcome | undefined {
  const { hostId, vextalVersion: installed } = agent;
  const { targetVersion: target, installedArtifactMatchesTarget: filesMatch } = plan;
  if (plan.hostId !== hostId || plan.action !== 'update') {
    return failed(new Failure(UNEXPLAINED, 'IntegrationManager returned a plan for the wrong host or action'));
  }
  // Comes before the status test, so that matching files count as up to date even when the plan is
  // blocked.
  if (hostId === 'cursor' && filesMatch) {
    return upToDate(
      target
        ? `Vextal ${target} is already current and exactly matches the signed catalog artifact`
        : 'The installed Cursor plugin exactly matches the signed catalog artifact',
    );
  }
  if (plan.status !== 'ready') {
    return {
      kind: 'blocked',
      detail: plan.blockedReason || 'Update plan is blocked',
      ...(plan.sentence && { sentence: plan.sentence }),
    };
  }
  // With 1.0.0 installed and 1.1.0 as target the update goes ahead; with 1.2.0 installed it does
  // not, so nothing is downgraded. If either version is unknown, the ready plan is applied.
  if (!installed || !target || !versionAtLeast(installed, target)) return undefined;
  // Cursor at 1.1.0 with target 1.1.0 is still updated when its files are known to differ. Where
  // the plan says nothing about the files, the version decides.
  if (filesMatch === false && needsProofOfFiles(hostId, installed, target)) return undefined;
  return upToDate(`Vextal ${installed} is already current (catalog ${target})`);
}

function outcomeOf(result: IntegrationApplyResult, plan: IntegrationPlan): Outcome {
  // A result that belongs to another plan proves nothing about this one, so it counts as failed
  // even if it reports success.
  if (result.planId !== plan.id || result.hostId !== plan.hostId || result.action !== plan.action) {
    return failed(new Failure(UNEXPLAINED, 'IntegrationManager returned a mismatched update result'));
  }
  const failure = result.status === 'blocked' ? 'blocked' : 'failed';
  // Success needs both `ok` and the matching status. If the two disagree the outcome is `failed`,
  // unless the status is `blocked`.
  const kind = result.ok && result.status === 'succeeded' ? 'succeeded' : failure;
  if (result.error) return { kind, detail: result.error, ...(result.sentence && { sentence: result.sentence }) };
  // Only a successful update that needs a restart has something to add, and the plan's own
  // instruction comes before the general one.
  if (kind !== 'succeeded' || !plan.restartRequired) return { kind };
  const restart = 'Restart or reload the agent before using the updated Vextal integration.';
  return { kind, detail: plan.activationInstruction || restart };
}
