/*
 * Runs the real sign-in page in a browser against a fake bridge, with `openSignIn` supplying
 * default answers and shorthands for what the user sees. Answers are read at each request, so a
 * test moves the story on by replacing one in `window.answers`. The page's clock stands still, so
 * polling and expiry advance when `pollOverTime` runs it.
 */
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { expect, test } from 'vitest';
import type { SignInStatus } from '../bridge/records/account.ts';
import { buttonsOf, expectFocusOn, openPage } from '../testing/open-page.ts';
import type { PageAnswers } from '../testing/show-page.ts';

const signedOut: SignInStatus = { auth: { state: 'signed-out', account_ready: false } };
const ready: SignInStatus = { auth: { state: 'ok', account_ready: true } };
/**
 * Six seconds is short enough to run out in a test: the state is asked for at 0, 1.5, 3 and 4.5 s,
 * and the check at 6 s fails. Tests that need a lasting code pass 900.
 */
const flow = { verification_uri_complete: 'https://auth.example/activate', user_code: 'WDJB-MJHT', expires_in: 6 };
const SIGN_IN = 'Sign in with your browser';
const WAYS_OUT = ['Open Vextal account setup', 'Retry'];

/**
 * Makes an answer that rejects when it is called, not before, so no rejection is left unhandled
 * while the test sets up.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

async function openSignIn(answers: PageAnswers<'onboarding'> = {}) {
  const usual = { ready() {}, done() {}, getStatus: () => signedOut, startLogin: () => flow };
  // Later spreads win, so a test's own answers replace the usual ones.
  const shown = await openPage('onboarding', { ...usual, ...answers }, { clock: new Date(0) });
  const { page } = shown;
  return {
    ...shown,
    // Names match by substring, which is how "support@" finds the link with the full address.
    button: (name: string) => page.getByRole('button', { name }),
    // Limited to `main`, which keeps the support link in the footer out of the lists.
    buttons: () => buttonsOf(page.getByRole('main')),
    status: () => page.getByRole('status').textContent(),
    error: () => page.getByRole('alert').textContent(),
    waitingLine: page.getByText('Waiting for you to click Confirm in the browser… code WDJB-MJHT is pre-filled.'),
    /** Lets the page's time pass until something holds. */
    pollOverTime: <T>(read: () => T) => expect.poll(() => page.clock.runFor(500).then(read)),
  };
}

test('is ready before the saved state is known, shows the code, and moves on once the account is usable', async () => {
  // Held open to keep the window in its "checking" state until the test resolves it.
  const saved = Promise.withResolvers<SignInStatus>();
  const window = await openSignIn({ getStatus: () => saved.promise, startLogin: () => ({ ...flow, expires_in: 900 }) });
  // `ready` is sent alongside the status request, so it arrives although that one is unanswered.
  await expect.poll(() => window.callsOf('ready')).toHaveLength(1);
  expect(await window.buttons()).toEqual([`(${SIGN_IN})`]);

  saved.resolve(signedOut);
  await expectFocusOn(window.page.getByRole('heading', { name: 'Welcome to Vextal Tarrowind' }));
  await window.page.keyboard.press('Tab');
  await window.page.keyboard.press('Enter');
  await window.waitingLine.waitFor();
  // The focused button is busy now; this second Enter must not start another login, as the count
  // of `startLogin` below confirms.
  await window.page.keyboard.press('Enter');
  // The first request read the saved state; the further ones come from the wait for confirmation.
  await window.pollOverTime(() => window.callsOf('getStatus').length).toBeGreaterThan(2);
  expect(window.callsOf('startLogin')).toHaveLength(1);
  expect(window.callsOf('done')).toEqual([]);

  window.answers.getStatus = () => ready;
  await window.pollOverTime(() => window.callsOf('done')).toHaveLength(1);
});

test('offers a way on after a time-out, and after a failure that the state reports', async () => {
  const window = await openSignIn();
  await window.button(SIGN_IN).click();
  await window.pollOverTime(window.buttons).toEqual([SIGN_IN, ...WAYS_OUT]);
  expect(await window.error()).toBe(
    'Sign-in didn’t finish. Sign in again and complete the confirmation in your browser.',
  );
  expect(await window.waitingLine.count()).toBe(0);

  // An error within the state ends the new wait at its first answer, without any time passing.
  window.answers.getStatus = () => ({ auth: { ...signedOut.auth, error: appFailures.signInEnded } });
  await window.button('Retry').click();
  await expect.poll(window.error).toBe('Your sign-in needs attention. Sign in again, then retry.');
  // "Retry" has vanished with the old error, so the focus must have been moved on.
  await expectFocusOn(window.button(SIGN_IN));
});

