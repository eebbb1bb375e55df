import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test, vi } from 'vitest';
import { createAccountApiClient } from './account-clients.ts';
import { accountConfigPath, writeAccountConfig } from './account-config.ts';
import { publishSignIn } from './sign-in/account-setup.ts';
import { fillDisk } from './testing/full-disk.ts';
import { madeUpSignIn } from './testing/made-up-sign-in.ts';
import { startKeeper } from './testing/start-keeper.ts';
import { readTokenFile, tokenFilePath, writeTokenFile } from './token-file.ts';
import * as tokenStore from './token-store.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const DAY = 24 * 60 * MINUTE;

const ada = madeUpSignIn('ada');
/**
 * performance.now is not in the list and stays real, and with it the three seconds for which
 * refreshWithTenant rests after an outage.
 */
const useTestClock = () =>
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
const refreshes = (standIn: StandIn) => standIn.requests({ path: '/oauth/token' });

describe('keeping the token fresh', () => {
  test('renews each token about five minutes before it expires, for four weeks, without ever signing out', async () => {
    const standIn = await startStandIn();
    await standIn.switches({ tokenLifetimeSeconds: DAY / SECOND });
    await standIn.signIn();
    useTestClock();
    const { keeper, events } = await startKeeper();

    for (let day = 1; day <= 28; day++) {
      // Stops 331 s before expiry, 31 s ahead of the five-minute mark, when the day's renewal must
      // not have happened yet. The 62 s that follow end 269 s before expiry, so the renewal has to
      // fall in between.
      vi.advanceTimersByTime((await keeper.expiresAt())! - 5 * MINUTE - 31 * SECOND - Date.now());
      expect(await refreshes(standIn)).toHaveLength(day - 1);
      vi.advanceTimersByTime(62 * SECOND);
      // The token announced at the start counts too: two after the first day, 29 after the last.
      await expect.poll(() => events.tokens).toHaveLength(day + 1);
      // The next round computes its jump from this expiry, so the loop must not go on while the
      // old one still stands.
      await expect.poll(() => keeper.expiresAt()).toBeGreaterThan(Date.now() + DAY - MINUTE);
    }

    expect(events).toMatchObject({ signOuts: 0, wakes: 0 });
    expect(await refreshes(standIn)).toHaveLength(28);
    expect((await (await createAccountApiClient(standIn.demo.accountId)).me()).user_id).toBe(standIn.demo.userId);
  });

  test('thirty callers who find the token expired share one refresh', async () => {
    const standIn = await startStandIn();
    const { token } = await standIn.signIn();
    vi.useFakeTimers({ toFake: ['Date'] });
    const { keeper, events } = await startKeeper();
    // Only the date jumps, so it is the callers, not a timer that has come due, who bring about
    // the refresh.
    vi.setSystemTime(token.expires_at + MINUTE);

    const answers = await Promise.all(Array.from({ length: 30 }, () => keeper.getToken()));

    await expect.poll(() => events.tokens).toHaveLength(2);
    expect(new Set(answers.map(({ access_token }) => access_token))).toEqual(new Set([events.tokens[1]]));
    // The refresh token must not be among what callers are given.
    expect(Object.keys(answers[0]!)).toEqual(['access_token', 'expires_at']);
    expect(await refreshes(standIn)).toHaveLength(1);
    expect(events.signOuts).toBe(0);
  });

  test('a token that is short-lived from birth is not refreshed again as soon as it is saved', async () => {
    const standIn = await startStandIn();
    // Two minutes are less than the five by which a renewal comes ahead, so each new token is due
    // as soon as it is saved. Saving also changes the file, which is a reason for another check;
    // without a brake, renewals and checks would chase each other.
    await standIn.switches({ tokenLifetimeSeconds: 120 });
    await standIn.signIn({ expired: true });
    useTestClock();
    const { keeper, events } = await startKeeper();
    await keeper.checkNow('auth-file-changed');
    expect(await refreshes(standIn)).toHaveLength(1);
    // The second renewal comes with the timer, not with the check above.
    vi.advanceTimersByTime(5 * SECOND);
    await expect.poll(() => events.tokens).toHaveLength(2);
  });

  test('a renewal that takes long does not hold the start back, and gives its token when it ends', async () => {
    await publishSignIn(ada.config, ada.token);
    const renewal = Promise.withResolvers<string>();
    const asked = vi.spyOn(tokenStore, 'getAccessToken').mockReturnValue(renewal.promise);
    useTestClock();
    const starting = startKeeper();
    // The three seconds must not pass before the keeper has begun to ask, or nothing would be left
    // to end its wait.
    await vi.waitUntil(() => asked.mock.calls.length > 0, 10_000);
    vi.advanceTimersByTime(3 * SECOND);
    const { keeper, events } = await starting;
    // The start goes on with the saved sign-in alone: ready, but with no token announced yet.
    expect([keeper.state, (await keeper.accountStatus()).ready, events.tokens]).toEqual(['ok', true, []]);

    renewal.resolve(ada.token.access_token);
    await expect.poll(() => events.tokens).toEqual([ada.token.access_token]);
    expect(keeper.state).toBe('ok');
  });

  test('a token that lasts for months does not overflow the timer', async () => {
    await publishSignIn(ada.config, { ...ada.token, expires_at: Date.now() + 90 * DAY });
    const { log } = await startKeeper();
    // A Node timer takes at most 2^31 - 1 ms and fires almost at once beyond that. 90 days are
    // 7,776,000,000 ms, so the wait is cut to 2,147,483,647 ms, which rounds to 2147484 s, almost
    // 25 days.
    expect(log.lines).toContain('debug next token check in 2147484s');
  });

  test('a long sleep is a wake, and renews the token; a short one is none', async () => {
    const standIn = await startStandIn();
    await standIn.signIn();
    useTestClock();
    const { events } = await startKeeper();
    const sleep = (ms: number) => {
      // The date jumps while the timers stand still, as in a sleep. The 30 seconds after it let
      // the keeper's timers run and see the gap.
      vi.setSystemTime(Date.now() + ms);
      vi.advanceTimersByTime(30 * SECOND);
    };
    sleep(MINUTE);
    expect(events.wakes).toBe(0);
    sleep(DAY);
    expect(events.wakes).toBe(1);
    await expect.poll(() => events.tokens).toHaveLength(2);
  });
});

