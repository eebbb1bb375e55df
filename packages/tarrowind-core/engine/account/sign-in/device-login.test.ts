import { existsSync, statSync } from 'node:fs';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { connectStandIn } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { accountConfigPath } from '../account-config.ts';
import { madeUpSignIn } from '../testing/made-up-sign-in.ts';
import { startKeeper } from '../testing/start-keeper.ts';
import { tokenFilePath } from '../token-file.ts';
import { bootstrapVextalLogin } from './account-setup.ts';
import { pollForToken } from './device-sign-in.ts';

const GENERAL_FAILURE = 'Sign-in could not be completed. Check your connection and try again.';

test('an approved code signs in, with files that only the user can read and a token that the service takes', async () => {
  const standIn = await startStandIn();
  const { keeper, events } = await startKeeper();
  // Two starts at the same time must share one code, or the user could approve one that nobody
  // waits for.
  const [prompt, again] = await Promise.all([keeper.loginStart(), keeper.loginStart()]);
  expect(again).toEqual(prompt);
  expect(Object.keys(prompt)).toEqual(['verification_uri_complete', 'user_code', 'expires_in']);
  // Approval waits until the token has been asked for at least once, so the sign-in is seen to
  // outlast a poll that came too early.
  await expect.poll(() => standIn.requests({ path: '/oauth/token' })).not.toEqual([]);

  await standIn.approve(prompt.user_code);

  await expect.poll(() => keeper.state).toBe('ok');
  expect(await keeper.accountStatus()).toEqual({ ready: true, accountId: standIn.demo.accountId });
  // The mask drops the bits for the file type and leaves the permissions.
  for (const path of [tokenFilePath(), accountConfigPath()]) expect(statSync(path).mode & 0o777).toBe(0o600);
  const { access_token } = await keeper.getToken();
  const me = await serviceFetch(`${buildSettings.apiBaseUrl}/me`, {
    headers: { authorization: `Bearer ${access_token}` },
  });
  expect(await me.json()).toMatchObject({ email: standIn.demo.email });
  expect(events).toMatchObject({ tokens: [access_token], signOuts: 0 });
});

// The first two faults end the token poll, and the others hit the profile request after a token
// was granted. The last one answers with another subject, so the profile does not match the token.
test.each([
  [{ path: '/oauth/token', status: 400, body: { error: 'expired_token' } }, signInFailures.unconfirmed],
  [{ path: '/oauth/token', status: 400, body: { error: 'invalid_grant' } }, GENERAL_FAILURE],
  [{ path: '/me', status: 403 }, 'Finish Vextal account setup in your browser, then try again.'],
  [{ path: '/me', status: 501 }, 'Sign-in could not reach Vextal. Check your connection and try again.'],
  [{ path: '/me', status: 401 }, appFailures.signInEnded],
  [
    { path: '/me', status: 200, body: { auth0_sub: 'somebody else' } },
    'Sign-in could not be saved safely. Restart Tarrowind and try again.',
  ],
])('after %j the user is told, nothing is saved and a new code can be had', async (fault, text) => {
  const standIn = await startStandIn();
  // The fault strikes once, so the second start below meets a service that works.
  await standIn.fault({ ...fault, times: 1 });
  const { keeper } = await startKeeper();
  const { user_code } = await keeper.loginStart();
  await standIn.approve(user_code);
  await expect.poll(() => keeper.loginError).toBe(text);
  // The profile is loaded before anything is written, so a failure there leaves neither file
  // behind.
  expect(existsSync(tokenFilePath()) || existsSync(accountConfigPath())).toBe(false);
  expect((await keeper.loginStart()).user_code).not.toBe(user_code);
  // A new start also clears the error of the last one.
  expect(keeper.loginError).toBeUndefined();
});

test('a tenant that gives no code, or is a stranger, fails the start in words for the user', async () => {
  const [other, standIn] = [await startStandIn({ ownKeys: true }), await startStandIn()];
  await standIn.fault({ path: '/oauth/device/code', status: 500 });
  const { keeper, log } = await startKeeper();
  await expect(keeper.loginStart()).rejects.toThrow(GENERAL_FAILURE);
  expect(keeper.loginError).toBe(GENERAL_FAILURE);
  await connectStandIn({ ...standIn.address, ca: other.address.ca }, temporaryFolder());
  await expect(keeper.loginStart()).rejects.toThrow(appFailures.untrustedNetwork);
  expect(log.lines.at(-1)).toMatch(/fetch failed \(\w+_(CERT|SIGNATURE)\)$/);
});

test('a code from before a sign-out neither signs in nor disturbs the next attempt', async () => {
  const standIn = await startStandIn();
  const { keeper } = await startKeeper();
  const old = await keeper.loginStart();
  await keeper.signOut();
  await standIn.approve(old.user_code);
  // Forgets the polls for the old code, so that the count below starts afresh.
  await standIn.clearRequests();

  const fresh = await keeper.loginStart();
  // Three polls leave time for an attempt that still used the old, approved code to show itself by
  // a token file or an error.
  await expect.poll(async () => (await standIn.requests({ path: '/oauth/token' })).length).toBeGreaterThan(2);
  expect(await keeper.loginStart()).toEqual(fresh);
  expect([existsSync(tokenFilePath()), keeper.loginError]).toEqual([false, undefined]);
});

