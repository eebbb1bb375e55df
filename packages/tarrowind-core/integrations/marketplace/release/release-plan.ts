/** The plan that installs or updates the plugin in Claude Code or Codex, from a marketplace folder that we lay out. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { findVersionsToKeep } from '../../codex/cache/backup.ts';
import { because } from '../../failures.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { prepareLegacyCliLauncherMigration } from '../../launcher/legacy-launchers.ts';
import { issueBlockedPlan } from '../../plans/blocked-plan.ts';
import { hasExactSteps } from '../../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../../plans/prepared-plan.ts';
import { refuseWithoutPrerequisite } from '../../plans/prerequisites.ts';
import { assertNoLinkToReleases } from '../../releases/native-marketplace.ts';
import { type PreparedNativeArtifact, requireManagedMarketplace } from '../../releases/prepare-artifact.ts';
import { type MarketplaceHostId, nativeReleaseDirectory } from '../../releases/release-folders.ts';
import type { ReleaseSource } from '../../releases/release-source.ts';
import { compareVersions } from '../../versions.ts';
import { captureSettledWiring } from '../inspect/codex-state.ts';
import { inspectMarketplaceHost } from '../inspect/inspect-host.ts';
import { isRegisteredElsewhere } from '../inspect/marketplace.ts';
import { applyNativeMarketplacePlan } from './apply-release.ts';
import { type PreparedNativeMarketplace, pluginFactsOf, releaseSteps } from './prepared-release.ts';

const ACTIVATION = {
  'claude-code': 'Restart Claude Code and approve plugin trust if asked.',
  codex: 'Start a new Codex task and approve plugin hooks if asked. Existing tasks keep their current plugin.',
};

const RECHECK = 'Recheck this agent before installing Vextal.';

/**
 * What is asked for. With maintenance set nobody previews the plan, so cases that need the user's
 * consent are blocked instead of planned.
 */
export interface ReleaseRequest {
  hostId: MarketplaceHostId;
  action: 'install' | 'update';
  maintenance: boolean;
}

/**
 * Runs its checks from cheap to costly: what the agent reports, who owns the marketplace,
 * prerequisites and legacy wiring, and only then the fetching of a release. Each refusal becomes a
 * blocked plan, whether it is returned directly or thrown and turned into one by the catch.
 */
export async function prepareNativeMarketplacePlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  { hostId, action, maintenance }: ReleaseRequest,
): Promise<IssuedPlan> {
  const { home } = session;
  const told = agentFailures[hostId];
  const blocked = (sentence: Sentence, reason: string) =>
    issueBlockedPlan(hostId, action, new Failure(sentence, reason));
  // Declared outside the try so that the catch can clean up a release that was fetched before a
  // later step failed.
  let artifact: PreparedNativeArtifact | undefined;
  try {
    const inspection = await inspectMarketplaceHost(session, hostId);
    const previewed = pluginFactsOf(inspection);
    const program = session.programs.get(hostId);
    if (!program) return blocked(told.notFound, RECHECK);
    // Null means that it is not known whether the plugin is installed, which differs from false.
    // Planning on it could choose the wrong command, so the user is asked to recheck.
    if (previewed.installed === null || inspection.inspectionError) {
      const { plan } = issueBlockedPlan(hostId, action, new Failure(inspection.sentence ?? UNEXPLAINED, RECHECK));
      return { plan: { ...plan, ...(inspection.attentionPath && { attentionPath: inspection.attentionPath }) } };
    }
    // Comes after the null check, so a falsy value here really means not installed.
    if (maintenance && !previewed.installed) {
      return blocked(told.notInstalled, 'Automatic updates never perform a first install.');
    }
    // Both agents can only be brought to a new release with the plugin turned on.
    if (maintenance && previewed.enabled === false) {
      return blocked(told.turnedOff, 'Automatic updates leave a disabled plugin as it is.');
    }
    const marketplace = session.marketplaceStates.get(hostId);
    if (!marketplace || marketplace.state === 'unknown' || marketplace.state === 'conflict') {
      return blocked(told.otherCopy, 'Tarrowind could not verify the Vextal marketplace owner. Recheck the agent.');
    }
    // Leaving a marketplace registered elsewhere changes where the plugin comes from, so it waits
    // for a plan that the user previews.
    if (maintenance && (await isRegisteredElsewhere(home, hostId, marketplace))) {
      return blocked(told.updateFirst, 'Open Tarrowind to preview the switch to Git-free updates.');
    }
    const refusal = await refuseWithoutPrerequisite(session, hostId, action);
    if (refusal) return refusal;
    const legacy = hostId === 'codex' ? await captureSettledWiring(session) : undefined;
    if (legacy && maintenance) {
      return blocked(told.updateFirst, 'Review the legacy integration migration in Tarrowind first.');
    }
    // Called for its refusal alone, as the result is dropped: something in the cache that could
    // not be put back after an update is reported now, before anything is fetched or changed.
    // Legacy wiring skips this check.
    if (hostId === 'codex' && previewed.installed && !legacy) {
      await findVersionsToKeep(home, session.env, previewed.version);
    }

    await assertNoLinkToReleases(home, hostId);
    // From here on refusals are thrown instead of returned, because the catch is what cleans up
    // the artifact. A plain return of a blocked plan below this line would leave the fetched files
    // behind.
    artifact = await releases.marketplaceArtifact(hostId);
    if (session.includedRuntime) requireManagedMarketplace(artifact, session.platform);
    // An equal version passes, so the same release can be installed again. With 1.0.0 installed, a
    // release 0.9.0 compares below zero and is refused.
    if (compareVersions(artifact.version, previewed.version) < 0) {
      throw new Failure(told.newerInstalled, 'The signed release would downgrade this integration.');
    }
    // The legacy installation has a version of its own, which the comparison above does not cover.
    if (legacy && compareVersions(artifact.version, legacy.version) < 0) {
      throw new Failure(told.newerInstalled, 'The signed release is older than the legacy installation.');
    }
    const directory = await nativeReleaseDirectory(home, artifact);
    // A migration of legacy wiring takes the launcher along.
    const launcher = legacy ? undefined : await prepareLegacyCliLauncherMigration(session, hostId);
    // Claude Code spares a removed marketplace's plugins only while its settings are those of the working folder too.
    const keepsRegistration = hostId === 'claude-code' && Boolean(session.env.CLAUDE_CONFIG_DIR);
    // Gathers what the steps are computed from, so that the preview and the later check of the
    // plan work on the same facts.
    const release = { artifact, directory, program, previewed, keepsRegistration, legacy, launcher };
    return issueReleasePlan(session, action, release);
  } catch (error) {
    // Does nothing if no release was fetched yet. An error of the cleanup is swallowed so that the
    // user still learns the first one.
    await artifact?.cleanup().catch(() => {});
    const refusal = because('Could not prepare the verified release', error);
    return issueBlockedPlan(hostId, action, refusal, 'RELEASE_UNAVAILABLE');
  }
}

/**
 * Hands the artifact over to the issued plan, which from now on has to clean it up through
 * discard.
 */
function issueReleasePlan(
  session: IntegrationSession,
  action: ReleaseRequest['action'],
  release: PreparedNativeMarketplace,
): IssuedPlan {
  const { artifact } = release;
  return issuePlan(
    {
      hostId: artifact.host,
      action,
      status: 'ready',
      steps: releaseSteps(release),
      restartRequired: true,
      targetVersion: artifact.version,
      delivery: 'verified-local-marketplace',
      activationInstruction: ACTIVATION[artifact.host],
    },
    {
      // The steps are computed again from the release held here, so a plan whose steps differ from
      // those previewed does not match.
      matchesAllowlist: (plan) => hasExactSteps(plan, releaseSteps(release)),
      apply: (plan) => applyNativeMarketplacePlan(session, release, plan),
      discard: () => artifact.cleanup(),
    },
  );
}
