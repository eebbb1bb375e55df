/*
 * Drives the Projects screen through scans, syncs and refused requests, with prepared answers in
 * place of the service. A test opens the screen on a catalog, then replaces entries of `answers`
 * midway to move the pretend service on, and the page learns of it by polling or reloading. Where
 * timing matters, the test passes a clock and runs it forward itself. callsOf shows what the page
 * has asked for.
 */
import type { LocalDocumentCandidate } from '@tarrowind/shared/app-records/local-sources.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { expect, test } from 'vitest';
import { OFFLINE_TEXT, offline } from '../../testing/usual-answers.ts';
import { openProjects } from '../testing/open-projects.ts';
import { catalogWithSource, scanStatus } from '../testing/records.ts';

/**
 * With a last scan on record, Scan now skips the first-scan question and the refresh switch can be
 * used.
 */
const SCANNED = { lastScanAt: '2026-01-02T03:04:05Z', autoRefresh: true };

test('the first scan asks, can be cancelled, and is followed no longer than it runs', async () => {
  let status = scanStatus('idle');
  // Starting or cancelling also changes the shared status, so the next poll agrees with the answer
  // the page has just been given.
  const change = (phase: typeof status.phase) => () => (status = scanStatus(phase));
  const { page, button, unfold, answerQuestion, callsOf } = await openProjects(
    catalogWithSource(),
    {
      getLocalSourceStatus: () => [status],
      scanLocalSource: change('discovering'),
      cancelLocalSourceScan: change('cancelled'),
    },
    { clock: new Date(0) },
  );
  await unfold('Harbor');
  await page.getByText('Plain folder · /work/shop · Not scanned yet').waitFor();
  // The first round turns the question down and the second accepts it; the single scanLocalSource
  // call counted at the end shows that a refusal sends nothing.
  for (const answer of ['Cancel', 'Scan now']) {
    await button('Scan now').click();
    await page.getByText('automatically after later changes').waitFor();
    await answerQuestion(answer);
  }
  await page.getByText('Finding files…').waitFor();
  await button('Cancel').click();
  await page.getByText('Scan cancelled.').waitFor();
  // One polling interval: the poller begun under "discovering" asks once, hears "cancelled", stops
  // and reloads the catalog.
  await page.clock.runFor(750);
  await expect.poll(() => callsOf('getProjectCatalog')).toHaveLength(3);
  // A poller still at work would ask six more times in these five seconds. The extra bridge call
  // afterwards gives late requests time to be counted.
  await page.clock.runFor(5000);
  await page.evaluate('tarrowind.getAutostart()');
  // Only status calls that name a source are counted, as the poller makes them.
  expect([callsOf('scanLocalSource').length, callsOf('getLocalSourceStatus').filter(([id]) => id).length]).toEqual([
    1, 1,
  ]);
});

// The last column is the line expected on the card; undefined means that the message itself has to
// appear.
test.each([
  ['completed', 'Local scan completed', 'Scan complete.'],
  ['completed', 'Local scan completed; 1 selected knowledge file need review', undefined],
  ['failed', projectFailures.scanTooLarge, undefined],
  ['failed', 'Local analysis failed', 'The folder scan didn’t finish. Try Scan now again.'],
] as const)('a scan that the app began by itself is followed to "%s: %s"', async (phase, message, line) => {
  const { page, answers, unfold } = await openProjects(catalogWithSource(SCANNED), {
    // Nobody presses Scan now here: an active phase among the loaded statuses is enough to start
    // the polling.
    getLocalSourceStatus: () => [scanStatus('analyzing')],
  });
  await unfold('Harbor');
  answers.getLocalSourceStatus = () => [scanStatus(phase, message)];
  await page.getByText(line ?? message, { exact: true }).waitFor();
});

