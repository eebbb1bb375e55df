import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { networkFailureError } from '@tarrowind/core/engine/api/errors.ts';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { ask, askAndLeave } from '../../testing/fixture-pages.ts';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { setupIdentity } from '../setup/identity.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';
import type { TrayController } from '../tray/controller.ts';

test('a new user signs in, puts the project off and reaches the manager', async () => {
  const { shell, engine, driver, standIn, open } = await startShell({ signedIn: false });
  const signIn = await open('onboarding');
  // Leaving the sign-in page is refused until the account is ready; the same request succeeds
  // further down.
  expect(await ask(signIn, 'done')).toEqual({
    refused: 'Finish Vextal account setup before continuing to integrations.',
  });
  const login = (await ask(signIn, 'startLogin')) as LoginStart;
  // A second start while the first is pending gives the same login and opens its address again,
  // hence the two equal entries expected below.
  expect(await ask(signIn, 'startLogin')).toEqual(login);
  const opened = { kind: 'openAddress', target: `https://${shell.tenantHost}/activate?user_code=${login.user_code}` };
  expect((await fetch(login.verification_uri_complete)).ok, 'the shown address opens in any browser').toBe(true);
  expect(driver.asked()).toEqual([opened, opened]);
  await standIn.approve(login.user_code);
  // Polled, since the shell learns of the approval some time after it is given.
  await expect.poll(() => ask(signIn, 'getStatus')).toEqual({ auth: { state: 'ok', account_ready: true } });
  await askAndLeave(signIn, 'done');

  const setup = await driver.page('setup.html');
  // Progress is kept in a file that belongs to the signed-in identity, so it can be found only
  // after the sign-in.
  const file = shell.setupProgress.file(await setupIdentity(engine));
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ step: 'agents' });
  // From here to the deferrals, each request comes too early or from the wrong window, and the
  // refusal names what is missing.
  expect(await ask(setup, 'finishSetup')).toEqual({ refused: 'Review and save setup before opening Tarrowind.' });
  expect(await ask(setup, 'planIntegration', 'codex', 'uninstall')).toEqual({
    refused: 'Removal is only available in the manager.',
  });
  expect(await ask(setup, 'repairRuntime')).toMatchObject({ state: 'repair-required' });
  expect(await ask(setup, 'updateSetupProgress', { action: 'agents-done' })).toEqual({
    refused: 'Install the selected agents, or explicitly choose to set them up later.',
  });
  // Putting off every agent is what lets `agents-done` through, which was refused just above with
  // none installed or deferred.
  for (const host of codingAgentIds) await ask(setup, 'updateSetupProgress', { action: 'defer-host', host });
  // Awaited one by one, because each action builds on the step that the one before it reached.
  for (const action of ['agents-done', 'defer-project', 'complete'])
    await ask(setup, 'updateSetupProgress', { action });
  await askAndLeave(setup, 'finishSetup');

  const manager = await driver.page('manager.html');
  await askAndLeave(manager, 'openSetup');
  // Opening setup again closes the manager and starts at the first page, and the saved step goes
  // back to `welcome`.
  expect(await driver.openFiles()).toEqual(['onboarding.html']);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ step: 'welcome' });
});

test('a sign-in address on another host is not opened', async () => {
  const { shell, engine, driver } = await startShell({ signedIn: false });
  // The host isn't the shell's `tenantHost`, which the address opened in the test above has.
  const login = { verification_uri_complete: 'https://evil.test/activate', user_code: 'A', expires_in: 60 };
  vi.spyOn(engine.account, 'loginStart').mockResolvedValue(login);
  expect(await pretendWindow(shell, 'onboarding')('startLogin')).toEqual({
    refused: 'Vextal browser sign-in returned an unexpected secure address.',
  });
  // The refusal comes before the browser is asked, so no request to open anything is recorded.
  expect(driver.asked()).toEqual([]);
});

test('setup believes in a linked folder only while the service offers its project', async () => {
  const { shell, driver, standIn } = await startShell();
  const send = pretendWindow(shell, 'setup');
  // With the agents put off, the project is what still stands between setup and its `review` step.
  for (const host of codingAgentIds) await send('updateSetupProgress', { action: 'defer-host', host });
  const root = temporaryFolder();
  const linked = () => send('updateSetupProgress', { action: 'project-linked', root });
  // No folder is queued, as if the user had closed the dialog, and the answer is null and not a
  // refusal.
  expect(await send('chooseWorkspace')).toBeNull();
  driver.queuePick(root);
  expect(await send('chooseWorkspace')).toBe(root);
  // Choosing a folder doesn't link it, so setup refuses to take this one as linked until
  // `linkProject` has run.
  expect(await linked()).toEqual({ refused: 'Choose and link a folder, or select Set up later.' });

  const { accountId } = standIn.demo;
  const { id } = (await send('createSetupProject', accountId, 'Lighthouse')) as { id: string };
  expect(await send('linkProject', root, accountId, id)).toMatchObject({ root, project_id: id });
  expect(await linked()).toMatchObject({ step: 'review', linkedRoot: root });
  expect(await send('getSetupProgress')).toMatchObject({ step: 'review' });

  // One account that can't be read says nothing of its projects.
  await standIn.seed('accounts', { name: 'Team' });
  // Fails one listing out of two accounts, and once only. Had the failure been taken for an empty
  // list, setup would have dropped the linked project.
  await standIn.fault({ method: 'GET', path: '/projects', status: 403, times: 1 });
  expect(await send('getSetupProgress')).toEqual({ refused: appFailures.notPermitted });
  // The same request now succeeds, and the step is still `review`: the failed reading changed
  // nothing in the saved progress.
  expect(await send('getSetupProgress')).toMatchObject({ step: 'review' });

  // Now the service is readable and truly lacks the project. `complete` is refused, and the
  // progress falls back to `projects` with no linked folder.
  await standIn.remove('projects', id);
  expect(await send('updateSetupProgress', { action: 'complete' })).toEqual({
    refused: 'This project is no longer available to your account. Choose another project.',
  });
  expect(await send('getSetupProgress')).toMatchObject({ step: 'projects', linkedRoot: null });
});

