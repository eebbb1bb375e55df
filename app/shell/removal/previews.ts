/** What a preview of a removal says, and which findings about the agents rule one out. */
import type { IntegrationInspection, IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type {
  AppRemovalCheck,
  IntegrationRemoval,
  UninstallMode,
  UninstallPlanPreview,
} from '../../windows/bridge/records/removal.ts';

/**
 * Also used alone for a blocked app: no integration is removed there, so no recovery archive can
 * be promised.
 */
const KEPT_IN_ANY_CASE = [
  'Vextal sign-in and account settings',
  'Linked projects and workspace bindings',
  'Memories, plans, contracts, and other Markdown files',
];
/**
 * Frozen because every preview made by previewOf shares this one array.
 */
const KEPT = Object.freeze([...KEPT_IN_ANY_CASE, 'Recovery archives created while removing integrations']);

const READY_WARNINGS: Record<UninstallMode, string> = {
  'tarrowind-only':
    'Installed agent integrations stay in place, but Tarrowind can no longer keep them updated automatically.',
  'tarrowind-and-integrations':
    'Only verified Vextal-owned integrations will be removed. Recovery copies are kept for managed integration files.',
};
/** Whether a takeover turned it off or its owner did, the settings don't tell. Memory turns it on again for both. */
export const MEMORY_STAYS_OFF = 'Claude Code’s own memory stays off. To have it back, open Memory first.';
const BLOCKED_WARNING = 'Tarrowind will remain installed until every requested integration is safe to remove.';

/** Ready unless one of its entries is blocked. */
export function previewOf(
  about: Pick<UninstallPlanPreview, 'planId' | 'mode' | 'expiresAt' | 'app'>,
  entries: IntegrationRemoval[],
): UninstallPlanPreview {
  // Gives one "name: reason" text per blocked entry, joined with spaces below. The stock phrase
  // covers a plan that is not ready and gives no reason, for which plannedEntry leaves
  // `blockedReason` out.
  const reasons = entries
    .filter(({ status }) => status === 'blocked')
    .map(({ displayName, blockedReason }) => `${displayName}: ${blockedReason ?? 'Removal is blocked.'}`);
  // No entries at all means ready, which is how the mode that leaves the integrations in place
  // gets through.
  const verdict =
    reasons.length === 0
      ? ({ status: 'ready', warning: READY_WARNINGS[about.mode] } as const)
      : ({ status: 'blocked', warning: BLOCKED_WARNING, blockedReason: reasons.join(' ') } as const);
  // The entries are frozen in place, but the array is a new one, so the caller's own list stays
  // open to change.
  const integrations = Object.freeze(entries.map((entry) => Object.freeze(entry)));
  return Object.freeze({ ...about, ...verdict, integrations, preserves: KEPT });
}

/** For an app that cannot remove itself, whatever its plugins are like. */
export function previewOfBlockedApp(
  mode: UninstallMode,
  app: Extract<AppRemovalCheck, { status: 'blocked' }>,
): UninstallPlanPreview {
  // Nothing is held for this preview, hence no plan id, and an expiry that is already reached when
  // the preview is read.
  return {
    planId: null,
    mode,
    status: 'blocked',
    integrations: [],
    preserves: KEPT_IN_ANY_CASE,
    warning: 'Tarrowind left the application and integrations untouched.',
    expiresAt: new Date().toISOString(),
    blockedReason: app.blockedReason,
    app,
  };
}

/** The agents for whose sake no plan is prepared at all. */
export function blockedByInspection(agents: IntegrationInspection[]): IntegrationRemoval[] {
  // The two Codex states are tested before the general filter and end the search with a single
  // entry. A Codex that awaits migration and whose `vextalInstalled` is null is therefore reported
  // as unmigrated, not as unproven.
  const codex = agents.find(({ hostId }) => hostId === 'codex');
  if (codex?.codexLegacyInspectionPending) {
    const { codexUnverified } = removalFailures;
    // The warning is optional. With "Slow." the reason reads "Slow." followed by the
    // codexUnverified sentence; without a warning it is that sentence alone.
    return [blockedEntry(codex, codexUnverified, [codex.inspectionWarning, codexUnverified].filter(Boolean).join(' '))];
  }
  if (codex?.codexLegacyMigrationAvailable) return [blockedEntry(codex, removalFailures.codexUnmigrated)];
  // Null means that nobody could tell whether the plugin is there, which blocks even without an
  // error. A plain false passes even with an error, since there is nothing to remove.
  return agents
    .filter(({ vextalInstalled, inspectionError }) => vextalInstalled === null || (vextalInstalled && inspectionError))
    .map((agent) => blockedEntry(agent, agent.sentence ?? removalFailures.pluginUnproven, agent.inspectionError));
}

/**
 * The optional fields are left out when empty instead of being set to undefined. Because the
 * plan's attentionPath is spread after `about`, it replaces the one from the inspection.
 */
export function plannedEntry(agent: IntegrationInspection, plan: IntegrationPlan): IntegrationRemoval {
  return {
    ...about(agent),
    version: plan.targetVersion ?? agent.vextalVersion,
    status: plan.status === 'ready' ? 'remove' : 'blocked',
    steps: Object.freeze(plan.steps.map((step) => step.description)),
    ...(plan.status !== 'ready' && plan.blockedReason && { blockedReason: plan.blockedReason }),
    ...(plan.sentence && { sentence: plan.sentence }),
    ...(plan.attentionPath && { attentionPath: plan.attentionPath }),
  };
}

/**
 * The default also applies when a caller passes undefined, as blockedByInspection does for an
 * agent without an inspectionError; the reason is then the sentence itself.
 */
function blockedEntry(
  agent: IntegrationInspection,
  sentence: Sentence,
  blockedReason: string = sentence,
): IntegrationRemoval {
  return { ...about(agent), version: agent.vextalVersion, status: 'blocked', steps: [], blockedReason, sentence };
}

function about({ hostId, displayName, attentionPath }: IntegrationInspection) {
  return { hostId, displayName, ...(attentionPath && { attentionPath }) };
}
