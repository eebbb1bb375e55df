/** The plan of an install or an update: into the root that has the plugin, or else the one that the agent offers. */
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { because } from '../../../failures.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { hasExactSteps, managedStep } from '../../../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../../../plans/prepared-plan.ts';
import { refuseWithoutPrerequisite } from '../../../plans/prerequisites.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { compareVersions } from '../../../versions.ts';
import { managedAntigravityPluginPath } from '../../managed-roots.ts';
import { validateAntigravityArtifact } from '../../prepared-tree.ts';
import { archivesFolder } from '../archives.ts';
import { captureAntigravityInstalledGuards } from '../installed-guard.ts';
import { snapshotAntigravityPlugin } from '../owned-plugin.ts';
import type { InstallMode } from '../plugin-roots.ts';
import { prepareAntigravityLegacyWiring } from '../wiring/snapshot.ts';
import { applyAntigravityInstall, INSTALLED, type PreparedInstall } from './apply-install.ts';

type Action = 'install' | 'update';

const told = agentFailures.antigravity;

const LEGACY_CLEANUP = managedStep(
  'managed-legacy-cleanup',
  ['backup-and-remove-owned-antigravity-legacy'],
  'Back up and remove exact legacy Vextal Antigravity hooks, MCP wiring, and generated paths',
);

/**
 * Refusals and errors inside the `try` come back as blocked plans. The checks on what is installed
 * come before the artifact is fetched, so most refusals have nothing to clean up.
 */
export async function prepareAntigravityInstallPlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  { action, maintenance }: { action: Action; maintenance: boolean },
  installMode: InstallMode | undefined,
): Promise<IssuedPlan> {
  const blocked = (sentence: Sentence, reason: string) =>
    issueBlockedPlan('antigravity', action, new Failure(sentence, reason));
  const failed = (refusal: Failure) => issueBlockedPlan('antigravity', action, refusal, null);
  const program = session.programs.get('antigravity');
  // Only the `agy` mode needs the program. The app's own root is filled without it.
  if (!installMode || (installMode === 'agy' && !program)) {
    const reason =
      'Antigravity has not been detected by the current inventory. Refresh integrations before preparing an install.';
    return failed(new Failure(told.notFound, reason));
  }
  const refusal = await refuseWithoutPrerequisite(session, 'antigravity', action);
  if (refusal) return refusal;

  // Declared outside the `try` so that the `catch` can clean it up. It is still undefined when the
  // failure came before the fetch.
  let artifact: PreparedArtifact | undefined;
  try {
    const { 'managed-ide': managed, agy: ofAgy } = await captureAntigravityInstalledGuards(session.home);
    if (managed.plugin && ofAgy.plugin) {
      const reason =
        'Vextal is installed in both Antigravity plugin roots. Resolve the duplicate before installing or updating either copy.';
      const twice = new Failure(told.installedTwice, reason, { path: managed.destination });
      return issueBlockedPlan('antigravity', action, twice);
    }
    // A root that already has the plugin wins over `installMode`. With a plugin in the app's root
    // and the mode `agy`, this is false and the update stays there; with a plugin in the root of
    // `agy`, it is true in either mode. The mode decides only when both roots are empty.
    const throughAgy = ofAgy.plugin !== undefined || (!managed.plugin && installMode === 'agy');
    // Still possible after the check above: the mode can be `managed-ide` while the existing
    // plugin lies in the root of `agy`.
    if (throughAgy && !program) {
      return blocked(
        told.managerMissing,
        'The existing Antigravity plugin belongs to the agy manager, but agy is unavailable. Restore agy and refresh before changing it.',
      );
    }
    // The second guard goes along in the plan, and the apply asserts it again before anything is
    // changed.
    const [target, alternate] = throughAgy ? [ofAgy, managed] : [managed, ofAgy];
    // What cannot be kept is better known before anything moves.
    if (target.plugin) await archivesFolder(session.home, false);
    const legacy = await prepareAntigravityLegacyWiring(session.home);
    // A maintenance run stops here, because moving the legacy wiring is left to a plan that
    // somebody reviews.
    if (legacy && maintenance) {
      return blocked(told.updateFirst, 'Review the legacy integration migration in Tarrowind first.');
    }
    // Both ways note each of its files first; without them its folder moves as it is.
    if (target.plugin && (legacy || throughAgy)) await snapshotAntigravityPlugin(target.destination, INSTALLED);
    // From here on there is something to release. Each way out must either clean the artifact up
    // or hand it to an issued plan.
    artifact = await releases.ideArtifact('antigravity');
    validateAntigravityArtifact(artifact);
    // Asked only for an update of an existing plugin. An explicit install may put the same or an
    // older version over it.
    const needless = action === 'update' && target.plugin && whyNoUpdate(target.plugin.version, artifact.version);
    if (needless) {
      await artifact.cleanup();
      return issueBlockedPlan('antigravity', action, needless);
    }
    return issueInstallPlan(session, action, {
      artifact,
      target,
      alternate,
      legacy,
      agy: throughAgy ? program : undefined,
    });
  } catch (error) {
    // An error of the cleanup is dropped, so that the one that stopped the preparation is the one
    // reported.
    await artifact?.cleanup().catch(() => {});
    return failed(because('Tarrowind could not prepare a verified Antigravity artifact', error));
  }
}