test('a folder that was chosen through a link is named as it is linked, unless its drive is away', async () => {
  const { shell, driver } = await startShell();
  const send = pretendWindow(shell, 'manager');
  const [folder, links] = [temporaryFolder(), temporaryFolder()];
  const link = join(links, 'shop');
  symlinkSync(folder, link);
  const choose = (path: string) => {
    driver.queuePick(path);
    return send('chooseWorkspace');
  };
  // The link comes back as the folder that it leads to. A path that doesn't exist can't be
  // resolved and is returned as it was chosen.
  expect([await choose(link), await choose(join(links, 'gone'))]).toEqual([folder, join(links, 'gone')]);
  // Other requests resolve a link too, so a window that still holds the unresolved path gets the
  // same root.
  expect(await send('getProjectTargets', link)).toMatchObject({ root: folder });
  // The drive with the link stops answering. The choice must still come back, so it is returned
  // unresolved.
  silence(links);
  expect(await choose(link)).toBe(link);
});

test('setup saves nothing when another account signs in during a request', async () => {
  const { shell, engine, standIn } = await startShell();
  const send = pretendWindow(shell, 'setup');
  // Taken before the account changes, to read the first account's progress again at the end.
  const identity = await setupIdentity(engine);
  await shell.setupProgress.update(identity, { action: 'project-linked', root: '/gone' });
  const team = await standIn.seed('accounts', { name: 'Team' });
  // Changes the account in the middle of the request and then returns an empty list. For the first
  // account that would look as if its project were gone, and setup would fall back to `projects`.
  vi.spyOn(engine.projects, 'listWorkspaces').mockImplementation(async () => {
    await standIn.signIn({ accountId: team.id });
    return [];
  });
  expect(await send('getSetupProgress')).toEqual({ refused: 'The signed-in account changed. Reopen setup.' });
  // The progress of the first account still stands at `review`, so the empty list that came after
  // the change was not saved to it.
  expect(await shell.setupProgress.read(identity)).toMatchObject({ step: 'review' });
});

test('quick capture offers the accounts that take notes, saves to the default one and closes', async () => {
  const { standIn, driver, open } = await startShell();
  // This account is enrolled and active in Feryl, so the catalog leaves it out of `accounts` and
  // explains that in the notice.
  await standIn.seed('accounts', { name: 'Sync only', feryl: { enrolled: true, active: true } });
  const page = await open('capture');
  expect(await ask(page, 'getCatalog')).toMatchObject({
    defaultAccountId: standIn.demo.accountId,
    defaultAccountFeryl: false,
    ferylNotice: expect.stringContaining("Remember isn't part of Vextal Feryl."),
    accounts: [{ id: standIn.demo.accountId }],
  });
  // When the account can't be read, quick capture is still answered, with no default and an empty
  // list instead of a refusal.
  await standIn.fault({ path: '/me', status: 400 });
  expect(await ask(page, 'getCatalog')).toMatchObject({ defaultAccountId: null, accounts: [] });
  await standIn.clearFaults();

  // The text arrives without the spaces before it and the line break after it, as the stored
  // memory shows on the next line.
  expect(await ask(page, 'save', { text: '  Deploys need a review.\n' })).toMatchObject({ ok: true });
  expect(await standIn.memories()).toMatchObject([{ body: 'Deploys need a review.' }]);
  // Closing takes the page away, and with no other window open the list of open files is empty.
  await askAndLeave(page, 'close');
  expect(await driver.openFiles()).toEqual([]);
});

