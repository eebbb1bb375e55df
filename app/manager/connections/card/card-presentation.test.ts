/*
 * Checks what a card says and offers, by passing inspection records straight to the presentation
 * functions without drawing a page. The first table folds badge, status line, action and removal
 * into one string per card. The second holds the findings nearly still and varies the remembered
 * results, measured against the fixed time NOW, to show which of them still count. The remaining
 * tests cover the restart line and the evidence drawn from blocked and applied plans.
 */
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import {
  inspectionOf,
  NOT_DETECTED,
  NOT_INSTALLED,
  planOf,
  resultOf,
} from '@tarrowind/shared/testing/integration-records.ts';
import { expect, test } from 'vitest';
import { ago, CURRENT, checked, HOUR, MINUTE, NOW, OUTDATED, running } from '../testing/records.ts';
import { integrationRemovalPresentation } from './agent-status.ts';
import { integrationCardPresentation, integrationRowStatus, integrationStatusBadgeLabel } from './card-presentation.ts';
import { evidenceOfAppliedPlan, evidenceOfBlockedPlan } from './manual-evidence.ts';
import type { UpdateHistory } from './update-result.ts';

type Findings = Partial<IntegrationInspection>;

/** Badge | status line | action | removal. */
function cardOf(hostId: IntegrationHostId, findings: Findings, history: UpdateHistory = {}): string {
  // The findings are laid over a complete record, so a row names only what differs from it.
  const agent = inspectionOf(hostId, findings);
  // The fixed time keeps the ages in the tables exact, whenever the tests run.
  const card = integrationCardPresentation(agent, history, NOW.getTime());
  // A card without an update line has no row status; the empty object then leaves the second field
  // blank.
  const { label, sub } = integrationRowStatus(card) ?? {};
  const status = sub ? `${label}, ${sub}` : label;
  // Joining turns undefined into empty text, so 'App not found|||' means a badge and nothing else.
  return [integrationStatusBadgeLabel(card), status, card.action?.label, integrationRemovalPresentation(agent)].join(
    '|',
  );
}

// Rows with several findings pin the order of the conditions. An inspection error beats a waiting
// migration, so that row ends as 'Check failed|||'. A pending cache residue pauses an outdated
// plugin, whose badge is then empty because it would repeat the line; a current plugin keeps the
// paused badge beside 'Up to date'.
test.for<[IntegrationHostId, Findings, string]>([
  ['codex', NOT_DETECTED, 'App not found|||'],
  ['codex', { ...NOT_DETECTED, applicationPath: '/Applications/Codex.app' }, 'App found · setup needed|||'],
  ['codex', { vextalInstalled: null }, 'Check failed|||'],
  ['codex', { ...OUTDATED, inspectionError: 'hung', codexLegacyMigrationAvailable: true }, 'Check failed|||'],
  ['codex', { ...NOT_INSTALLED, ...running('active') }, 'Not installed||Install|'],
  ['codex', { codexLegacyInspectionPending: true }, '|Check failed|Recheck|'],
  ['codex', { codexLegacyMigrationAvailable: true }, '|Update available|Update|'],
  [
    'codex',
    { ...CURRENT, nativeMarketplaceMigrationAvailable: true },
    '|Improved setup available|Review setup|uninstall',
  ],
  ['codex', { ...OUTDATED, vextalEnabled: false }, 'Disabled|Update available|Update|uninstall'],
  ['codex', { ...CURRENT, ...running('active') }, '|Up to date, Active||uninstall'],
  ['codex', running('hooks_only'), '|Not checked recently, Waiting for the next task|Check|uninstall'],
  ['cursor', { cursorDuplicateRecoveryAvailable: true, cursorOwnershipConflict: true }, '|Update available|Update|'],
  ['cursor', { cursorBackendOverlayStale: true }, 'Needs attention|Update available|Update|uninstall'],
  ['cursor', { ...NOT_INSTALLED, cursorBackendImportActive: true }, '|Installed||open-cursor-plugins'],
  ['cursor', { ...CURRENT, cursorCacheResiduePending: true }, 'Update paused|Up to date||'],
  ['cursor', { ...OUTDATED, cursorCacheResiduePending: true }, '|Update paused||'],
  ['cursor', { ...CURRENT, marketplaceSource: 'Legacy Cursor copy + Tarrowind local' }, '|Update paused||'],
  ['cursor', { ...OUTDATED, marketplaceConfigured: true, marketplaceSource: 'Legacy Cursor copy' }, 'Update paused|||'],
])('the card of %s with %j', ([hostId, findings, expected]) => {
  // The whole string is compared, so an action or removal that should not be there fails the row
  // as well.
  expect(cardOf(hostId, findings)).toBe(expected);
});