test('a retry ends the wait that was still running', async () => {
  // A failed mail request shows an error, and with it "Retry", while the first login is still
  // being awaited.
  const window = await openSignIn({ emailSupport: refuse('no mail program') });
  await window.button(SIGN_IN).click();
  await window.waitingLine.waitFor();
  await window.button('support@').click();
  window.answers.startLogin = () => ({ ...flow, expires_in: 900 });
  await window.button('Retry').click();
  await window.waitingLine.waitFor();

  // The first code would have expired by now.
  await window.pollOverTime(() => window.callsOf('getStatus').length).toBeGreaterThan(12);
  // Had the first wait still counted, its expiry would have brought back the error and its
  // buttons. "Open it again" shows that the second code is still awaited.
  expect(await window.buttons()).toEqual([`(${SIGN_IN})`, 'Open it again']);
});

test('where no browser opens, the address can be copied and opened again, even in the smallest window', async () => {
  const window = await openSignIn();
  await window.page.setViewportSize({ width: 520, height: 560 });
  await window.button(SIGN_IN).click();
  const address = window.page.getByText(flow.verification_uri_complete);
  const box = (await address.boundingBox())!;
  expect(box.y + box.height).toBeLessThan(560);
  // A single click is expected to select the whole address.
  await address.click();
  expect(await window.page.evaluate(() => String(getSelection()).trim())).toBe(flow.verification_uri_complete);

  await window.button('Open it again').click();
  await expect.poll(() => window.callsOf('startLogin')).toHaveLength(2);
  window.answers.getStatus = () => ready;
  // Two waits were started, yet `done` is called once, because the replaced one no longer counts.
  await window.pollOverTime(() => window.callsOf('done')).toHaveLength(1);
});

test('leaves a saved sign-in to the user, and stays usable when continuing fails', async () => {
  const done = Promise.withResolvers<void>();
  const window = await openSignIn({ getStatus: () => ready, done: () => done.promise, signOut: () => ({ ok: true }) });
  await expect.poll(window.buttons).toEqual(['Continue setup', 'Sign in again']);
  expect(window.callsOf('done')).toEqual([]);

  await window.button('Continue setup').click();
  // One request makes both buttons inactive, so signing out cannot overlap with continuing.
  await expect.poll(window.buttons).toEqual(['(Continue setup)', '(Sign in again)']);
  await expect.poll(() => window.callsOf('done')).toHaveLength(1);
  // The raw message, with its path, must not reach the user; the fallback sentence is shown
  // instead.
  done.reject(new Error('boom at /home/ada'));
  await expect.poll(window.buttons).toEqual(['Continue setup', 'Sign in again', ...WAYS_OUT]);
  expect(await window.error()).toBe('Sign-in couldn’t finish. Try signing in again.');

  await window.button('Sign in again').click();
  await expectFocusOn(window.button(SIGN_IN));
  expect(await window.buttons()).toEqual([SIGN_IN]);
});

test('a sign-in that was made elsewhere is found when the window comes forward', async () => {
  const window = await openSignIn();
  // The window must have settled first: a focus event is ignored until the state is "not-ready"
  // and signing in is possible.
  await expect.poll(window.buttons).toEqual([SIGN_IN]);
  window.answers.getStatus = () => ready;
  await window.page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect.poll(window.buttons).toEqual(['Continue setup', 'Sign in again']);
});

test('shows a failure beside a saved sign-in, with nothing out of reach in the smallest window', async () => {
  const window = await openSignIn({
    // The account is usable and an error is reported too, so the saved pair and the failure appear
    // together.
    getStatus: () => ({ auth: { ...ready.auth, error: signInFailures.accountMissing } }),
  });
  await expect.poll(window.buttons).toEqual(['Continue setup', 'Sign in again', ...WAYS_OUT]);
  expect(await window.error()).toBe(signInFailures.accountMissing);
  await window.page.setViewportSize({ width: 520, height: 560 });
  const retry = (await window.button('Retry').boundingBox())!;
  expect(retry.y + retry.height).toBeLessThan(560);
});

test('can still sign in when the saved state cannot be read', async () => {
  const window = await openSignIn({ getStatus: refuse('boom'), openAccount: refuse('connect ECONNRESET') });
  await expect.poll(window.buttons).toEqual([SIGN_IN, ...WAYS_OUT]);
  // The read failed, so `saved` never left "checking"; showing the error is what made the button
  // usable.
  expect(await window.status()).toBe('Checking your saved sign-in…');

  await window.button('Open Vextal account setup').click();
  // Polled, because the error from the failed read is on screen until this one replaces it.
  await expect.poll(window.error).toBe('Check your internet connection, then try again.');
});
