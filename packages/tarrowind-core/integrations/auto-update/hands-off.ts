/** When an automatic update leaves an agent alone, whatever is published. */
import {
  type IntegrationHostId,
  type IntegrationInspection,
  isEarlierCursorInstall,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { Outcome } from './settings.ts';

/**
 * An empty `inspectionError` counts as none and gives way to the general wording.
 */
export function notDetected(hostId: IntegrationHostId, inspectionError?: string): Outcome {
  return { kind: 'skipped-host-not-detected', detail: inspectionError || `${hostId} was not detected` };
}

/** It never installs, never migrates, and never touches a plugin whose owner is not proven. */
export function reasonToLeaveAlone(agent: IntegrationInspection): Outcome | undefined {
  // The order of the tests decides which reason is told when several apply. A pending legacy
  // inspection of Codex, for instance, comes before the question whether the plugin is installed.
  // The result is `undefined` when nothing speaks against an update.
  const { inspectionError, inspectionWarning } = agent;
  if (!agent.detected) return notDetected(agent.hostId, inspectionError);
  if (agent.codexLegacyInspectionPending) {
    const detail =
      inspectionWarning ||
      'Tarrowind could not safely verify the existing Codex ownership. This update check left Codex unchanged.';
    return { kind: 'skipped-ownership-unresolved', detail };
  }
  if (agent.vextalInstalled === false) {
    return { kind: 'skipped-not-installed', detail: 'Vextal is not installed; auto-update never performs an install' };
  }
  // `null` means that the inspection could not tell, which is kept apart from a plain `false` so
  // that the user is not told the plugin is missing.
  if (agent.vextalInstalled === null) {
    const detail = inspectionError || 'Vextal installation state could not be verified';
    return { kind: 'skipped-inspection-unavailable', detail, ...(agent.sentence && { sentence: agent.sentence }) };
  }
  if (agent.codexLegacyMigrationAvailable) {
    const detail =
      'Tarrowind found verified legacy Codex wiring that requires an approved migration. This update check left Codex unchanged; review the Migrate action in Tarrowind when ready.';
    return { kind: 'migration-available', detail };
  }
  const doubt = cursorOwnershipDoubt(agent);
  // The inspection's own words come before the general ones from `cursorOwnershipDoubt`, which
  // serve only when it gave none.
  return doubt && { kind: 'skipped-ownership-unresolved', detail: inspectionError || inspectionWarning || doubt };
}

function cursorOwnershipDoubt(agent: IntegrationInspection) {
  // Asked first, because an available recovery outweighs the signs of doubt below: with both this
  // and `cursorOwnershipConflict` set, the update may go on.
  if (agent.cursorDuplicateRecoveryAvailable) return undefined;
  if (agent.cursorCacheResiduePending) {
    return 'Cursor files do not prove which Vextal owner is enabled. Tarrowind is leaving the existing files unchanged.';
  }
  if (agent.cursorOwnershipConflict) {
    return 'Tarrowind detected duplicate Cursor ownership but Cursor does not expose an authoritative enabled-plugin signal. The verified native plugin tree stays unchanged.';
  }
  if (!isEarlierCursorInstall(agent)) return undefined;
  return 'Cursor plugin files are present, but Cursor does not expose which owner is enabled. Tarrowind left them unchanged.';
}
