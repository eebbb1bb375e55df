/*
 * Tests the picker both through the page, with a scripted bridge, and through its rules called
 * directly. The page tests open the dialog, then often replace an answer midway, so that what the
 * picker loaded and what it reads on applying differ. They judge by the calls that reached the
 * bridge and the alerts shown. The direct tests cover which project counts as the current link and
 * which conflicts are settled by keeping it.
 */
import { join } from 'node:path';
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { NEVER_SEEN, type WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { accountsUnread, projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../../windows/testing/open-page.ts';
import type { PageAnswers } from '../../../windows/testing/show-page.ts';
import { catalogOf, folder } from '../../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../../testing/usual-answers.ts';
import { openProjects } from '../testing/open-projects.ts';
import { SHOP, shopFolder, targetsOf } from '../testing/records.ts';
import { applyLabel, firstChoices, projectPickerCurrentLink } from './choices.ts';

/**
 * Harbor gets 41 projects, Shop and P10 to P49, one more than a page holds. Numbers of two digits
 * keep the order by name the same as the order by number.
 */
const manyProjects = () =>
  catalogOf(
    shopFolder(),
    folder('Personal', 'Notes'),
    ...Array.from({ length: 40 }, (_, index) => folder('Harbor', `P${10 + index}`)),
  );

const linked = () => ({ root: SHOP }) as WorkspaceRecord;

/**
 * Answers given by a test override the usual ones, and can be replaced later through the returned
 * object.
 */
async function openPicker(catalog: ProjectCatalog, answers: PageAnswers<'manager'> = {}) {
  const shown = await openProjects(catalog, {
    chooseWorkspace: () => SHOP,
    getProjectTargets: () => targetsOf(catalog),
    linkProject: linked,
    ...answers,
  });
  await shown.button('Link a folder').click();
  const dialog = shown.page.getByRole('dialog');
  const search = dialog.getByRole('textbox', { name: 'Search projects in this account' });
  // The field can take the focus only once loading has ended and the fieldset is enabled, so this
  // also waits for the picker to be ready.
  await expectFocusOn(search);
  return { ...shown, dialog, search };
}

test('the current link leads the list, the arrows walk on through it, and typing clears the choice', async () => {
  const { page, dialog, search, button, callsOf } = await openPicker(manyProjects());
  await dialog.getByText('40 of 41 projects').waitFor();
  await dialog.getByText('in a Vextal Feryl project, memories').waitFor();
  // The limit rises from 40 to 80, all 41 rows fit, and the button for more goes away, as the next
  // line checks.
  await button('Show more projects').click();
  expect(await buttonsOf(dialog)).toEqual(['Create a new project', 'Cancel', 'Keep current link']);
  await search.fill('s');
  // With the selection cleared, the button is disabled and no longer speaks of keeping. The
  // parentheses mark it as disabled.
  expect(await buttonsOf(dialog)).toContain('(Link project)');
  await search.fill('');
  // Shop still comes first, since the current link keeps its rank when the selection and the
  // leading row are cleared.
  await dialog.getByRole('radio', { name: 'Shop Currently linked to this folder' }).check();
  // From Shop the steps go to P10, P11 and P12. If choosing a row moved it up the list, the arrows
  // would not get this far.
  for (let steps = 0; steps < 3; steps++) await page.keyboard.press('ArrowDown');
  await button('Link project').click();
  await dialog.waitFor({ state: 'detached' });
  expect(callsOf('linkProject')).toEqual([[SHOP, 'Harbor', 'P12']]);
});

test('a project that was created before the link failed is linked by the retry, not created again', async () => {
  const catalog = manyProjects();
  const { page, dialog, answers, button, alerts, callsOf } = await openPicker(catalog, {
    createSetupProject: (_account, name) => ({ id: 'new', name }),
    linkProject: offline,
  });
  await dialog.getByRole('combobox', { name: 'Account' }).selectOption('Personal');
  await button('Create a new project').click();
  // Typed without clicking the field, so this also needs the focus to have moved there when the
  // form changed.
  await page.keyboard.type('x');
  await button('Create and link project').click();
  await expect.poll(alerts).toEqual(['Enter a project name between 2 and 64 characters, then try again.']);
  // The spaces around the name must be gone in the call checked at the end.
  await dialog.getByRole('textbox').fill(' Ferry ');
  // The folder is asked about before the project is created, so this failure must leave no
  // creation behind.
  answers.getProjectTargets = () => Promise.reject(new Error(projectFailures.folderGone));
  await button('Create and link project').click();
  await expect.poll(alerts).toEqual([projectFailures.folderGone]);
  answers.getProjectTargets = () => targetsOf(catalog);
  await button('Create and link project').click();
  // This time the creation succeeds and the link fails. The project is now selected and creating
  // mode is off.
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  answers.linkProject = linked;
  // The label has changed from creating to linking, which shows that the retry uses the selected
  // project.
  await button('Link project').click();
  await dialog.waitFor({ state: 'detached' });
  // One creation after four presses: the first failed on the name, the second on the folder, the
  // third created, and the fourth only linked.
  expect([callsOf('createSetupProject'), callsOf('linkProject').at(-1)]).toEqual([
    [['Personal', 'Ferry']],
    [SHOP, 'Personal', 'new'],
  ]);
});

test('an account that cannot be read is named, and a folder can be linked in the others', async () => {
  const catalogError = accountsUnread.of({ accounts: 'Acme' });
  const { dialog, answers, button, alerts, callsOf } = await openPicker({ ...manyProjects(), catalogError });
  expect(await dialog.getByRole('alert').textContent()).toBe(catalogError);
  await dialog.getByRole('radio', { name: 'P10' }).check();
  // Harbor is now missing from the accounts, so the check before linking must stop with the reason
  // the catalog gives.
  answers.getProjectCatalog = () => ({ ...catalogOf(folder('Personal', 'Notes')), catalogError });
  await button('Link project').click();
  await expect.poll(alerts).toContain(catalogError);
  expect(callsOf('linkProject')).toEqual([]);

  // The error about Acme remains, but Harbor is listed again, and that alone decides whether
  // linking may go on.
  answers.getProjectCatalog = () => ({ ...manyProjects(), catalogError });
  await button('Link project').click();
  await dialog.waitFor({ state: 'detached' });
  // The dialog and its own error are gone; the one alert left belongs to the page behind it.
  expect([callsOf('linkProject'), await alerts()]).toEqual([[[SHOP, 'Harbor', 'P10']], [catalogError]]);
});

// The first case passes the account check and fails on comparing the link, P10 against Shop. The
// other two fail on the account, and there the catalog's own reason wins over the general
// sentence.
test.each<[string, Partial<ProjectCatalog>, RegExp]>([
  ['the link has changed', { workspaces: [shopFolder({ project_id: 'P10' })] }, /couldn’t link this folder/],
  ['the account is gone', { accounts: [] }, /Your account changed/],
  ['the service is out of reach', { accounts: [], catalogError: appFailures.outage }, /internet connection/],
])('keeping fails when %s', async (_when, changes, sentence) => {
  const catalog = manyProjects();
  const { answers, button, alerts } = await openPicker(catalog);
  // Replaced after the picker has loaded, so it still offers to keep a link that no longer holds.
  answers.getProjectCatalog = () => ({ ...catalog, ...changes });
  await button('Keep current link').click();
  await expect.poll(alerts).toEqual([expect.stringMatching(sentence)]);
});

test('closing it during a check links nothing', async () => {
  const catalog = manyProjects();
  const { page, dialog, answers, button, callsOf } = await openPicker(catalog);
  // Holds back the account check, so that the dialog can be closed while applying waits for it.
  const check = Promise.withResolvers<ProjectCatalog>();
  answers.getProjectCatalog = () => check.promise;
  await dialog.getByRole('radio', { name: 'P10' }).check();
  await button('Link project').click();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  check.resolve(catalog);
  // A few round trips to the page give the resumed steps time to reach the link call, if they were
  // going to.
  for (let trips = 0; trips < 3; trips++) await page.evaluate('tarrowind.getAutostart()');
  expect(callsOf('linkProject')).toEqual([]);
});

test("for an agent's panel the owner is linked, and the worktree becomes its workspace", async () => {
  const catalog = manyProjects();
  // Opened without the helper, because here the request comes as a page event and not from the
  // button.
  const { page, button, callsOf } = await openProjects(catalog, {
    getProjectTargets: () => targetsOf(catalog),
    linkProject: linked,
    nativeAgent: {
      // Naming Personal alone drops all of Harbor's projects. One radio button remains, which lets
      // the test find it without a name, and the null default falls back to the first account.
      projectCatalog: () => ({ defaultAccountId: null, accounts: [{ id: 'Personal', name: 'Personal' }] }),
      selectWorkspace: () => ({ saved: true }),
    },
  });
  // The listener is added before the request goes out. The promise is awaited further down, as it
  // settles only after the user has linked.
  const announced = page.evaluate(`new Promise((resolve) => {
    document.addEventListener('vextal:project-linked', ({ detail }) => resolve(detail));
    document.dispatchEvent(new CustomEvent('vextal:project-link-request', { detail: { root: '/trees/a' } }));
  })`);
  await page.getByText(`Tasks will run in /trees/a. Its project link is inherited from ${SHOP}.`).waitFor();
  await page.getByRole('dialog').getByRole('radio').check();
  await button('Link project').click();
  expect(await announced).toEqual({ root: '/trees/a' });
  // The link goes to the owner, the workspace to the worktree that was asked for.
  expect([callsOf('linkProject'), callsOf('nativeAgent.selectWorkspace')]).toEqual([
    [[SHOP, 'Personal', 'Notes']],
    [['/trees/a']],
  ]);
});

// Shop is preselected in both cases. For a person it is merely a suggestion and has to be linked,
// while for an agent it counts as the current link.
test.each([
  ['Link project', false],
  ['Keep current link', true],
])('a folder that merely holds clones of a project is offered "%s" (for an agent: %s)', (label, nativeContext) => {
  const clones = { binding_root: null, binding_mode: 'automatic', matched_by_clones: true } as const;
  const catalog = catalogOf(shopFolder(clones));
  // The catalog is passed twice, since it also carries the accounts and the default account.
  const choices = firstChoices(targetsOf(catalog), catalog, catalog, { root: SHOP, nativeContext });
  expect([choices.selected?.id, applyLabel(choices)]).toEqual(['Shop', label]);
});

test('who keeps a link settles what they were shown, but no repository inside that has a project of its own', () => {
  // An empty name joins to the shop folder itself. Each of these is its own repository root,
  // unlike the worktree below, whose repository is the shop folder.
  const marked = (name: string, changes: Partial<WorkspaceRecord>) => {
    const root = join(SHOP, name);
    return shopFolder({ root, repository_root: root, hazard: 'warn', reason: 'config', ...changes });
  };
  const worktree = shopFolder({ root: '/trees/a', repository_root: SHOP, hazard: 'warn', reason: 'git-remote' });
  // The first has no hazard. The second is marked because of its config and is settled with the
  // folder. The third is marked because of its git remote and is left alone, having a repository
  // of its own.
  const inside = [marked('api', { hazard: 'none' }), marked('till', {}), marked('tides', { reason: 'git-remote' })];
  const catalog = catalogOf(marked('', {}), worktree, ...inside);
  const settled = (root: string, nativeContext: boolean) =>
    firstChoices(targetsOf(catalog), catalog, catalog, { root, nativeContext }).inConflict;
  expect(settled(SHOP, false)).toEqual([SHOP, '/trees/a', '/work/shop/till']);
  // For an agent the repository inside drops out, but the worktree stays, since its repository is
  // the folder itself.
  expect(settled(SHOP, true)).toEqual([SHOP, '/trees/a']);
});

// A worktree on P10 breaks the agreement unless it no longer exists or was never seen. A blocked
// one breaks it even on the same project, unless it was bound explicitly.
test.each([
  [{ root: '/trees/a' }, 'Shop'],
  [{ root: '/trees/a', project_id: 'P10' }, undefined],
  [{ root: '/trees/a', project_id: 'P10', root_exists: false }, 'Shop'],
  [{ root: '/trees/a', project_id: 'P10', last_seen_at: NEVER_SEEN }, 'Shop'],
  [{ root: '/trees/a', hazard: 'block' as const }, undefined],
  [{ root: '/trees/a', hazard: 'block' as const, explicitly_bound: true }, 'Shop'],
])('with a worktree %j the current link is %s', (worktree, id) => {
  // Both Shop and P10 are on offer, so an undefined result means disagreement and not a project
  // missing from the list.
  const { projects } = targetsOf(manyProjects());
  expect(projectPickerCurrentLink(catalogOf(shopFolder(), shopFolder(worktree)), SHOP, projects)?.id).toBe(id);
});