test('a scan that waits for the service looks so again once a refusal could be read, but not for ever', async () => {
  const { page, answers, button, unfold, callsOf } = await openProjects(
    catalogWithSource(SCANNED),
    { getLocalSourceStatus: () => [scanStatus('queued')], scanLocalSource: offline },
    { clock: new Date(0) },
  );
  await unfold('Harbor');
  const waits = page.getByText('Waiting to send project information.');
  await waits.waitFor();
  // The refusal comes at about 55 seconds and the next reload some 5 seconds later. The note is
  // then younger than the 10 seconds it is kept for, so it still covers the waiting line. The
  // reload a minute later finds it old enough and clears it.
  await page.clock.runFor(55_000);
  await button('Scan now').click();
  await page.getByText(OFFLINE_TEXT).waitFor();
  await page.clock.runFor(5000);
  await expect.poll(() => callsOf('getProjectCatalog')).toHaveLength(3);
  await page.evaluate('tarrowind.getAutostart()');
  expect(await waits.count()).toBe(0);
  await page.clock.runFor(60_000);
  await waits.waitFor();

  answers.getLocalSourceStatus = () => [scanStatus('completed')];
  await page.clock.runFor(60_000);
  await page.getByText('Scan complete.').waitFor();
});

test('why a source that was removed in Vextal is scanned no more stays in sight, until it is there again', async () => {
  const { page, answers, button, unfold } = await openProjects(catalogWithSource(SCANNED), {
    getLocalSourceStatus: () => [scanStatus('uploading')],
  });
  await unfold('Harbor');
  // This catalog has no last scan, so a reload would disable the refresh switch. Finding it off
  // yet enabled below shows that the page switched it off by itself and did not reload.
  answers.getProjectCatalog = () => catalogWithSource();
  answers.getLocalSourceStatus = () => [scanStatus('failed', projectFailures.sourceRemoved)];
  await page.getByText(projectFailures.sourceRemoved).waitFor();
  await page.getByRole('checkbox', { name: 'Refresh when idle', checked: false, disabled: false }).waitFor();

  answers.getProjectCatalog = () => catalogWithSource(SCANNED);
  answers.getLocalSourceStatus = () => [scanStatus('completed')];
  // Coming back to Projects loads the catalog again, which ends the page's own "off" and lets the
  // catalog's value through.
  await button('Home').click();
  await button('Projects').click();
  await page.getByRole('checkbox', { name: 'Refresh when idle', checked: true }).waitFor();
});

test('what a sync did stays in sight after the reload; a refused switch goes back', async () => {
  const document = (path: string, selected: boolean) =>
    ({ path, size: 0, selected, missing: selected }) as LocalDocumentCandidate;
  // Three cases for the sync: a.md gets ticked by hand, b.md is selected already, and c.md is
  // neither, so just the first two paths are sent.
  const catalog = catalogWithSource({
    ...SCANNED,
    documents: [document('a.md', false), document('b.md', true), document('c.md', false)],
  });
  const { page, button, unfold, callsOf } = await openProjects(catalog, {
    syncLocalSourceDocuments: () => ({ synced: ['a.md'], unchanged: [], missing: ['b.md'], failed: [] }),
    setLocalSourceAutoRefresh: offline,
  });
  await unfold('Harbor');
  await page.getByText('Choose knowledge files (3 found)').click();
  await page.getByRole('checkbox', { name: 'a.md · 0 bytes' }).check();
  await button('Sync selected knowledge').click();
  // The reload is awaited first, for the result line has to outlast it.
  await expect.poll(() => callsOf('getProjectCatalog')).toHaveLength(3);
  await page.getByText('1 synced · 0 unchanged · 1 missing · 0 need review').waitFor();
  await page.getByText('Once synced, a file stays in Vextal.').waitFor();
  expect(callsOf('syncLocalSourceDocuments')).toEqual([['source', ['a.md', 'b.md']]]);

  // The switch shows the new value at once; when the request fails, that value is dropped and the
  // catalog's true shows again.
  await page.getByRole('checkbox', { name: 'Refresh when idle' }).click();
  await page.getByText(OFFLINE_TEXT).waitFor();
  await page.getByRole('checkbox', { name: 'Refresh when idle', checked: true }).waitFor();
});

test('a cancel that came too late does not hide how the scan ended', async () => {
  const { page, answers, button, unfold } = await openProjects(catalogWithSource(SCANNED), {
    getLocalSourceStatus: () => [scanStatus('uploading')],
    cancelLocalSourceScan: () => Promise.reject(new Error(projectFailures.notScanning)),
  });
  await unfold('Harbor');
  await button('Cancel').click();
  await page.getByText(projectFailures.notScanning).waitFor();
  // The refused cancel leaves the poller running. The change of phase it brings clears the note,
  // and the scan's own ending shows.
  answers.getLocalSourceStatus = () => [scanStatus('completed')];
  await page.getByText('Scan complete.').waitFor();
});