function whyNoUpdate(installed: string, published: string): Failure | undefined {
  // The published version is compared with the installed one, so a positive order means an update.
  // With 1.3.0 published and 1.4.0 installed the order is negative, and the plan is refused as a
  // downgrade.
  const order = compareVersions(published, installed);
  if (order > 0) return undefined;
  if (order === 0) {
    const reason = `Vextal ${installed} is already installed in Antigravity. No update is needed.`;
    return new Failure(told.alreadyInstalled, reason);
  }
  return new Failure(
    told.newerInstalled,
    `Antigravity already has Vextal ${installed}, which is newer than the signed catalog version ${published}. Update refused to downgrade it.`,
  );
}

function issueInstallPlan(session: IntegrationSession, action: Action, install: PreparedInstall): IssuedPlan {
  const { artifact, legacy, agy } = install;
  // The install must stay first: the legacy wiring is taken away only once the new plugin is in
  // place and verified.
  const steps = [installStep(session.home, action, install), ...(legacy ? [LEGACY_CLEANUP] : [])];
  const restartRequired = artifact.restart !== 'none';
  return issuePlan(
    { hostId: 'antigravity', action, status: 'ready', steps, restartRequired, targetVersion: artifact.version },
    {
      // The same `steps` array serves the preview and this check. When `agy` is used, it must also
      // still be the program that was seen at the preview.
      matchesAllowlist: (plan) => hasExactSteps(plan, steps) && (!agy || session.stillRunsAs('antigravity', agy)),
      apply: (plan) => applyAntigravityInstall(session, plan, install),
      // The issued plan now holds the artifact, so its release moves here.
      discard: () => artifact.cleanup().catch(() => {}),
    },
  );
}

function installStep(home: string, action: Action, { artifact, agy }: PreparedInstall): IntegrationPlanStep {
  const what = `${action === 'install' ? 'Install' : 'Update'} verified Vextal ${artifact.version}`;
  if (agy) {
    // `agy` installs straight from the prepared folder, which must therefore exist until this step
    // has run.
    const args = ['plugin', 'install', artifact.pluginDirectory];
    return { executable: agy.executable, args, description: `${what} with the Antigravity plugin manager` };
  }
  // Shown and matched, but not executed: the apply calls the installer directly and passes a
  // step's arguments on to `agy` alone.
  const args = ['install-verified-plugin', managedAntigravityPluginPath(home)];
  return managedStep('managed-copy', args, `${what} in Antigravity's global plugin directory`);
}
