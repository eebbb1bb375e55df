/** The checks of a change that is made while Cursor's marketplace has a retired import installed. */
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import type { InstallChecks } from '../install/install-plugin.ts';
import { assertCursorLegacySnapshotUnchanged, type CursorLegacySnapshot } from '../legacy/snapshot.ts';
import { assertBackendOwnerActive } from '../owners/backend-owner.ts';
import { assertCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';

export const OWNER_LOST =
  'Cursor no longer confirms the running Vextal owner; Tarrowind restored the previous native plugin';

/**
 * Runs the three checks in turn, and the first that throws ends the run. An owner lost since the
 * preview is therefore reported as OWNER_LOST before the extension or the legacy files are
 * compared.
 */
export async function assertCursorBackendOverlaySnapshot(session: IntegrationSession, snapshot: CursorLegacySnapshot) {
  await assertBackendOwnerActive(session, OWNER_LOST);
  await assertCursorLegacyVsixIdentity(session, snapshot.legacyVsixIdentity);
  await assertCursorLegacySnapshotUnchanged(snapshot);
}

/**
 * Calling this checks nothing yet. Each entry asks afresh when the installer reaches that stage,
 * so a change between two stages is still noticed.
 */
export function checksBesideBackend(session: IntegrationSession, snapshot: CursorLegacySnapshot): InstallChecks {
  const check = () => assertCursorBackendOverlaySnapshot(session, snapshot);
  return {
    beforeStart: check,
    beforeReserve: check,
    beforeActivation: check,
    // Narrower than the other three: only the extension's identity is compared here.
    beforeManifest: () => assertCursorLegacyVsixIdentity(session, snapshot.legacyVsixIdentity),
  };
}
