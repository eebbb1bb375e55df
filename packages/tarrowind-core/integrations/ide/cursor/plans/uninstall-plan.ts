/** The preview of a removal. It is refused while another owner would keep the plugin running, unless we can detach it. */
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { because } from '../../../failures.ts';
import { namePath } from '../../../files/path-failure.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { hasExactSteps } from '../../../plans/plan.ts';
import { type IssuedPlan, issuePlan, type PreparedPlan } from '../../../plans/prepared-plan.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { isStrictVersion } from '../../../versions.ts';
import { cursorTreeMatches } from '../../prepared-tree.ts';
import { applyCursorBackendRemoval, applyCursorRemoval } from '../apply/removal.ts';
import { legacySteps, uninstallStep } from '../apply/steps.ts';
import { captureCursorLegacySnapshot } from '../legacy/current-state.ts';
import { readCursorBackendOwnership } from '../owners/backend-owner.ts';
import { settledPluginFolder } from '../owners/installed-plugin.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { readCursorMarketplaceInventory } from '../owners/marketplace-cache.ts';
import { retiredImportPaths } from '../owners/retired-import-paths.ts';
import { readCursorNativeVersion, readCursorPluginMetadata } from '../publication/plugin-identity.ts';
import { type CursorUninstallPreview, captureCursorUninstallPreview, SELECTED_PLUGIN } from '../uninstall/preview.ts';
import { withArtifact } from './with-artifact.ts';

/**
 * Builds the plan for taking the plugin out of Cursor: either a blocked plan that carries the
 * reason, or a ready one with its steps and the work to apply them. `prepare` checks for the old
 * extension, then the plugin folder, the marketplace inventory and the version, and the first
 * check that fails ends the run. What passes is captured in a preview. That preview goes to
 * `issueReady` and into the `apply` callback, whether the native plugin goes alone or together
 * with an old import.
 */
const told = agentFailures.cursor;
const refuse = (refusal: Failure) => issueBlockedPlan('cursor', 'uninstall', refusal);
const blocked = (sentence: Sentence, reason: string) => refuse(new Failure(sentence, reason));

/**
 * An error thrown at any point in `prepare` becomes a blocked plan here, so the caller gets a
 * refusal to show instead of a rejected promise.
 */
export function prepareCursorUninstallPlan(session: IntegrationSession, releases: ReleaseSource): Promise<IssuedPlan> {
  return prepare(session, releases).catch((error) =>
    refuse(because('Tarrowind could not safely prepare the owned Cursor uninstall', error)),
  );
}

async function prepare(session: IntegrationSession, releases: ReleaseSource): Promise<IssuedPlan> {
  const extension = await queryCursorLegacyVsixIdentity(session);
  if (extension) {
    return blocked(
      told.oldExtension,
      `Cursor reports the exact legacy VSIX ${extension}. Tarrowind will not remove its verified native plugin while another installed owner exists.`,
    );
  }
  const folder = await settledPluginFolder(session.home);
  const { native, legacyCompatibilityState } = await readCursorMarketplaceInventory(session.home);
  // Every state but 'absent' counts as an import, so an undecided one also has to pass the
  // ownership check below.
  const hasImport = legacyCompatibilityState !== 'absent';
  if (!folder) {
    // With no folder there is nothing to remove; the two refusals only tell a possible foreign
    // copy from no copy at all.
    return native || hasImport
      ? blocked(
          told.otherCopy,
          "Cursor's marketplace or import system may own Vextal. Tarrowind cannot prove those host-owned files inactive and will not remove them.",
        )
      : blocked(told.notInstalled, 'No Tarrowind-managed native Cursor plugin is installed.');
  }
  // A marketplace copy always blocks. An import blocks unless its ownership reads 'active', the
  // one case that `prepareBackendRemoval` takes on. Ownership is queried only when there is an
  // import and no marketplace copy.
  if (native || (hasImport && (await readCursorBackendOwnership(session)) !== 'active')) {
    return blocked(
      told.otherCopy,
      'Cursor ownership is unresolved. Tarrowind will not remove its verified native plugin while filesystem residue could represent another owner that it cannot disable or verify.',
    );
  }
  // With ownership required, a manifest without a version takes the one from the package. That is
  // not enough to go on: if only the package says 1.2.0, `version` is 1.2.0 here, but
  // `readCursorNativeVersion` throws, its catch gives null, and the plan is refused.
  const version = (await readCursorPluginMetadata(folder, true).catch(namePath(folder)))?.version;
  // The removal also needs the package to agree with the manifest.
  if (
    !isStrictVersion(version) ||
    version !== (await readCursorNativeVersion(folder, SELECTED_PLUGIN).catch(() => null))
  ) {
    const reason =
      'The local Cursor Vextal directory is not an exact Tarrowind-owned plugin with a safe version. Tarrowind left it untouched.';
    return refuse(new Failure(told.blocked, reason, { path: folder }));
  }
  // Captured once the version is settled and before the paths part, so both kinds of removal
  // describe and apply the same state.
  const preview = await captureCursorUninstallPreview(session.home, folder, version);
  if (hasImport) return prepareBackendRemoval(session, releases, preview);
  // Nothing was downloaded on this path, so there are no steps to put first and nothing to
  // discard.
  return issueReady(preview, [], {
    apply: (plan) => applyCursorRemoval(session, plan, preview),
    discard: async () => {},
  });
}

