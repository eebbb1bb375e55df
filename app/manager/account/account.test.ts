/*
 * Checks the account texts by themselves, then the screen in an opened window whose bridge gives
 * prepared answers. The window tests replace entries of `answers` midway, so that the next call
 * succeeds, waits or fails, and then read alerts, buttons and texts from the page. Their steps
 * build on each other: what an earlier step put on the screen is what a later one expects to stay
 * or go.
 */
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { expect, test } from 'vitest';
import type { AccountStatus } from '../../windows/bridge/records/account.ts';
import { buttonsOf } from '../../windows/testing/open-page.ts';
import { openWindow } from '../testing/open-window.ts';
import { finishedSetup, readyAccount } from '../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';
import { type AccountTexts, accountTexts } from './account-texts.ts';

const signedOut: AccountStatus = { state: 'signed-out', accountReady: false, error: null, identity: { ready: false } };

// Each row changes parts of `readyAccount` and names just the texts it cares about. The merge is
// shallow, so a given `identity` replaces the whole one: the third row has a role but no name,
// address or account, and so falls back to the fixed texts and shows no workspace. It also counts
// as signed in, while the fourth, with an address, counts as having left.
test.each<[Partial<AccountStatus>, Partial<AccountTexts>]>([
  [{}, { name: 'Ada Brook', secondLine: 'ada@harbor.example', workspace: 'Harbor · admin', tone: 'ok' }],
  [{ identity: { ready: true, email: 'a@b.example', accountName: 'B' } }, { name: 'a@b.example', workspace: 'B' }],
  [
    { identity: { ready: false, role: 'admin' } },
    {
      name: 'Signed-in Vextal account',
      secondLine: 'Signed in on this computer',
      workspace: undefined,
      title: 'Signed in and ready',
    },
  ],
  [
    { identity: { ready: false, email: 'a@b.example' } },
    { name: 'a@b.example', ready: true, tone: 'warn', title: 'You’re no longer a member of this Vextal account' },
  ],
  [
    { ...signedOut, error: signInFailures.accountMissing },
    {
      title: 'Account setup needs attention',
      sentence: expect.stringMatching(/^Your account setup couldn’t be completed\. Open Vextal account setup/),
      tone: 'danger',
      alarming: true,
      setupLabel: 'Retry setup',
    },
  ],
  [
    { ...signedOut, error: signInFailures.notSaved },
    { sentence: signInFailures.notSaved, alarming: true },
  ],
  [{ state: 'reauth-required' }, { name: 'Not signed in', tone: 'warn', setupLabel: 'Sign in' }],
  [{ accountReady: false }, { name: 'Vextal on this device', title: 'Finish account setup' }],
])('the texts of a status (%#)', (changes, texts) => {
  // `toMatchObject` ignores texts that a row doesn't mention.
  expect(accountTexts({ ...readyAccount, ...changes })).toMatchObject(texts);
});

test('every showing checks again, and what was known stays through the wait and through a failure', async () => {
  // The first check fails, so this starts from a screen that has never known an account.
  const { page, answers, show, button, alerts } = await openWindow({ getAccountStatus: offline });
  const failure = [expect.stringMatching(/^Could not check the account/), OFFLINE_TEXT];
  await show('account');
  await expect.poll(alerts).toEqual(failure);
  // The starting texts say "Checking"; a failure has to replace them, not only the banner.
  expect(await page.getByRole('main').innerText()).not.toContain('Checking');

  answers.getAccountStatus = () => readyAccount;
  await button('Retry status').click();
  await page.getByRole('status').getByText('Signed in and ready').waitFor();
  expect(await alerts()).toEqual([]);

  // A promise resolved by hand holds the check open, so that the screen can be looked at during
  // the wait.
  const check = Promise.withResolvers<void>();
  answers.getAccountStatus = () => check.promise.then(offline);
  await show('account');
  expect(await buttonsOf(page.getByRole('main'))).toContain('(Retry status)');
  // The name comes from the check that succeeded before and must outlast this one.
  expect(await page.getByText('Ada Brook').isVisible()).toBe(true);
  // Lets the held call go on to `offline`, so the wait ends in a failure.
  check.resolve();
  await expect.poll(alerts).toEqual(failure);
  expect(await page.getByText('Ada Brook').isVisible()).toBe(true);
});

test('signing out needs a yes, tells of a failure, and takes the setup reminder with it', async () => {
  const { page, answers, show, button, alerts, callsOf } = await openWindow({
    getSetupProgress: () => ({ ...finishedSetup, step: 'review' }),
    signOut: offline,
  });
  // The answer is looked for inside the question, because its yes button has the same name as the
  // button on the screen.
  async function signOut(answer: string) {
    await button('Sign out').click();
    const question = page.getByRole('alertdialog').filter({ hasText: 'stops running tasks' });
    await question.getByRole('button', { name: answer }).click();
  }
  await show('account');
  // Cancelling comes first, so that the single call counted below proves that a no reached
  // nothing.
  await signOut('Cancel');
  await signOut('Sign out');
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  expect(callsOf('signOut')).toHaveLength(1);

  // Both answers change, since a sign-out that succeeds asks for the status again.
  answers.signOut = () => ({ ok: true });
  answers.getAccountStatus = () => signedOut;
  await signOut('Sign out');
  // The whole list is compared, so a Sign out button left behind would fail it.
  await expect
    .poll(() => buttonsOf(page.getByRole('main')))
    .toEqual(['Sign in', 'Open Vextal account', 'Retry status']);
});