describe('a refresh that fails', () => {
  // Starts with a valid token, then breaks something, and lets the token expire last, so that the
  // start itself succeeds. The explicit check is the first failure, from which the tests count on.
  async function failedOnce(breakIt: (standIn: StandIn) => Promise<void>) {
    const standIn = await startStandIn();
    const { token } = await standIn.signIn();
    useTestClock();
    const started = await startKeeper();
    await breakIt(standIn);
    vi.setSystemTime(token.expires_at);
    await started.keeper.checkNow('first');
    return { standIn, ...started };
  }

  test('twice while the service answers asks once for a new sign-in, and recovers by itself', async () => {
    const { standIn, keeper, notices, events } = await failedOnce((standIn) =>
      standIn.fault({ path: '/oauth/token', status: 400, body: { error: 'invalid_grant' } }),
    );
    // One refusal is not enough to ask for a new sign-in; the second in a row is.
    expect(keeper.state).toBe('ok');
    await keeper.checkNow('second');
    expect(keeper.state).toBe('reauth-required');
    await keeper.checkNow('third');
    await expect(keeper.getToken()).rejects.toThrow('access token refresh failed (refresh: HTTP 400');
    expect(keeper.state).toBe('reauth-required');
    // The third check and getToken failed as well, but the notice and the sign-out belong to the
    // change of state and come once.
    expect(notices.map(({ kind }) => kind)).toEqual(['reauth_needed']);
    expect(events.signOuts).toBe(1);

    await standIn.clearFaults();
    // After three refusals the next check is due in 20 s, as the waits in the next test show.
    vi.advanceTimersByTime(20 * SECOND);
    await expect.poll(() => keeper.state).toBe('ok');
  });

  test('is tried ever more rarely while it is refused, but soon again in an outage', async () => {
    const { standIn, keeper, log } = await failedOnce((standIn) =>
      standIn.fault({ path: '/oauth/token', status: 403, times: 10 }),
    );
    // failedOnce has used up the first of the ten faults; these nine checks take the rest, so the
    // 503 is met by the check after them.
    for (let times = 1; times < 10; times++) await keeper.checkNow('again');
    await standIn.fault({ path: '/oauth/token', status: 503 });
    await keeper.checkNow('outage');
    const waits = log.lines.flatMap((line) => /next token check in (\d+)s/.exec(line)?.[1] ?? []);
    // The wait doubles from 5 s and is capped at 900, where the ninth would be 1280. An outage
    // takes it back to 5. The slice leaves out the wait logged at the start.
    expect(waits.slice(-11).map(Number)).toEqual([5, 10, 20, 40, 80, 160, 320, 640, 900, 900, 5]);
  });

  test('counts the same for want of a refresh token', async () => {
    const { keeper } = await failedOnce(async () => {
      // Rewrites the file without the refresh token, so that there is nothing to renew with.
      const { refresh_token, ...token } = (await readTokenFile())!;
      await writeTokenFile(token);
    });
    await keeper.checkNow('second');
    expect(keeper.state).toBe('reauth-required');
  });

  // The firewall's 403 has a plain text body without an OAuth error, so isRefusal does not take it
  // for the tenant's own no.
  test.each([
    ['the service is gone', (standIn: StandIn) => standIn.stop()],
    ['the service fails itself', (standIn: StandIn) => standIn.fault({ status: 503 })],
    ['the sign-in host alone fails', (standIn: StandIn) => standIn.fault({ path: '/oauth/token', status: 503 })],
    ['the sign-in host is too busy', (standIn: StandIn) => standIn.fault({ path: '/oauth/token', status: 429 })],
    ['the sign-in host gives no reply', (standIn: StandIn) => standIn.fault({ path: '/oauth/token', drop: true })],
    [
      'a proxy wants a sign-in of its own',
      (standIn: StandIn) =>
        standIn.fault({ path: '/oauth/token', status: 403, headers: { 'content-type': 'text/html' } }),
    ],
    [
      'a firewall bans the address of a VPN',
      (standIn: StandIn) => standIn.fault({ path: '/oauth/token', status: 403, body: 'error code: 1020' }),
    ],
  ])('changes nothing while %s', async (_, breakIt) => {
    const { keeper, notices, log } = await failedOnce(breakIt);
    await keeper.checkNow('second');
    // Three failures in all, one more than refusals would need to end the sign-in. Checks this
    // close together may get the failure that refreshWithTenant has kept, which must count no
    // differently.
    await keeper.checkNow('third');
    expect(log.lines).toContainEqual(expect.stringContaining('info token refresh failed offline (third)'));
    expect(keeper.state).toBe('ok');
    expect(notices).toEqual([]);
  });
});

