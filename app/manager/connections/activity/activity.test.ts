/*
 * Checks which results of automatic updates are told, first on `integrationActivity` alone and
 * then through the banner in a window with a set clock. The table covers age limits and results
 * that the inspection contradicts. The window test takes one banner from its fold-out list to a
 * card, through dismissal and a reload, to its return with news, so its steps depend on their
 * order.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateHostState } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { inspectionOf, NOT_DETECTED } from '@tarrowind/shared/testing/integration-records.ts';
import { expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { openConnections } from '../testing/open-connections.ts';
import { autoUpdatesOf, checked, HOUR, MINUTE, NOW, OUTDATED } from '../testing/records.ts';
import { integrationActivity } from './activity-entries.ts';

// A row holds the stored result with its age, what the inspection finds, and the label; no label
// means that nothing may be told. The ages lie on both sides of a limit: 1.5 and 3 minutes for a
// success, 5 and 7 hours for a failure or a running update. A negative age is a time in the
// future, which doesn't count as fresh.
test.for<[AutoUpdateHostState, Partial<IntegrationInspection>, string?]>([
  [checked('succeeded', 1.5 * MINUTE), {}, 'Updated successfully'],
  [checked('succeeded', 3 * MINUTE), {}],
  [checked('succeeded', -10 * MINUTE), {}],
  [checked('failed', 5 * HOUR), {}, 'Update failed'],
  [checked('failed', 7 * HOUR), {}],
  [checked('running', 5 * HOUR), {}, 'Update in progress'],
  [checked('running', 7 * HOUR), {}],
  [checked('skipped-up-to-date'), OUTDATED],
  [checked('skipped-not-installed'), {}],
  [
    checked('skipped-host-not-detected'),
    { ...NOT_DETECTED, applicationPath: '/a' },
    'Desktop app found · command line not found',
  ],
  [checked('succeeded', 9 * HOUR), { codexLegacyInspectionPending: true }, 'Check failed'],
  [checked('succeeded', 9 * HOUR), { codexLegacyMigrationAvailable: true }, 'Update available'],
  [checked('migration-available'), {}],
])('result %# is told only while it is fresh and true', ([codex, findings, label]) => {
  // The time is passed in, so the ages don't depend on when the test runs.
  const entries = integrationActivity(autoUpdatesOf({ codex }), [inspectionOf('codex', findings)], NOW.getTime());
  expect(entries[0]?.label).toBe(label);
});

test('what needs attention stays, leads to its card, and once dismissed returns only with news', async () => {
  // The two failures differ in age, which fixes their order: Cursor, the newer, comes before
  // Codex, though the agents are given the other way round.
  const results = {
    cursor: checked('failed', 3 * HOUR),
    codex: checked('failed', 4 * HOUR),
    'claude-code': checked('succeeded'),
  };
  const { page, button, card, answers, heading } = await openConnections(
    [inspectionOf('claude-code'), inspectionOf('codex'), inspectionOf('cursor')],
    { getAutoUpdateState: () => autoUpdatesOf(results, 'unreadable') },
    { clock: NOW },
  );
  const banner = page.getByRole('status').filter({ hasText: 'Update settings: Settings need attention' });
  await banner.getByText('View 2 more items needing attention').click();
  // Longer than the 8 seconds after which a routine banner hides; one that needs attention must
  // still be there.
  await page.clock.runFor(9000);
  expect(await banner.getByRole('button').allTextContents()).toEqual(['Show Cursor', 'Show Codex']);
  await button('Show Cursor').click();
  await expectFocusOn(card('Cursor').getByRole('button', { name: 'Retry' }));

  await button('Dismiss plugin activity').click();
  // The dismiss button vanishes with its banner, so the focus has to land on something that
  // remains.
  await expectFocusOn(heading);
  await button('Refresh').click();
  // Waiting for a card first makes sure that the reload has drawn its list; a count taken earlier
  // would prove little.
  await card('Cursor').waitFor();
  expect(await banner.count()).toBe(0);

  // The results are the same, but without the settings error the list differs from the dismissed
  // one, so the banner returns. The fresh success is now its first entry.
  answers.getAutoUpdateState = () => autoUpdatesOf(results);
  answers.enrichIntegrations = () => null;
  await button('Refresh').click();
  const routine = page.getByText('Claude Code: Updated successfully');
  await routine.waitFor();
  // With a routine entry in front, the 8 seconds now do hide the banner.
  await page.clock.runFor(8000);
  await routine.waitFor({ state: 'hidden' });
});
