/** What follows from an agent's inspection alone. In each function the first condition that holds decides. */
import { type IntegrationInspection, isEarlierCursorInstall } from '@tarrowind/shared/app-records/integrations.ts';
import type { Tone } from '../../../windows/look/tone.ts';

export interface Line {
  label: string;
  tone: Tone;
}

/**
 * The badge compares a status label with this constant to decide whether to stay empty, so a
 * second spelling of it elsewhere would show up as a badge.
 */
export const MANAGED = 'Managed by Vextal';

export function line(label: string, tone: Tone = 'muted'): Line {
  return { label, tone };
}

export function isInstalled(agent: IntegrationInspection): boolean {
  // Only null or undefined falls back on the version: null with '1.0.0' counts as installed, while
  // a plain false wins over any version.
  return agent.vextalInstalled ?? Boolean(agent.vextalVersion);
}

/** The inspection told for certain whether the plugin is there. */
export function isChecked(agent: IntegrationInspection): boolean {
  // Only null stands for an unknown answer here; undefined passes, and isInstalled then goes by
  // the version.
  return agent.vextalInstalled !== null && !agent.inspectionError;
}

export function hasCursorOwnershipConflict(agent: IntegrationInspection): boolean {
  if (agent.cursorOwnershipConflict) return true;
  // The text is compared whole, so 'Legacy Cursor copy' by itself is no conflict here.
  return agent.hostId === 'cursor' && agent.marketplaceSource === 'Legacy Cursor copy + Tarrowind local';
}

export function statusPresentation(agent: IntegrationInspection): Line {
  if (!agent.detected) return line(agent.applicationPath ? 'App found · setup needed' : 'App not found');
  // Stands before the findings about installs and migrations, so a failed check hides them all.
  if (!isChecked(agent) || agent.codexLegacyInspectionPending) return line('Check failed', 'danger');
  if (agent.codexLegacyMigrationAvailable || agent.cursorDuplicateRecoveryAvailable) return line('Update available');
  if (agent.cursorBackendOverlayStale) return line('Needs attention', 'warn');
  // Asked before isInstalled, because an import can be active while vextalInstalled is false.
  if (agent.cursorBackendImportActive) return line(MANAGED, 'ok');
  if (agent.cursorCacheResiduePending || hasCursorOwnershipConflict(agent)) return line('Update paused');
  if (agent.cursorLegacyVsixMigrationAvailable) return line('Update available');
  if (isEarlierCursorInstall(agent)) return line('Update paused');
  if (!isInstalled(agent)) return line('Not installed');
  // Only an explicit false disables; a missing answer counts as enabled.
  return agent.vextalEnabled === false ? line('Disabled') : line(MANAGED, 'ok');
}

/** The line under the agent's name. */
export function identityLine(agent: IntegrationInspection): string {
  if (agent.vextalVersion) return `Vextal ${agent.vextalVersion}`;
  if (!agent.detected) {
    return agent.applicationPath
      ? 'Desktop app found · command-line connection needed'
      : 'Not detected on this machine';
  }
  // Comes before the error, so an active import is still told as installed after a failed check.
  if (agent.cursorBackendImportActive) return 'Vextal is installed';
  if (agent.inspectionError || agent.inspectionWarning) return 'Tarrowind couldn’t check this connection. Try Refresh.';
  return isInstalled(agent) ? 'Vextal is installed' : 'Vextal is not installed';
}

/** How the plugin can be removed, if at all. What Cursor imported by itself, only Cursor removes. */
export function integrationRemovalPresentation(agent: IntegrationInspection) {
  // An uncertain inspection offers no removal, even if a version was read.
  if (!agent.detected || !isChecked(agent)) return undefined;
  if (agent.cursorBackendImportActive) return 'open-cursor-plugins';
  // Any one of these findings withholds the uninstall, because it is not settled which copy of the
  // plugin would go.
  const ownerIsUnclear =
    isEarlierCursorInstall(agent) ||
    hasCursorOwnershipConflict(agent) ||
    agent.cursorCacheResiduePending ||
    agent.cursorLegacyVsixMigrationAvailable ||
    agent.codexLegacyMigrationAvailable ||
    agent.codexLegacyInspectionPending;
  return isInstalled(agent) && !ownerIsUnclear ? 'uninstall' : undefined;
}

/** A newer version or a migration waits for the user. */
export function agentUpdateActionable(agent: IntegrationInspection): boolean {
  // Cases where the offered step is a move to another setup, whatever the versions say.
  const migrates =
    agent.cursorDuplicateRecoveryAvailable ||
    agent.cursorBackendOverlayStale ||
    agent.cursorLegacyVsixMigrationAvailable ||
    agent.codexLegacyMigrationAvailable;
  // A failed inspection rules out a migration but not a newer version that is already known.
  return Boolean(agent.updateAvailable || (migrates && !agent.inspectionError));
}