test('a sign-out while the account is being set up removes the new token again', async () => {
  const standIn = await startStandIn();
  const { keeper } = await startKeeper();
  const done: string[] = [];
  // The set-up is held up on its way to the lock, until the sign-out is over.
  watchEffects(async ({ kind, path }) => {
    // Only the first folder that is made triggers the sign-out. The entry is pushed before the
    // wait, so folders made during the sign-out do not trigger it again.
    if (kind === 'mkdir' && done.length === 0) {
      done.push('sign-out');
      await keeper.signOut();
    } else if (path === tokenFilePath()) done.push(kind);
  });
  await standIn.approve((await keeper.loginStart()).user_code);
  // The rename puts the new token in place after the sign-out is over, and the last unlink takes
  // it away again.
  await expect.poll(() => done).toEqual(['sign-out', 'unlink', 'rename', 'unlink']);
  // Once the lock file is gone its holder has finished, so the check that follows sees the final
  // state.
  await expect.poll(() => existsSync(`${tokenFilePath()}.auth.lock`)).toBe(false);
  await keeper.checkNow('settle');
  expect([keeper.state, existsSync(tokenFilePath())]).toEqual(['signed-out', false]);
});

/** The list of the waits that are skipped from now on. */
function skipWaitsFrom(shortestMs: number): number[] {
  const waits: number[] = [];
  // Taken before the spy is set, or the replacement would call itself.
  const realTimer = setTimeout;
  vi.spyOn(globalThis, 'setTimeout').mockImplementation((run, ms = 0) => {
    // Shorter timers keep their real delay, so that requests and other small waits behave as
    // usual.
    if (ms < shortestMs) return realTimer(run, ms);
    waits.push(ms);
    return realTimer(run);
  });
  // The list goes on filling after it is returned, so a test can read it when the poll has ended.
  return waits;
}

test('two minutes without a network do not end the wait for the user', async () => {
  const standIn = await startStandIn();
  await standIn.fault({ path: '/oauth/token', drop: true, times: 12 });
  const waits = skipWaitsFrom(5000);
  await expect(pollForToken('unknown', 5)).rejects.toThrow('token poll: Invalid or used device code.');
  // With a second added after each lost poll, the twelve waits before the drops end run from 5 to
  // 16 seconds, 126 in all. The last wait is left out, since the poll after it got an answer.
  expect(waits.slice(0, -1).reduce((sum, ms) => sum + ms)).toBeGreaterThan(120_000);
});

test.each([
  ['"slow_down"', { status: 400, body: { error: 'slow_down' } }],
  ['lost poll', { drop: true }],
  ['failure of the host', { status: 503 }],
  ['refusal by a firewall', { status: 403, body: 'error code: 1020' }],
])('each %s makes the poll wait a second longer; a tenant that stays away ends it', async (_, fault) => {
  const standIn = await startStandIn();
  await standIn.fault({ path: '/oauth/token', ...fault, times: 2 });
  const waits = skipWaitsFrom(70_000);
  await expect(pollForToken('unknown', 70)).rejects.toThrow('token poll: Invalid or used device code.');
  // Two faults add a second each, and the third poll reaches the tenant, which refuses the unknown
  // code and so ends the wait.
  expect(waits).toEqual([70_000, 71_000, 72_000]);

  // Without a number of times the fault stays, so no poll gets through any more.
  await standIn.fault({ path: '/oauth/token', drop: true });
  await expect(pollForToken('unknown', 70)).rejects.toThrow('fetch failed');
  // Three waits are from the first round and six from this one. The number of losses alone is not
  // what ends it, as twelve were outlasted with the shorter interval above.
  expect(waits).toHaveLength(9);
});

test('the default account is chosen, else the first; without any the user is sent to finish the set-up', async () => {
  const standIn = await startStandIn();
  const { config, token } = madeUpSignIn('ada');
  const setUp = async (ids: string[], default_account_id: string | null) => {
    // The user's ids come from the same made-up sign-in as the token, so the identity check passes
    // and only the choice of account is tested.
    const body = { ...config, accounts: ids.map((id) => ({ id })), default_account_id };
    await standIn.fault({ path: '/me', status: 200, body, times: 1 });
    return bootstrapVextalLogin(token);
  };
  expect(await setUp(['a', 'b', 'c'], 'b')).toEqual({ ...config, account_id: 'b' });
  expect(await setUp(['a', 'b', 'c'], null)).toEqual({ ...config, account_id: 'a' });
  await expect(setUp([], null)).rejects.toMatchObject({ code: 'account-setup-required' });
});
