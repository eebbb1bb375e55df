/** What an agent's card says and offers. The order of the conditions is the decision. */
import { type IntegrationInspection, isEarlierCursorInstall } from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateResult } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import {
  hasCursorOwnershipConflict,
  isChecked,
  isInstalled,
  type Line,
  line,
  MANAGED,
  statusPresentation,
} from './agent-status.ts';
import { integrationRuntimeActivity, type RuntimeActivity } from './runtime-activity.ts';
import { currentUpdateResult, isKnownCurrent, type UpdateHistory } from './update-result.ts';

export interface CardAction {
  /**
   * Decides what the action is, while the label is only its wording: 'Review setup', 'Check
   * again', 'Retry' and 'Check' are all of kind 'update'.
   */
  kind: 'recheck' | 'update' | 'install';
  label: string;
  emphasis: 'primary' | 'secondary';
}

export interface CardPresentation {
  status: Line;
  /**
   * Absent when there is nothing to say about versions, as for an agent that was not found.
   */
  update?: Line;
  /** Why an update failed, or could not be looked for. */
  reason?: string;
  activity?: RuntimeActivity | undefined;
  action?: CardAction;
}

/**
 * Every field is optional, status included, so an offer can also replace the agent's own status.
 */
type Offer = Partial<CardPresentation>;

const updateAction = (label: string, emphasis: CardAction['emphasis'] = 'secondary'): CardAction => ({
  kind: 'update',
  label,
  emphasis,
});

/**
 * Several branches return these same objects, and the spread below copies only their top level.
 * The nested line and action are shared between cards and must not be changed in place.
 */
const AVAILABLE: Offer = { update: line('Update available'), action: updateAction('Update', 'primary') };
const PAUSED: Offer = { update: line('Update paused') };

export function integrationCardPresentation(
  agent: IntegrationInspection,
  history: UpdateHistory = {},
  now = Date.now(),
): CardPresentation {
  // Undefined from setupOffer means that nothing is left to settle. An empty object is a decision
  // too: it ends the search with no offer, so remembered results are not looked at.
  const offer = setupOffer(agent) ?? updateOffer(agent, currentUpdateResult(agent, history, now));
  // The offer is spread last, so that a status it carries wins.
  return { status: statusPresentation(agent), ...offer };
}

/** Whatever must be settled before versions are worth comparing. */
function setupOffer(agent: IntegrationInspection): Offer | undefined {
  if (agent.codexLegacyInspectionPending) {
    return {
      update: line('Check failed', 'danger'),
      action: { kind: 'recheck', label: 'Recheck', emphasis: 'secondary' },
    };
  }
  // Comes before the comparison of versions, so even a current plugin gets 'Improved setup
  // available'.
  if (agent.nativeMarketplaceMigrationAvailable) {
    return { update: line('Improved setup available'), action: updateAction('Review setup', 'primary') };
  }
  if (agent.cursorDuplicateRecoveryAvailable) return AVAILABLE;
  if (agent.cursorBackendOverlayStale && !agent.inspectionError) {
    // Sets the status itself, because statusPresentation would say 'Check failed' if
    // vextalInstalled were null.
    return { ...AVAILABLE, status: line('Needs attention', 'warn') };
  }
  // Residue alone does not hold up a plugin that is known to be current; an ownership conflict
  // pauses it in any case.
  if ((agent.cursorCacheResiduePending && !isKnownCurrent(agent)) || hasCursorOwnershipConflict(agent)) return PAUSED;
  const migrates = agent.cursorLegacyVsixMigrationAvailable || agent.codexLegacyMigrationAvailable;
  if (migrates && !agent.inspectionError) return AVAILABLE;
  // Must return an empty object: undefined would let a remembered result offer an update for an
  // agent that cannot take one.
  if (isEarlierCursorInstall(agent) || !agent.detected || !isChecked(agent)) return {};
  // An active import goes on to the update lines even if isInstalled is false, and so is never
  // offered an install.
  if (isInstalled(agent) || agent.cursorBackendImportActive) return undefined;
  return { action: { kind: 'install', label: 'Install', emphasis: 'primary' } };
}

function updateOffer(agent: IntegrationInspection, result: AutoUpdateResult | undefined): Offer {
  // Without a remembered result no case matches, and the published version decides.
  switch (result?.kind) {
    case 'running':
      return { update: line('Checking…') };
    case 'skipped-ownership-unresolved':
      return PAUSED;
    case 'blocked':
      return { update: line('Update pending'), action: updateAction('Check again') };
    // Of the checks that found nothing to update, the inspection has disproved every other kind by now.
    case 'failed':
    case 'skipped-not-installed':
      // 'skipped-not-installed' gets here only with an active import. setupOffer has already
      // answered for other agents without the plugin, and isDisproved drops the kind where the
      // plugin is installed.
      return {
        update: result.kind === 'failed' ? line('Update failed', 'danger') : line('Check unavailable'),
        reason: TarrowindCopy.updateError(agent.hostId, result.sentence ?? result.detail),
        action: updateAction('Retry'),
      };
  }
  const activity = integrationRuntimeActivity(agent);
  const current = { update: line('Up to date', 'ok'), activity };
  // Asked before a remembered success, so a release that came out since shows as available.
  // Undefined means that the published version is not known.
  if (agent.publishedVersion !== undefined) return agent.updateAvailable ? AVAILABLE : current;
  if (agent.cursorBackendImportActive) return { update: line('Installed', 'ok') };
  // With no published version to compare, a success that is still fresh is enough for 'Up to
  // date'.
  if (result?.kind === 'skipped-up-to-date' || result?.kind === 'succeeded') return current;
  return { update: line('Not checked recently'), activity, action: updateAction('Check') };
}

/** Empty when it would tell nothing new. */
export function integrationStatusBadgeLabel({ status, update }: CardPresentation): string {
  // 'Update paused' as both status and update line is thus shown once, in the line.
  return status.label === MANAGED || status.label === update?.label ? '' : status.label;
}

/** The card's one status line. A restart that is due takes its place. */
export function integrationRowStatus({ update, activity }: CardPresentation) {
  // The activity's label replaces the update line instead of following it, and its detail becomes
  // the title.
  if (activity?.tone === 'warn') return { ...line(activity.label, 'warn'), sub: undefined, title: activity.detail };
  return update && { ...update, sub: activity?.label, title: activity?.detail };
}