test('settings answer what holds afterwards, and links lead to fixed places', async () => {
  const { shell, driver } = await startShell();
  const send = pretendWindow(shell, 'manager');
  // The answer holds the state that was reached and not the word that was sent: `forever` comes
  // back as `infinity`.
  expect(await send('setPrivateMode', 'forever')).toEqual({ until: 'infinity', level: 'private' });
  expect(await send('getPrivateMode')).toMatchObject({ signedIn: true, until: 'infinity' });
  expect(await send('setDoneGate', true)).toEqual({ enabled: true });
  expect(await send('setAutostart', true)).toBe(true);
  // Null stands for nothing to report, here and for the tray below.
  expect(await send('getAutostartRegression')).toBeNull();
  expect(await send('getTrayProblem')).toBeNull();

  await send('emailSupport');
  await send('openLogs');
  // A window names an agent and a kind, and the shell supplies the address, so a page has no say
  // in where the browser goes.
  await send('openAgentInstall', 'cursor', 'cli');
  await send('openAgentInstall', 'antigravity', 'cli');
  // The comparison covers the whole list, so each of the four requests must open or show exactly
  // one thing, in this order.
  expect(driver.asked()).toEqual([
    { kind: 'openAddress', target: 'mailto:support@vextal.example?subject=Vextal%20Tarrowind%20support' },
    { kind: 'showFile', target: shell.log.file },
    { kind: 'openAddress', target: 'https://cursor.com/cli' },
    { kind: 'openAddress', target: 'https://antigravity.google/download' },
  ]);
});

test('the tray hears of a link, its end and a sign-out at once, not at its next round', async () => {
  const { shell, standIn } = await startShell();
  const refreshInBackground = vi.fn();
  // Has just the methods that this test needs, hence the cast. The counts below add up over the
  // test: one after the link, two after its end and three after the sign-out.
  shell.tray = { refreshInBackground, stop() {} } as unknown as TrayController;
  const { accountId, projects } = standIn.demo;
  const root = temporaryFolder();
  const send = pretendWindow(shell, 'manager');
  expect(await send('linkProject', root, accountId, projects[0].id)).toMatchObject({ project_id: projects[0].id });
  expect(refreshInBackground).toHaveBeenCalledTimes(1);
  expect(await send('unlinkProject', root)).toMatchObject({ project_id: null });
  expect(refreshInBackground).toHaveBeenCalledTimes(2);
  // Signing out is sent from the onboarding window, and the tray must hear of it there as well.
  expect(await pretendWindow(shell, 'onboarding')('signOut')).toEqual({ ok: true });
  expect(refreshInBackground).toHaveBeenCalledTimes(3);
});

test('a failure’s own words go into the log, on one line and without what is private, and into no window', async () => {
  const { shell, engine, standIn, log } = await startShell();
  const send = pretendWindow(shell, 'setup');
  // The message has an email address, a line break and a token. The log line expected below shows
  // the first replaced, the second turned into a space and the third redacted.
  vi.spyOn(engine.projects, 'createSetupProject').mockRejectedValue(new Error('robin@harbor.example\nsent token=abc'));
  await send('getSetupProgress');
  expect(await send('createSetupProject', 'account', 'Lighthouse')).toEqual({ refused: UNEXPLAINED });
  // Sends a bare string where an action object is expected, to get a failure from the shell's own
  // check of its arguments.
  await send('updateSetupProgress', 'complete');
  await standIn.fault({ path: '/me', status: 400 });
  // A catalog that can't be read isn't a refused request, so it is logged under `projects`, with
  // the call and its status.
  await send('getProjectCatalog');
  // Three lines in all: the filter keeps the warnings about requests and projects, and the
  // `getSetupProgress` sent first leaves none.
  expect(log.lines.filter((line) => /^warn (request|projects)/.test(line))).toEqual([
    'warn request tarrowind:projects:createSetupProject failed: <email> sent token=<redacted>',
    'warn request tarrowind:setup:updateSetupProgress failed: Invalid setup action.',
    expect.stringContaining('warn projects not listed: GET /me → 400'),
  ]);
});

test('every kind of outage reads as one', async () => {
  const { shell, standIn } = await startShell();
  // Makes a new pretend window for each call, because creating a project belongs to setup and
  // starting a sign-in to onboarding.
  const failureOf = async (window: 'setup' | 'onboarding', member: string, ...args: unknown[]) =>
    ((await pretendWindow(shell, window)(member, ...args)) as { refused: string }).refused;
  const create = () => failureOf('setup', 'createSetupProject', standIn.demo.accountId, 'Lighthouse');
  const signIn = () => failureOf('onboarding', 'startLogin');

  // Names no path, so both requests meet the 503, which is an outage with an answer.
  await standIn.fault({ method: 'POST', status: 503, body: { error: 'try later' } });
  const failures = [await create()];
  const signInsSaid = [await signIn()];
  // From here nothing answers at all, and the same two requests fail at the connection instead of
  // by a status.
  await standIn.stop();
  failures.push(await create());
  signInsSaid.push(await signIn());
  // A sign-in keeps its own sentence in both kinds of outage, so it is compared apart from the
  // other failures.
  expect(signInsSaid).toEqual([signInFailures.incomplete, signInFailures.incomplete]);
  // The third kind, a timeout, is built directly from the error, which spares the test the wait.
  failures.push(networkFailureError('https://api.example', { name: 'TimeoutError' }, 15_000).message);
  for (const failure of failures) {
    // The failure is also passed as the message of the check, so a mismatch shows which kind of
    // outage it was.
    expect(TarrowindCopy.error(failure), failure).toBe('Check your internet connection, then try again.');
  }
});