test('whoever starts without a network is signed in, and has a token once it is back', async () => {
  const standIn = await startStandIn();
  await standIn.signIn({ expired: true });
  await standIn.stop();
  useTestClock();
  const { keeper, events } = await startKeeper();
  // The saved files are enough to be signed in; that the token has expired matters only to those
  // who ask for it.
  expect([keeper.state, await keeper.accountStatus()]).toEqual([
    'ok',
    { ready: true, accountId: standIn.demo.accountId },
  ]);
  await expect(keeper.getToken()).rejects.toThrow('fetch failed');
  expect(events.tokens).toEqual([]);

  await standIn.start();
  // An outage is followed by another try after 5 s, without anybody asking.
  vi.advanceTimersByTime(5 * SECOND);
  await expect.poll(() => events).toMatchObject({ tokens: [expect.any(String)], signOuts: 0 });
});

test('a token that the service rejects before its time is renewed, but not its successor at once as well', async () => {
  const standIn = await startStandIn();
  const { token } = await standIn.signIn({ expired: true });
  // The file claims another day for a token that the service already rejects, so only a 401 can
  // reveal its state.
  await writeTokenFile({ ...token, expires_at: Date.now() + DAY });
  const { keeper, events } = await startKeeper();
  const api = await createAccountApiClient(standIn.demo.accountId);
  // The three calls start with the same rejected token and must share one refresh, since a refresh
  // token may be accepted only once.
  expect(await Promise.all([api.me(), api.listProjects(), api.me()])).toHaveLength(3);
  expect(await refreshes(standIn)).toHaveLength(1);
  // Naming the rejected token must not force another refresh when the file already holds its
  // successor.
  expect((await keeper.getToken(token.access_token)).access_token).toBe((await readTokenFile())?.access_token);

  // From here on /me rejects the fresh token as well. Renewing cannot help, so repeated 401s must
  // not spend one refresh token after another.
  await standIn.fault({ path: '/me', status: 401 });
  for (let times = 0; times < 3; times++) await expect(api.me()).rejects.toMatchObject({ status: 401 });
  expect(await refreshes(standIn)).toHaveLength(1);
  // Ten minutes later one more renewal is allowed, again a single one for three calls. The time is
  // read before the spy replaces the function.
  const later = performance.now() + 10 * MINUTE;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  for (let times = 0; times < 3; times++) await expect(api.me()).rejects.toMatchObject({ status: 401 });
  expect(await refreshes(standIn)).toHaveLength(2);
  expect([keeper.state, events.signOuts]).toEqual(['ok', 0]);
});

