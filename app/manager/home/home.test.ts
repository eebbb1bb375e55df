/*
 * Runs Home in a real page whose backend answers are supplied by each test and can be swapped
 * midway. Promises held open by a test stand for slow answers, which makes the order of events
 * exact instead of a matter of timing. Covered are loading and recovery, a steady layout, retries
 * after an outage, late answers, and where each button leads.
 */
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { expect, test } from 'vitest';
import { EVERY_VIEW, openWindow } from '../testing/open-window.ts';
import { catalogOf, folder, normalMode } from '../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';

test('a load under way is no failure, and "Refresh" recovers from one that is', async () => {
  // Stays pending until the test rejects it, so the waiting state can be inspected at leisure.
  const first = Promise.withResolvers<ProjectCatalog>();
  const { page, answers, button, callsOf } = await openWindow({ getProjectCatalog: () => first.promise });
  await page.getByText('Checking linked projects…').waitFor();
  // Checked while the load is still pending; a missing catalog must not read as a failed one.
  expect(await page.getByText('Not confirmed').count()).toBe(0);
  first.reject(new Error('No engine'));
  await page.getByText('Not confirmed').waitFor();

  // The name contains markup on purpose: the row must show the tags as plain text.
  answers.getProjectCatalog = () => catalogOf(folder('Harbor', '<b>Shop</b>'));
  await button('Refresh').click();
  await page.getByRole('listitem').filter({ hasText: '<b>Shop</b>Harbor1 linked folder' }).waitFor();
  // One read on opening and one from the button, which shows that Refresh reaches other sections
  // and not just the projects.
  expect(callsOf('getPrivateMode')).toHaveLength(2);
  expect(await page.getByRole('main').textContent()).not.toContain('Checking');
});

// The subtitle's vertical position stands for the layout, since it would move if the mode switch
// changed the height of the heading when it appears.
test('the page does not jump when the mode has been read, however wide the window is', async () => {
  const mode = Promise.withResolvers<typeof normalMode>();
  const { page } = await openWindow({ getPrivateMode: () => mode.promise });
  const tops = async () => {
    const found: number[] = [];
    // Several widths are needed because the heading may wrap at one and not at another.
    for (const width of [760, 981, 1120]) {
      await page.setViewportSize({ width, height: 560 });
      found.push((await page.getByText('Your work on this computer.').boundingBox())!.y);
    }
    return found;
  };
  const before = await tops();
  mode.resolve(normalMode);
  // Without this wait, the second measurement could be taken before the switch is drawn and would
  // pass for nothing.
  await page.getByRole('radio', { name: 'Private' }).waitFor();
  expect(await tops()).toEqual(before);
});

// The page runs on a controlled clock, so the retries happen within runFor and not in real time.
test("an outage's errors go by themselves once the service is back, and then the asking ends", async () => {
  const { page, answers, alerts, callsOf } = await openWindow(
    { getProjectCatalog: () => ({ ...catalogOf(), catalogError: appFailures.outage }), setPrivateMode: offline },
    { clock: new Date(0) },
  );
  await page.getByText('Not confirmed').waitFor();
  await page.getByRole('radio', { name: 'Private' }).waitFor();
  // From here both reading and changing the mode fail, so the click below must leave exactly one
  // alert.
  answers.getPrivateMode = offline;
  await page.getByRole('radio', { name: 'Private' }).click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);

  answers.getProjectCatalog = () => catalogOf(folder('Harbor', 'Shop'));
  answers.getPrivateMode = () => normalMode;
  // Nobody presses Refresh: the passing of 15 seconds alone has to bring the project and clear the
  // alert.
  await page.clock.runFor(15_000);
  await page.getByText('1 linked folder').waitFor();
  await expect.poll(alerts).toEqual([]);

  await page.clock.runFor(60_000);
  // Requests arrive in order: one more flushes them.
  await page.evaluate('tarrowind.getAutostart()');
  // The counts are totals since opening. A further minute has passed since the recovery, so
  // continued asking would have raised them.
  expect([callsOf('getProjectCatalog').length, callsOf('getPrivateMode').length]).toEqual([2, 3]);
});

// The first request is still open when Refresh starts a second. The newer, empty answer arrives
// first, and the older one must not overwrite it.
test('an answer that a refresh has overtaken is dropped', async () => {
  const slow = Promise.withResolvers<ProjectCatalog>();
  const { page, answers, button, callsOf } = await openWindow({
    getProjectCatalog: () => slow.promise,
  });
  await expect.poll(() => callsOf('getProjectCatalog')).toHaveLength(1);
  answers.getProjectCatalog = () => catalogOf();
  await button('Refresh').click();
  await page.getByText('No linked projects on this computer yet.').waitFor();

  slow.resolve(catalogOf(folder('Harbor', 'Unlinked since')));
  // A further round trip gives the late answer time to reach the page; checking at once would
  // prove nothing.
  await page.evaluate('tarrowind.getAutostart()');
  expect(await page.getByText('Unlinked since').count()).toBe(0);
});

// Hazard, failed integrations, memory drift and a ready update are set up together so that all
// four recommendations are on the page beside the fixed buttons and tiles.
test('with every view there, each button leads to the one that can act', async () => {
  const catalog = catalogOf(folder('Harbor', 'Shop', { hazard: 'warn' }));
  const { page, push, show, title } = await openWindow(
    { getProjectCatalog: () => catalog, getIntegrations: offline },
    EVERY_VIEW,
  );
  await push('onAppUpdateState', { phase: 'ready' });
  await push('onMemoryState', { managed: true, drift: { dirs: [] } });
  const ways: [RegExp, string][] = [
    [/^Open agents/, 'nativeAgents'],
    [/^Add project/, 'projects'],
    [/^Connections/, 'integrations'],
    [/^Review projects/, 'projects'],
    [/^Review memory/, 'memory'],
    [/^View update/, 'updates'],
    [/^View projects/, 'projects'],
    [/^Linked folders 1 folder/, 'projects'],
    [/^App connections Check connections/, 'integrations'],
    [/^Memory management Vextal/, 'memory'],
  ];
  for (const [name, view] of ways) {
    // Each press leaves Home, so the next button is only there after going back.
    await show('dashboard');
    await page.getByRole('main').getByRole('button', { name }).press('Enter');
    expect(await title(), name.source).toBe(view);
  }
  // Four buttons lead to projects, but only "Add project" may also ask for a folder, so that event
  // appears once.
  expect(await page.locator('output').textContent()).toBe('vextal:agents-opened() vextal:link-folder()');
});
