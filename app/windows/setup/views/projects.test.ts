/*
 * Drives the project step through a real page with a faked shell, from the choice of a mode to the
 * review. openForm opens setup at that step, picks a mode and returns the form's fields with the
 * usual helpers. The tests then fill in the form and check the saved progress and the calls for
 * folders, projects and links. Answers can be swapped between two clicks, which is how a failure
 * is followed by a retry.
 */
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { accountsUnread, projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { expect, test } from 'vitest';
import { expectFocusOn, listenToEntries } from '../../testing/open-page.ts';
import type { PageAnswers } from '../../testing/show-page.ts';
import { accountOf } from '../testing/fake-shell.ts';
import { failing, openSetup } from '../testing/open-setup.ts';

/**
 * Anchored at the start only, because the button's accessible name goes on with the hint below the
 * title.
 */
const EXISTING = /^Choose existing project/;
const NEW = /^Create a named project/;
const CONFIRM = 'Confirm your project link';
const REVIEW = 'Review your setup';

async function openForm(mode: RegExp, replaced: PageAnswers<'setup'> = {}) {
  const setup = await openSetup({ progress: { step: 'projects' } }, replaced);
  const { page } = setup;
  await page.getByRole('button', { name: mode }).click();
  return {
    ...setup,
    account: page.getByRole('combobox', { name: 'Account' }),
    project: page.getByRole('combobox', { name: 'Project', exact: true }),
    name: page.getByLabel('New project name'),
    canReview: () => setup.button('Review link →').isEnabled(),
    // Reads the values of the confirmation's description list in the order in which they are
    // shown.
    facts: () => page.getByRole('definition').allTextContents(),
  };
}

// Follows one link from the form to the review, back again, and through 'Keep this link'.
test('links the folder that owns the chosen one to an existing project, which can then be kept', async () => {
  const { account, project, click, sees, shows, facts, callsOf, sent, canReview, button } = await openForm(EXISTING);
  // Until an account is chosen there is no project list at all, which disables the field. An
  // account with an empty list gets a caption instead, as 'Empty' shows below.
  expect(await project.isDisabled()).toBe(true);
  await account.selectOption('Personal');
  await project.selectOption('Notes');
  await click('Choose folder…');
  // The button's text changes once a folder is chosen, and the focus must survive that.
  await expectFocusOn(button('Change folder…'));
  await account.selectOption('Empty');
  await shows('This account has no projects yet.');
  await account.selectOption('Personal');
  // Going to another account and back does not bring 'Notes' back: the account change cleared the
  // project, so the link cannot be reviewed although the folder is still there.
  expect([await project.inputValue(), await canReview()]).toEqual(['', false]);
  await account.selectOption('Acme');
  await project.selectOption('Billing');
  await click('Review link →');
  await sees(CONFIRM);
  expect(await facts()).toEqual(['Acme', 'Billing', '/home/ada/portal']);
  await shows('in a Vextal Feryl project, so will your agents’ memories');
  await click('Confirm link');
  await sees(REVIEW);
  expect(callsOf('linkProject')).toEqual([['/home/ada/portal', 'acme', 'billing']]);

  await click('Back');
  await shows('Previously linked: /home/ada/portal');
  await click('Keep this link');
  await sees(REVIEW);
  // Keeping the link records the same progress action as making it did, with the same folder.
  expect(sent()).toEqual(['project-linked /home/ada/portal', 'back-projects', 'project-linked /home/ada/portal']);
});

// The entries are what assistive technology is given, with brackets around one that cannot be
// used. Choosing an account must take the brackets away, and polling allows for the time this
// takes to arrive.
test('a screen reader is told that a list can be used once it need not wait for another choice', async () => {
  const { page, account } = await openForm(EXISTING);
  const entries = await listenToEntries(page);
  expect(await entries()).toContain('(Choose a project)');
  await account.selectOption('Acme');
  await expect.poll(entries).toEqual(expect.arrayContaining(['Choose a project', 'Billing']));
});

test('a new project needs a name of 2 to 64 characters and a folder', async () => {
  // A null answer stands for a folder dialog that was closed without a choice. Nothing is then
  // asked about a folder, so getProjectTargets has no calls.
  const form = await openForm(NEW, { chooseWorkspace: () => null });
  const { account, name, click, canReview, answers, shell, callsOf, shows, idle } = form;
  await account.selectOption('Acme');
  await name.fill('x'.repeat(70));
  expect(await name.inputValue()).toHaveLength(64);
  await click('Choose folder…');
  await idle();
  expect([await canReview(), callsOf('getProjectTargets')]).toEqual([false, []]);

  answers.chooseWorkspace = shell.chooseWorkspace;
  await click('Choose folder…');
  await shows('/home/ada/portal');
  // Spaces at the ends do not count: '  a ' is one character and too short, so Enter must not open
  // the review either. Typing one more letter reaches the minimum of two.
  await name.fill('  a ');
  await name.press('Enter');
  expect(await canReview()).toBe(false);
  await name.press('b');
  expect(await canReview()).toBe(true);
});

// Goes through two failures in a row. The first comes from the folder check, before anything is
// created; the second from the link, after the project exists. From then on the button says
// 'Confirm link', because just the link is left to do.
test('a project that was created is not created again after a failed link', async () => {
  const form = await openForm(NEW, { linkProject: failing('EACCES /home/ada') });
  const { account, name, project, click, sees, alert, footer, answers, shell, callsOf } = form;
  await account.selectOption('Acme');
  await click('Choose folder…');
  await name.fill(' Customer portal ');
  await name.press('Enter');
  await sees(CONFIRM);
  answers.getProjectTargets = failing(projectFailures.folderGone);
  await click('Create and link');
  expect(await alert()).toBe(projectFailures.folderGone);
  answers.getProjectTargets = shell.getProjectTargets;
  await click('Create and link');
  expect(await alert()).toMatch(/^Tarrowind doesn’t have permission/);
  expect(await footer()).toEqual(['Back', 'Confirm link']);

  await click('Back');
  // The form was opened for a new project, yet it now shows the project list with the created one
  // chosen. This keeps the user from entering a name and creating it twice.
  expect(await project.inputValue()).toBe('created');
  await click('Review link →');
  answers.linkProject = shell.linkProject;
  await click('Confirm link');
  await sees(REVIEW);
  // Three confirmations led to a single creation, with the name trimmed. The failed link is among
  // the recorded calls as well, hence the look at the last one.
  expect(callsOf('createSetupProject')).toEqual([['acme', 'Customer portal']]);
  expect(callsOf('linkProject').at(-1)).toEqual(['/home/ada/portal', 'acme', 'created']);
});

// If the old path stayed on screen next to the error, the user could take it for the folder that
// was refused. So a refusal empties the choice, and the review is barred until another folder is
// chosen.
test('a refused folder is not shown beside the one that was chosen before', async () => {
  const { click, shows, alert, answers, canReview } = await openForm(NEW);
  await click('Choose folder…');
  await shows('/home/ada/portal');
  answers.getProjectTargets = failing(projectFailures.gitUnreadable);
  await click('Change folder…');
  await shows('No folder selected');
  expect([await alert(), await canReview()]).toEqual([projectFailures.gitUnreadable, false]);
});

// The account is kept between the modes, since it suits both. The chosen project has to go: with
// it still set, ProjectForm would show the project list and there would be no name field to read.
test('a project chosen in one mode is not carried into the other', async () => {
  const { page, account, project, name, click, canReview } = await openForm(EXISTING);
  await account.selectOption('Acme');
  await project.selectOption('Portal');
  await click('Choose folder…');
  await click('Back');
  await page.getByRole('button', { name: NEW }).click();
  expect([await name.inputValue(), await account.inputValue(), await canReview()]).toEqual(['', 'acme', false]);
});

/**
 * A catalog that is valid but empty. The long-name test below spreads it too and puts in one
 * account.
 */
const NO_ACCOUNTS = { defaultAccountId: null, accounts: [], workspaces: [] };
// An error reported inside the catalog, an empty catalog and a failed request all lead to the same
// view and differ in the alert. Both ways on are then tried in turn: Retry brings up the form, and
// 'Set up later' goes to the review.
test.each([
  [() => ({ ...NO_ACCOUNTS, catalogError: appFailures.outage }), 'Check your internet connection, then try again.'],
  [() => NO_ACCOUNTS, 'No account is available. Go back to sign in, or set up a project later.'],
  [failing('down'), 'Setup couldn’t finish this step. Try again.'],
])('without a usable catalog the user can retry or go on (%#)', async (getProjectCatalog, sentence) => {
  const { alert, footer, answers, shell, click, name, sees, sent } = await openForm(NEW, { getProjectCatalog });
  expect(await alert()).toBe(sentence);
  expect(await footer()).toEqual(['Back', 'Set up later', 'Retry']);
  answers.getProjectCatalog = shell.getProjectCatalog;
  await click('Retry');
  await name.waitFor();
  await click('Set up later');
  await sees(REVIEW);
  expect(sent()).toEqual(['defer-project']);
});

// An error about one account does not block the rest: the alert stays while the form works with
// the accounts that were read.
test('an account that cannot be read is named, and a folder can be linked in the others', async () => {
  const catalogError = accountsUnread.of({ accounts: 'Harbor' });
  const { alert, shell, answers, click, account } = await openForm(EXISTING, {
    getProjectCatalog: failing('down'),
  });
  // The catalog builds on the shell's own answer, and shell is available only once openForm has
  // returned. That is why the first request is made to fail and Retry fetches this one.
  answers.getProjectCatalog = async () => ({ ...(await shell.getProjectCatalog!()), catalogError });
  await click('Retry');
  await account.selectOption('Personal');
  expect(await alert()).toBe(catalogError);
});

// A row of 64 wide letters offers no place to break, and the path has a folder name of twice that
// length, which FolderPath's breaks after separators cannot shorten.
test('long names stay within the smallest window', async () => {
  const long = 'W'.repeat(64);
  const { page, account, project, click, sees, shows } = await openForm(EXISTING, {
    getProjectCatalog: () => ({ ...NO_ACCOUNTS, accounts: [accountOf(long, long)] }),
    getProjectTargets: () => ({ root: `/${long}${long}/end`, projects: [] }),
  });
  // The content's width beyond its visible part; 0 means that nothing sticks out sideways.
  const overflow = () => page.locator('.setup-content').evaluate((node) => node.scrollWidth - node.clientWidth);
  await page.setViewportSize({ width: 760, height: 560 });
  await account.selectOption(long);
  await project.selectOption(long);
  await click('Choose folder…');
  await shows('/end');
  expect(await overflow()).toBe(0);
  // The form was measured above; the loop repeats it for the confirmation and the review, which
  // show the same long names in other layouts.
  for (const [button, heading] of [
    ['Review link →', CONFIRM],
    ['Confirm link', REVIEW],
  ] as const) {
    await click(button);
    await sees(heading);
    expect(await overflow()).toBe(0);
  }
});