/**
 * Plans the removal of two owners together, the old import and the native plugin. This path needs
 * the published artifact, which the plain removal does without.
 */
async function prepareBackendRemoval(
  session: IntegrationSession,
  releases: ReleaseSource,
  preview: CursorUninstallPreview,
) {
  const { version, pluginPath, pluginIdentity: identity } = preview;
  const snapshot = await captureCursorLegacySnapshot(session, 'wiring');
  // Without a captured path there is nothing on disk to name as the import, so the plan stops
  // before anything is downloaded.
  if (retiredImportPaths(snapshot).length === 0) {
    return blocked(
      told.otherCopy,
      'Cursor reports an active retired Vextal owner, but Tarrowind could not capture its exact on-disk package. Nothing was removed.',
    );
  }
  return withArtifact(releases, async (artifact) => {
    // The version is compared first, as it is the cheaper test: an installed 1.2.0 against a
    // published 1.3.0 is refused without comparing the trees. A refusal here also lets
    // `withArtifact` delete the download.
    if (artifact.version !== version || !(await cursorTreeMatches(pluginPath, artifact.files))) {
      return blocked(
        told.updateThenRemove,
        `Cursor's installed Vextal ${version} does not exactly match the signed catalog artifact. Tarrowind left both owners untouched.`,
      );
    }
    const change = { artifact, snapshot, guard: { state: 'installed', identity, version } as const };
    return issueReady(preview, legacySteps(snapshot), {
      apply: (plan) => applyCursorBackendRemoval(session, plan, change, preview),
      // A ready plan owns the downloaded files, so discarding it has to delete them. A failed
      // cleanup is swallowed and does not make the discard fail.
      discard: () => artifact.cleanup().catch(() => {}),
    });
  });
}

function issueReady(
  preview: CursorUninstallPreview,
  stepsBefore: IntegrationPlanStep[],
  work: Omit<PreparedPlan, 'matchesAllowlist'>,
): IssuedPlan {
  // The removal of the plugin comes last, after any steps for the old import. The same array goes
  // into the plan and into `matchesAllowlist`, so a plan is checked against exactly the steps that
  // were issued.
  const steps = [...stepsBefore, uninstallStep(preview)];
  return issuePlan(
    {
      hostId: 'cursor',
      action: 'uninstall',
      status: 'ready',
      steps,
      restartRequired: true,
      activationInstruction:
        'Tarrowind will not restart or reload Cursor automatically. Finish your current work, then restart Cursor when convenient so it releases the removed Vextal integration.',
      targetVersion: preview.version,
    },
    { ...work, matchesAllowlist: (plan) => hasExactSteps(plan, steps) },
  );
}
