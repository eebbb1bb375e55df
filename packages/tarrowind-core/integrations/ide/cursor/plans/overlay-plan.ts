/** The preview of an update where Cursor's marketplace has a retired import installed, which we cannot take from it. */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { because } from '../../../failures.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { hasExactSteps } from '../../../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../../../plans/prepared-plan.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { compareVersions, isStrictVersion } from '../../../versions.ts';
import { managedCursorPluginPath } from '../../managed-roots.ts';
import { cursorTreeMatches } from '../../prepared-tree.ts';
import { applyCursorOverlayUpdate } from '../apply/overlay-update.ts';
import { copyStep } from '../apply/steps.ts';
import type { PreparedChange } from '../apply/within-transaction.ts';
import { captureCursorLegacySnapshot } from '../legacy/current-state.ts';
import { assertOverlayFits, cursorBackendCacheOverlayMatches, overlayTargets } from '../overlay/cache-files.ts';
import { buildOverlay } from '../overlay/contents.ts';
import { readCursorBackendOwnership } from '../owners/backend-owner.ts';
import {
  assertCursorInstalledGuard,
  guardInstalledPlugin,
  readCursorInstalledPlugin,
} from '../owners/installed-plugin.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { refuseAsCurrent, refuseDowngrade, targetOf, withArtifact } from './with-artifact.ts';

const told = agentFailures.cursor;
const blocked = (refusal: Failure) => issueBlockedPlan('cursor', 'update', refusal);

/**
 * Nothing is written to Cursor here. Both refusals and unexpected errors become a blocked plan, so
 * a caller needs no separate handling for a failed preview.
 */
export async function prepareCursorBackendOverlayPlan(
  session: IntegrationSession,
  releases: ReleaseSource,
): Promise<IssuedPlan> {
  try {
    // The state is captured before a release is requested, so a refusal on local grounds needs no
    // artifact.
    const state = await captureState(session);
    if (state instanceof Failure) return blocked(state);
    return await withArtifact(releases, (artifact) => decide(session, { ...state, artifact }));
  } catch (error) {
    return blocked(because('Tarrowind could not prepare the Cursor update', error));
  }
}

/** A failure is the reason to refuse. */
async function captureState(session: IntegrationSession): Promise<Omit<PreparedChange, 'artifact'> | Failure> {
  const { plugin, localManaged, legacyCompatibilityState } = await readCursorInstalledPlugin(session.home);
  // Cursor is asked only if the import is still found on disk. Any answer but active refuses, so
  // an uncertain one does not count as consent.
  if (legacyCompatibilityState === 'absent' || (await readCursorBackendOwnership(session)) !== 'active') {
    return new Failure(told.changed, 'Cursor no longer reports the obsolete Vextal import. Refresh and check again.');
  }
  // The steps of this plan contain no removal of the extension, so it has to be gone beforehand.
  const extension = await queryCursorLegacyVsixIdentity(session);
  if (extension) {
    return new Failure(
      told.oldExtension,
      `Cursor reports the exact legacy VSIX ${extension} beside the obsolete Vextal import. Uninstall that extension in Cursor, then refresh and update again.`,
    );
  }
  const snapshot = await captureCursorLegacySnapshot(session, 'wiring');
  const targets = overlayTargets(snapshot);
  // Without an exact package to overlay, the update could not reach the copy that Cursor has.
  // Using otherCopy makes prepareCursorPlan add the path to look at.
  if (targets.length === 0) {
    const reason = 'Cursor did not expose the exact installed Vextal package, so Tarrowind left it unchanged.';
    return new Failure(told.otherCopy, reason);
  }
  // The results are dropped, so a target that does not fit can stop the plan only by throwing into
  // the catch of the caller.
  targets.forEach(assertOverlayFits);
  // A missing local plugin is no obstacle: the guard records that there was none, and decide
  // treats the release as newer.
  if (!localManaged) return { snapshot, guard: { state: 'missing' } };
  // Without a strict version, decide could not tell an update from a downgrade. A plugin whose
  // version reads latest stops here, with its folder named.
  if (!isStrictVersion(plugin.version)) {
    const reason = 'Cursor already has a native Vextal plugin, but its version could not be verified.';
    return new Failure(told.blocked, reason, { path: managedCursorPluginPath(session.home) });
  }
  const guard = await guardInstalledPlugin(session.home, plugin.version);
  await assertCursorInstalledGuard(session.home, guard);
  return { snapshot, guard };
}

async function decide(session: IntegrationSession, change: PreparedChange): Promise<IssuedPlan> {
  const { artifact, snapshot, guard } = change;
  // With release 1.0.0, an installed 0.9.0 gives a positive order, 1.0.0 gives 0 and 1.1.0 a
  // negative one. A missing plugin is given 1, so it can be neither a downgrade nor current.
  const order = guard.state === 'installed' ? compareVersions(artifact.version, guard.version) : 1;
  if (guard.state === 'installed' && order < 0) return refuseDowngrade('update', guard.version, artifact.version);
  const pluginPath = managedCursorPluginPath(session.home);
  const overlay = await buildOverlay(artifact, pluginPath);
  // An equal version proves nothing by itself. The local plugin and the overlay in Cursor's cache
  // must both match, since Cursor can refresh its cache and drop the overlay while our folder
  // stays intact. The file comparisons run only for equal versions.
  const isCurrent =
    order === 0 &&
    (await cursorTreeMatches(pluginPath, artifact.files)) &&
    (await cursorBackendCacheOverlayMatches(snapshot, overlay));
  if (isCurrent) return refuseAsCurrent(artifact);

  const steps = [copyStep(session.home, `Update Cursor to versioned Vextal ${artifact.version}`)];
  return issuePlan(
    {
      hostId: 'cursor',
      action: 'update',
      status: 'ready',
      steps,
      restartRequired: true,
      activationInstruction:
        'Cursor was not restarted. Finish your current work normally; the versioned Vextal update activates on the next normal Cursor reload.',
      ...targetOf(artifact),
      // Without this, the automatic updates would take an equal version for proof that nothing needs doing.
      ...(order === 0 && { installedArtifactMatchesTarget: false }),
    },
    {
      // The closures keep the steps, guard, snapshot and overlay of this preview. A plan handed
      // back with other steps is not accepted, and apply works from what was examined here instead
      // of building a new overlay.
      matchesAllowlist: (plan) => hasExactSteps(plan, steps),
      apply: (plan) => applyCursorOverlayUpdate(session, plan, change, overlay),
      // A failed cleanup is swallowed, so that giving up a plan does not itself fail.
      discard: () => artifact.cleanup().catch(() => {}),
    },
  );
}