test('a full disk is no sign-out: the renewed token serves from memory, and is saved once there is room', async () => {
  const standIn = await startStandIn();
  const { token: expired } = await standIn.signIn({ expired: true });
  useTestClock();
  // The disk has to be full before the start, which already renews the expired token and fails to
  // save it.
  const freeDisk = fillDisk();
  const { keeper, notices, events, log } = await startKeeper();
  for (const reason of ['second', 'third']) {
    vi.advanceTimersByTime(5 * SECOND);
    await keeper.checkNow(reason);
  }
  expect([keeper.state, notices, events.signOuts]).toEqual(['ok', [], 0]);
  // Saving fails again and again, but a single warning is logged.
  expect(log.lines.filter((line) => line.startsWith('warn'))).toEqual([expect.stringContaining('ENOSPC')]);
  // The service would reject the token in the file, so an answer proves that the client uses the
  // one in memory.
  expect((await (await createAccountApiClient(standIn.demo.accountId)).me()).user_id).toBe(standIn.demo.userId);
  expect(await readTokenFile()).toEqual(expired);

  freeDisk();
  vi.advanceTimersByTime(5 * SECOND);
  // getToken leaves out the refresh token, hence the match on part of the record.
  await expect.poll(readTokenFile).toMatchObject(await keeper.getToken());
  // Still one refresh: the token kept in memory was written, instead of a new one being fetched.
  expect(await refreshes(standIn)).toHaveLength(1);
});

test.each([tokenFilePath, accountConfigPath])('a file that cannot be read is no sign-out (%#)', async (pathOf) => {
  await publishSignIn(ada.config, ada.token);
  useTestClock();
  const { keeper, notices, events, log } = await startKeeper();
  // A link to itself fails even for root, and mending the file behind it wakes no watch.
  const elsewhere = join(temporaryFolder(), 'file');
  const contents = readFileSync(pathOf());
  symlinkSync(elsewhere, elsewhere);
  // No await separates the removal from the new link, so the keeper's code gets no turn in which
  // the file is missing, which would be a sign-out.
  rmSync(pathOf());
  symlinkSync(elsewhere, pathOf());
  for (const reason of ['first', 'second', 'third']) await keeper.checkNow(reason);
  expect([keeper.state, notices, events.signOuts]).toEqual(['ok', [], 0]);
  expect(log.lines.filter((line) => line.startsWith('warn'))).toEqual([expect.stringContaining('ELOOP')]);

  // This keeper starts while the file is unreadable, so it has no earlier good state to hold on
  // to.
  const { keeper: startedMeanwhile } = await startKeeper();
  rmSync(elsewhere);
  writeFileSync(elsewhere, contents);
  vi.advanceTimersByTime(5 * SECOND);
  await expect.poll(() => startedMeanwhile.state).toBe('ok');
});

