/*
 * Tests the Projects view in a page with a scripted bridge, from search and outages to phone
 * access and remembering. A test sets up a catalog, acts as a user would, and compares the visible
 * text and focus with the calls the bridge received. Several replace an answer or alter the
 * catalog object midway, so that the next read returns something new. Where time matters, a
 * controlled clock is moved forward instead of waiting.
 */
import type { RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { accountsUnread } from '@tarrowind/shared/failures/projects.ts';
import { expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { catalogOf, folder } from '../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';
import { openProjects } from './testing/open-projects.ts';
import { foundFolder, SHOP, shopFolder, withRows } from './testing/records.ts';

test('a search opens the groups that match and closes them again, but for what the user opened', async () => {
  // Seven folders, two more than the group shows at first, each with its own day so that the order
  // can be checked.
  const found = [1, 2, 3, 4, 5, 6, 7].map((day) => foundFolder(`day${day}`, day));
  // The Korean part of the name is stored in decomposed form, as some file systems return it, so
  // it differs in code points from the same text typed composed.
  const { page, button, unfold, cards } = await openProjects(
    withRows(catalogOf(shopFolder(), folder('Personal', `${'쇼핑몰'.normalize('NFD')} Übung`)), ...found),
  );
  const search = page.getByRole('textbox', { name: 'Find a project or folder' });
  const projects = () => page.getByRole('heading', { level: 3 }).allTextContents();
  await unfold('Folders found on this computer (7)');
  // The newest come first and the list stops at five, which leaves day2 and day1 to the button.
  expect(await cards()).toEqual(['day7', 'day6', 'day5', 'day4', 'day3']);
  await button('Show all 7 found folders (2 more)').waitFor();

  // Upper case, stray spaces and words found in different places: one matches the kind of account,
  // the other the path.
  await search.fill(' ORGANIZATION  work/shop');
  // The total is two projects and seven found folders.
  await page.getByText('1 of 9 projects and folders match').waitFor();
  expect([await projects(), await cards()]).toEqual([['Shop'], ['Local workspace']]);
  // Finds day1 although it is beyond the five cards shown, so the search covers the whole group.
  await search.fill('day1');
  await expect.poll(cards).toEqual(['day1']);
  // Here the second word is the decomposed one, and in lower case. It matches only if both sides
  // are normalized and case is ignored.
  await search.fill(`쇼핑몰 ${'übung'.normalize('NFD')}`);
  await expect.poll(projects).toHaveLength(1);

  // The markup must appear as plain text in the message.
  await search.fill('<b>');
  await page.getByText('Nothing matches “<b>”.').waitFor();
  await button('Clear search').click();
  await expectFocusOn(search);
  // The project groups that the search opened are closed again, while the found folders, opened by
  // hand, keep their five cards.
  expect([await projects(), (await cards()).length]).toEqual([[], 5]);
});

test('in an outage the folders stay under the reason; a failed load leaves only its sentence', async () => {
  const outage = { defaultAccountId: null, accounts: [], workspaces: [shopFolder()], catalogError: appFailures.outage };
  // The scan answers with an empty object, which is no catalog and makes the later reload fail.
  const { page, button, alerts, cards } = await openProjects(outage, { scanProjects: () => ({}) as never });
  expect([await alerts(), await cards()]).toEqual([
    [`${OFFLINE_TEXT} Your local folders are still shown below.`],
    ['shop'],
  ]);
  await page.getByText('1 local folder across 1 linked project', { exact: true }).waitFor();
  // With no accounts read, the folder's link can't be confirmed, yet it must not be presented as
  // unlinked.
  expect(await page.getByText('Needs linking').count()).toBe(0);
  await button('Scan again').click();
  await expect.poll(cards).toEqual([]);
  // The failure replaces the outage sentence instead of adding a second alert.
  expect(await alerts()).toHaveLength(1);
});

test('an account that could not be read is named until it can be, and is asked for once a minute', async () => {
  const [partial, whole] = [catalogOf(shopFolder()), catalogOf(shopFolder(), folder('Acme', 'Portal'))];
  const catalogError = accountsUnread.of({ accounts: 'Acme' });
  const clock = new Date('2026-03-02T09:00:00Z');
  const { page, answers, alerts, callsOf } = await openProjects({ ...partial, catalogError }, {}, { clock });
  expect(await alerts()).toEqual([catalogError]);
  // Reads made while opening are counted first, so the test doesn't depend on how many there were.
  const reads = callsOf('getProjectCatalog').length;
  answers.getProjectCatalog = () => whole;
  // At 59 seconds there must be no new read. The next second completes the minute, and the answer
  // with Acme then removes the alert.
  await page.clock.runFor(59_000);
  expect(callsOf('getProjectCatalog')).toHaveLength(reads);
  await page.clock.runFor(1_000);
  await page.getByRole('heading', { name: 'Acme' }).waitFor();
  expect(await alerts()).toEqual([]);
});

test('"Review projects" leads to an account that says, closed and to a screen reader too, what is the matter', async () => {
  // Harbor has the blocked folder; Acme is there as the untroubled account to compare with.
  const { page, button } = await openProjects(catalogOf(shopFolder({ hazard: 'block' }), folder('Acme', 'Portal')));
  await button('Home').click();
  await button('Review projects').click();
  // Found by its accessible name while collapsed, so the warning must be in the text that a screen
  // reader reads, not in the colour alone.
  const marked = page.getByRole('button', { name: /Needs attention/, expanded: false });
  expect(await marked.getByText('Harbor').count()).toBe(1);
  const colourOf = (account: string) =>
    page
      .getByRole('heading', { level: 2, name: account })
      .getByText('1 project')
      .evaluate((badge) => getComputedStyle(badge).color);
  // Compares the two badges and names no colour, so a change of theme doesn't break it.
  expect(await colourOf('Harbor')).not.toBe(await colourOf('Acme'));
});

test('in the smallest window the line under the heading has the whole width', async () => {
  const { page, button } = await openProjects(catalogOf(shopFolder()), {}, { size: { width: 760, height: 560 } });
  const [line, last] = await Promise.all(
    [page.getByText('Browse Personal and Organization projects'), button('Scan again')].map((part) =>
      part.boundingBox(),
    ),
  );
  // The line must begin at or below the button's lower edge, and the next check has their right
  // edges meet, so the two don't share a row.
  expect(line!.y).toBeGreaterThanOrEqual(last!.y + last!.height);
  expect(line!.x + line!.width).toBe(last!.x + last!.width);
});

test('vanished checkouts are forgotten one after another without opening anything again', async () => {
  const gone = (name: string) => shopFolder({ root: `/trees/${name}`, root_exists: false, binding_mode: 'inherited' });
  const catalog = catalogOf(shopFolder(), gone('a'), gone('b'));
  const { page, answers, button, unfold, answerQuestion, callsOf, alerts } = await openProjects(catalog, {
    // Removes the row after the shop folder from the shared catalog, first /trees/a, so a later
    // read finds one record fewer.
    forgetMissingProject: () => catalog.workspaces.splice(1, 1) as never,
  });
  await unfold('Harbor');
  await page.getByText('Show 1 active checkout and 2 missing records and their project links').click();
  // A missing checkout offers nothing but to be forgotten, while the active one has its phone
  // access button, disabled here.
  expect(await buttonsOf(page.getByRole('article').getByRole('listitem'))).toEqual([
    '(Allow phone access)',
    'Forget',
    'Forget',
  ]);
  await button('Forget').first().click();
  await answerQuestion('Forget');
  // The second button is found without unfolding anything again, so the groups stayed open across
  // the update.
  await expect.poll(() => button('Forget').count()).toBe(1);

  await button('Forget').click();
  // Cancelling must send nothing, which is why the calls at the end hold /trees/a alone.
  await answerQuestion('Cancel');
  answers.unlinkProject = offline;
  await button('Remove owner pin').click();
  // The missing /trees/b is still in the catalog but is not counted as a checkout here.
  await page.getByText(`This owner-scoped pin applies to 1 checkout under ${SHOP}.`).waitFor();
  await answerQuestion('Remove owner pin');
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  expect([callsOf('forgetMissingProject'), callsOf('unlinkProject')]).toEqual([[['/trees/a']], [[SHOP]]]);
});

test('phone access can be turned off even when it could not be turned on, and a refusal is told as it is', async () => {
  const { page, button, unfold, answerQuestion, callsOf, alerts } = await openProjects(catalogOf(shopFolder()), {
    // Access is on for the folder although the service says that it isn't eligible, so the switch
    // must still work in the direction of off.
    getRemoteControlSettings: () => ({
      available: true,
      enabled: true,
      workspace_roots: [SHOP],
      workspace_eligibility: [{ root: SHOP, state: 'sign-in-required' }],
    }),
    // The message of the refusal must reach the alert unchanged, with no general sentence in its
    // place.
    setRemoteControlWorkspace: () => Promise.reject(new Error('Link this folder first.')),
  });
  await unfold('Harbor');
  await page.getByText('Show 1 active checkout').click();
  await page.getByText('Sign in to Vextal to enable phone access.').waitFor();
  // Beside other checkouts, a screen reader must hear which folder it is.
  expect(await button('Phone access on').getAttribute('aria-description')).toBe(
    `${SHOP}. Sign in to Vextal to enable phone access.`,
  );
  await button('Phone access on').click();
  await answerQuestion('Turn off');
  await expect.poll(alerts).toEqual(['Link this folder first.']);
  expect(callsOf('setRemoteControlWorkspace')).toEqual([[SHOP, false]]);
});

test('a half-typed memory outlasts a reload, a refusal and a composing Escape; a saved one closes its row', async () => {
  const catalog = catalogOf(shopFolder());
  // Taken in order, one for each attempt to save: the first is refused, the second succeeds by
  // merging.
  const replies: RememberResult[] = [
    { ok: false, outcome: 'private_mode' },
    { ok: true, outcome: 'corroborated' },
  ];
  const { page, button, unfold, callsOf } = await openProjects(
    catalog,
    { scanProjects: () => catalog, rememberMemory: () => replies.shift()! },
    { clock: new Date(0) },
  );
  await unfold('Harbor');
  // The second click of the pair must neither close the row nor take the focus away, as the typing
  // follows at once.
  await button('✦ Remember').dblclick();
  await page.keyboard.type(' Ship on Mondays ');
  // During composition, Escape belongs to the input method and must not close the row.
  await page.getByRole('textbox', { name: 'Memory' }).dispatchEvent('keydown', { key: 'Escape', isComposing: true });
  // Reloads the catalog while the text is unsaved; the row and its text have to survive the
  // redraw.
  await button('Scan again').click();
  await button('Save').click();
  await page.getByText('Private mode is on').waitFor();
  await page.getByRole('textbox', { name: 'Memory' }).press('Enter');
  await page.getByText('Merged into existing memory ✓').waitFor();
  // The second call carries the full text, trimmed, so nothing was lost through the reload and the
  // refusal.
  expect(callsOf('rememberMemory')[1]).toEqual([{ accountId: 'Harbor', projectId: 'Shop', text: 'Ship on Mondays' }]);
  // The confirmation stays for a while before the row closes, and the focus then returns to the
  // button that opened it.
  await page.clock.runFor(2600);
  await expectFocusOn(button('✦ Remember'));

  // The scan returns this same object, so the change shows after the next scan. The button then
  // stays visible but disabled, with the reason as its name.
  catalog.accounts[0]!.feryl = true;
  await button('Scan again').click();
  await page.getByRole('button', { name: "Remember isn't part of Vextal Feryl.", disabled: true }).waitFor();
});
