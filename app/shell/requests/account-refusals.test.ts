import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tokenFilePath } from '@tarrowind/core/engine/account/token-file.ts';
import { standInProgram } from '@tarrowind/platform/desktop/testing/stand-in-program.ts';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { beforeEach, expect, test } from 'vitest';
import type { SignInStatus } from '../../windows/bridge/records/account.ts';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { openManagerWindow } from '../surfaces/open-surface.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

type Started = Awaited<ReturnType<typeof startShell>>;

const FALLBACKS = {
  onboarding: 'Sign-in couldn’t finish. Try signing in again.',
  setup: 'Setup couldn’t finish this step. Try again.',
  manager: undefined,
};

// Folders whose names would once have decided what is said.
beforeEach(() => {
  // The words in this folder name end up in error messages that quote a path. If the sentence were
  // picked by words in the message, such a path would change the outcome.
  process.env.HOME = join(homedir(), 'network lock catalog');
  // `homedir` follows the HOME just set, so this creates the new folder and not the old one.
  mkdirSync(homedir());
});

/** What the window says to a request, or undefined when that succeeds. */
async function said({ shell }: Started, kind: keyof typeof FALLBACKS, member: string, ...values: unknown[]) {
  const answer = (await pretendWindow(shell, kind)(member, ...values)) as { refused?: string } | null;
  // A null answer or one without `refused` gives undefined, which is what the tests take as
  // success.
  return answer?.refused && TarrowindCopy.error(answer.refused, { fallback: FALLBACKS[kind] });
}

/**
 * Makes each write fail with the given code. The message quotes the home folder on purpose, so
 * that its misleading words sit right beside the code. Other kinds of disk access go through.
 */
function failWrites(code: string): void {
  watchEffects(({ kind }) => {
    if (kind === 'write') throw Object.assign(new Error(`${code}: ${homedir()}`), { code });
  });
}

const denied = { path: '/oauth/token', status: 403, body: { error: 'access_denied' } };

// Each row has the rest of the title, the trouble and the expected sentence. A folder in the place
// of the token file and a read-only disk both end as notSaved, while a full disk keeps its own
// sentence. The outage is put on `/me` and leaves `/oauth/token` alone.
test.each<[string, (started: Started) => unknown, string]>([
  [
    'without a Vextal account',
    ({ standIn }) => standIn.update('users', standIn.demo.userId, { setup_finished: false }),
    signInFailures.accountMissing,
  ],
  ['that is declined in the browser', ({ standIn }) => standIn.fault(denied), signInFailures.unconfirmed],
  ['that cannot be saved', () => mkdirSync(tokenFilePath(), { recursive: true }), signInFailures.notSaved],
  ['into a folder that is read-only', () => failWrites('EROFS'), signInFailures.notSaved],
  ['on a full disk', () => failWrites('ENOSPC'), appFailures.diskFull],
  ['during an outage', ({ standIn }) => standIn.fault({ path: '/me', status: 501 }), signInFailures.unreachable],
])('a sign-in %s says so', async (_what, arrange, sentence) => {
  const started = await startShell({ signedIn: false });
  const ask = pretendWindow(started.shell, 'onboarding');
  const { user_code } = (await ask('startLogin')) as LoginStart;
  // Comes after startLogin and before the approval, so the login starts normally and the trouble
  // meets its completion.
  await arrange(started);
  await started.standIn.approve(user_code);
  // The approval is picked up in the background, so the error appears in the status some time
  // later.
  const error = async () => ((await ask('getStatus')) as SignInStatus).auth.error;
  await expect.poll(error).toBeDefined();
  expect(TarrowindCopy.error(await error(), { fallback: FALLBACKS.onboarding })).toBe(sentence);
});

test('what only an owner or admin may do says who can help, and a lost membership says that', async () => {
  const started = await startShell();
  const { standIn } = started;
  const { accountId, userId } = standIn.demo;
  // The user keeps the account but is a plain member, and the account no longer allows private
  // mode.
  await standIn.update('accounts', accountId, { members: { [userId]: 'member' }, private_allowed: false });
  expect(await said(started, 'manager', 'setDoneGate', true)).toBe(settingsFailures.doneGateLimited);
  expect(await said(started, 'manager', 'setPrivateMode', 'forever')).toBe(settingsFailures.privateModeLimited);
  // The same member in the same account succeeds with 'read_only', so the refusal above concerns
  // the kind of private mode and not private mode as such.
  expect(await said(started, 'manager', 'setPrivateMode', 'forever', 'read_only')).toBeUndefined();

  await standIn.update('accounts', accountId, { members: {} });
  // The request that gave doneGateLimited a moment ago now has to name the lost membership instead
  // of the missing role.
  expect(await said(started, 'manager', 'setDoneGate', true)).toBe(signInFailures.notAMember);
});

test('whoever is signed out or not done yet is told what comes first', async () => {
  const started = await startShell({ signedIn: false });
  // One signed-out state and four requests, each with its own sentence about what to do first.
  expect([
    await said(started, 'onboarding', 'done'),
    await said(started, 'setup', 'getSetupProgress'),
    await said(started, 'manager', 'setPrivateMode', '1h'),
    await said(started, 'manager', 'setDoneGate', true),
  ]).toEqual([
    signInFailures.accountNotReady,
    setupFailures.signInFirst,
    settingsFailures.signInForPrivateMode,
    settingsFailures.signInForDoneGate,
  ]);

  await started.standIn.signIn();
  // Has the engine look at its tokens at once, so that the requests below meet it signed in.
  await started.engine.tokens.checkNow('test');
  const update = (action: string) => said(started, 'setup', 'updateSetupProgress', { action });
  // The elements are awaited in order, so finishSetup is sent after the refused update and is
  // refused for a reason of its own.
  expect([await update('agents-done'), await said(started, 'setup', 'finishSetup')]).toEqual([
    setupFailures.agentsLeft,
    setupFailures.notSaved,
  ]);
});

test('an expired sign-in is told from a service out of reach', async () => {
  const started = await startShell();
  const { standIn } = started;
  // With an expired sign-in the change first needs a new token, so the fault set on `/oauth/token`
  // decides the answer: 503 must read as an outage, 403 with `invalid_grant` as an ended sign-in.
  await standIn.signIn({ expired: true });
  await standIn.fault({ path: '/oauth/token', status: 503 });
  const change = () => said(started, 'manager', 'setPrivateMode', 'off');
  expect(await change()).toBe(appFailures.outage);
  // Clears the 503 so that only the fault set next applies to the same path.
  await standIn.clearFaults();
  await standIn.fault({ path: '/oauth/token', status: 403, body: { error: 'invalid_grant' } });
  // The host that has just failed is left alone, but only with that sign-in.
  await standIn.signIn({ expired: true });
  expect(await change()).toBe(appFailures.signInEnded);
});

test('a browser that does not start is named, in the box as in a window', async () => {
  // This browser ends with exit code 1 instead of opening anything.
  standInProgram('chromium', 'exit 1');
  const started = await startShell();
  // Called directly, the shell rejects with the sentence; asked through a window, the same
  // sentence comes back as a refusal.
  await expect(openManagerWindow(started.shell)).rejects.toThrow(desktopFailures.browserFails);
  expect(await said(started, 'manager', 'openSetup')).toBe(desktopFailures.browserFails);
});