describe('what other programs do to the files', () => {
  test('a sign-in, another account and a sign-out are all noticed', async () => {
    const { keeper, events } = await startKeeper();
    expect([keeper.state, await keeper.accountStatus()]).toEqual(['signed-out', { ready: false }]);

    await publishSignIn(ada.config, ada.token);
    await expect.poll(() => events.tokens).toEqual([ada.token.access_token]);
    // Another account for the same subject: the token still matches the configuration.
    await writeAccountConfig({ ...ada.config, account_id: 'team' });
    await expect.poll(() => keeper.accountStatus()).toEqual({ ready: true, accountId: 'team' });

    rmSync(tokenFilePath());
    await expect.poll(() => events.signOuts).toBe(1);
    expect(await keeper.expiresAt()).toBeUndefined();
  });

  test("somebody else's token is never handed out", async () => {
    await publishSignIn(ada.config, ada.token);
    const { keeper } = await startKeeper();
    // The token's subject is tenant|bob while the configuration names tenant|ada, so
    // tokenMatchesConfig rejects the pair.
    await writeTokenFile(madeUpSignIn('bob').token);
    await expect.poll(() => keeper.state).toBe('signed-out');
    await expect(keeper.getToken()).rejects.toThrow('saved Vextal account does not match the saved token');
  });

  test('a refresh in the middle of a check is no sign-out', async () => {
    await publishSignIn(ada.config, ada.token);
    const { keeper, events } = await startKeeper();
    // The extra claim makes the successor differ; without it both access tokens would be the same
    // string.
    const successor = madeUpSignIn('ada', { jti: 2 }).token;
    // The successor is saved just before the check receives the old token, so the file no longer
    // holds what the check was given.
    vi.spyOn(tokenStore, 'getAccessToken').mockImplementationOnce(async () => {
      await writeTokenFile(successor);
      return ada.token.access_token;
    });
    await keeper.checkNow('race');
    expect(events).toMatchObject({ signOuts: 0, tokens: [ada.token.access_token, successor.access_token] });
  });

  test('a sign-in is noticed after the whole folder was removed', async () => {
    await publishSignIn(ada.config, ada.token);
    const { keeper } = await startKeeper();
    rmSync(userConfigPath(), { recursive: true });
    await expect.poll(() => keeper.state).toBe('signed-out');
    // Lets the checks that the removal set off come to an end, so that the sign-in below has to be
    // noticed by itself.
    await keeper.checkNow('settle');
    await publishSignIn(ada.config, ada.token);
    await expect.poll(() => keeper.state).toBe('ok');
  });

  test('a folder that cannot be watched is polled, and only a change leads to a check', async () => {
    const obstacle = join(temporaryFolder(), 'a file');
    writeFileSync(obstacle, '');
    // The path leads through a plain file, so the folder neither exists nor can be created until
    // that file is gone.
    process.env.VEXTAL_TOKEN_FILE = join(obstacle, 'tokens', 'token.json');
    await writeAccountConfig(ada.config);
    useTestClock();
    const { keeper, log } = await startKeeper();
    // Each attempt of expect.poll moves the clock on by a second, which keeps the keeper's polling
    // going.
    const stateAfterPoll = () => {
      vi.advanceTimersByTime(SECOND);
      return keeper.state;
    };
    rmSync(obstacle);
    await writeTokenFile(ada.token);
    await expect.poll(stateAfterPoll).toBe('ok');

    await keeper.checkNow('settle');
    log.lines.length = 0;
    // Three polls of unchanged files, with pauses that give their reads real time to end. A check
    // would have logged when the next one is due.
    for (let polls = 0; polls < 3; polls++) {
      stateAfterPoll();
      await pause(20);
    }
    expect(log.lines).toEqual([]);
  });
});

test('all who ask during a check share one more', async () => {
  await publishSignIn(ada.config, ada.token);
  const { keeper, log } = await startKeeper();
  log.lines.length = 0;
  await Promise.all(['a', 'b', 'c', 'd'].map((reason) => keeper.checkNow(reason)));
  // The first check runs at once; b, c and d arrive while it is under way and share the second.
  expect(log.lines.filter((line) => line.includes('next token check'))).toHaveLength(2);
});

test('each sign-out is announced once, and leaves the configuration', async () => {
  await publishSignIn(ada.config, ada.token);
  const { keeper, events } = await startKeeper();
  await keeper.signOut();
  // The removed file may set off a check of its own, which must not announce the same sign-out
  // again.
  await keeper.checkNow('settle');
  expect([keeper.state, events.signOuts]).toEqual(['signed-out', 1]);
  expect([existsSync(tokenFilePath()), existsSync(accountConfigPath())]).toEqual([false, true]);
  // An explicit sign-out is announced even when nobody is signed in.
  await keeper.signOut();
  expect(events.signOuts).toBe(2);
});