/**
 * The default version is the one the inspected agent has; evidence of another version, such as
 * '0.9.0', is ignored.
 */
const byHand = (age: number, version = '1.0.0') => ({ kind: 'succeeded', at: ago(age), version }) as const;

// The rows sit on both sides of each limit. An age of exactly six hours still counts, and one
// millisecond more does not. A time 4 minutes ahead is within the slack of 5, and 6 minutes ahead
// is not. With equal times the result of the user's own update wins, and otherwise the newer one
// does.
test.for<[string, Findings, UpdateHistory, string]>([
  ['a failure comes before the published version', CURRENT, { auto: checked('failed', 6 * HOUR) }, 'Update failed'],
  ['for six hours', CURRENT, { auto: checked('failed', 6 * HOUR + 1) }, 'Up to date'],
  ['a little ahead of the clock', {}, { auto: checked('running', -4 * MINUTE) }, 'Checking…'],
  ['but not far', {}, { auto: checked('running', -6 * MINUTE) }, 'Not checked recently'],
  ['a blocked update is pending', OUTDATED, { auto: checked('blocked') }, 'Update pending'],
  ['until the plugin is current', CURRENT, { auto: checked('blocked') }, 'Up to date'],
  ['a success yields to a newer release', OUTDATED, { auto: checked('succeeded') }, 'Update available'],
  ['what the inspection disproves is dropped', {}, { auto: checked('skipped-not-installed') }, 'Not checked recently'],
  ['evidence is of one version', {}, { manual: byHand(0, '0.9.0') }, 'Not checked recently'],
  ['it wins a tie', {}, { auto: checked('failed', HOUR), manual: byHand(HOUR) }, 'Up to date'],
  ['and loses to what is newer', {}, { auto: checked('failed', MINUTE), manual: byHand(HOUR) }, 'Update failed'],
  ['an older wording is a pause', {}, { auto: checked('failed', 0, 'Remove the legacy Cursor copy') }, 'Update paused'],
])('remembered results: %s', ([, findings, history, expected]) => {
  // Only the status line is compared. Cursor is the agent because the wording about ownership
  // turns into a pause for no other.
  expect(cardOf('cursor', findings, history).split('|')[1]).toBe(expected);
});

test('a restart that is due is the card’s one line', () => {
  // No history is passed, so the real clock that fills in for the time has nothing to measure.
  const card = integrationCardPresentation(
    inspectionOf('codex', { ...CURRENT, ...running('older', '0.2.70', '0.2.71') }),
  );
  // The published version would give 'Up to date', which the restart replaces. toEqual passes over
  // keys that are undefined, so the empty sub need not be listed.
  expect(integrationRowStatus(card)).toEqual({
    label: 'Restart Codex to finish updating',
    tone: 'warn',
    title:
      'Open sessions are still running Vextal 0.2.70, 0.2.71. Save your work, then restart Codex to use Vextal 1.0.0.',
  });
});

// A version comes back only if the sentence names the agent itself and a full three-part release.
// '1.2' is too short, and the pattern knows no such sentence for Codex.
test.for<[IntegrationHostId, string, string | undefined]>([
  ['antigravity', '1.2.0 is already installed in Antigravity', '1.2.0'],
  ['cursor', '1.2.0 is already installed in Cursor and exactly matches the signed catalog artifact', '1.2.0'],
  ['cursor', '1.2.0 is already installed in Antigravity', undefined],
  ['cursor', '1.2 is already installed in Cursor', undefined],
  ['codex', '1.2.0 is already installed in Codex', undefined],
])('an update of %s, blocked since %s', ([hostId, reason, version]) => {
  // Start and end are added here because the pattern must match the whole sentence.
  const plan = planOf(hostId, 'update', { status: 'blocked', blockedReason: `Vextal ${reason}. No update is needed.` });
  // Only the version is compared, since the evidence is stamped with the time of the call.
  expect(evidenceOfBlockedPlan(plan)?.version).toBe(version);
});

test('an applied update without a release for its target is of the version that was read back', () => {
  // '1.2' is no full release, so the search goes on to the version read back, '1.2.1'.
  const plan = planOf('codex', 'update', { targetVersion: '1.2' });
  expect(evidenceOfAppliedPlan(plan, resultOf(plan), '1.2.1')?.version).toBe('1.2.1');
  // With null read back, neither candidate is a release and no evidence remains.
  expect(evidenceOfAppliedPlan(plan, resultOf(plan), null)).toBeUndefined();
  // A result that belongs to another agent proves nothing about the plan.
  expect(evidenceOfAppliedPlan(plan, resultOf(plan, { hostId: 'cursor' }), '1.2.1')).toBeUndefined();
});
