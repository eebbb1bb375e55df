import { rmSync, writeFileSync } from 'node:fs';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readAuthRefusal, recordAuthRefusal } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test, vi } from 'vitest';
import * as tenant from './tenant.ts';
import { madeUpSignIn } from './testing/made-up-sign-in.ts';
import { readTokenFile, tokenFilePath, writeTokenFile } from './token-file.ts';
import { getAccessToken } from './token-store.ts';

const DAY = 24 * 60 * 60_000;
const other = madeUpSignIn('ada').token;

/**
 * The saved token has run out, so a plain getAccessToken has to refresh instead of answering from
 * the file.
 */
async function withExpiredToken() {
  const standIn = await startStandIn();
  return { standIn, ...(await standIn.signIn({ expired: true })) };
}

/** Acts as another process would, after the tenant has answered and before the answer is saved. */
function justBeforeTheLock(act: () => void): void {
  // The lock is created once the new token is there and has to be saved, which makes its creation
  // the moment to step in. An act that throws makes that creation fail, as a full disk would.
  watchEffects(({ kind, path }) => {
    if (kind === 'create' && path.endsWith('.auth.lock')) act();
  });
}

test('thirty callers spend the refresh token once, and its successor is saved', async () => {
  const { standIn, token } = await withExpiredToken();
  const answers = await Promise.all(Array.from({ length: 30 }, () => getAccessToken()));
  const saved = await readTokenFile();
  // Both sets hold one element only if all thirty answers are the saved token.
  expect(new Set(answers)).toEqual(new Set([saved?.access_token]));
  expect(saved?.refresh_token).not.toBe(token.refresh_token);
  expect(await standIn.requests({ path: '/oauth/token' })).toHaveLength(1);
});

test('a reply without a refresh token keeps the previous one', async () => {
  const { standIn, token } = await withExpiredToken();
  await standIn.fault({ path: '/oauth/token', status: 200, body: { access_token: 'new', expires_in: 3600 } });
  await getAccessToken();
  expect(await readTokenFile()).toMatchObject({ access_token: 'new', refresh_token: token.refresh_token });
});

// A refusal, a body without a token, a body that is not JSON and a broken connection must all end
// in the same message, with the old record still on the disk.
test.each([{ status: 400 }, { status: 200, body: {} }, { status: 200, body: '<html>' }, { drop: true }])(
  'the reply %j fails the refresh and leaves the file',
  async (fault) => {
    const { standIn, token } = await withExpiredToken();
    await standIn.fault({ path: '/oauth/token', ...fault });
    await expect(getAccessToken()).rejects.toThrow(/^access token refresh failed \(.+\) — run `vextal login`$/);
    expect(await readTokenFile()).toEqual(token);
  },
);

test.each([
  ['sign-in host that is too busy', { status: 429, headers: { 'content-type': 'text/html' } }],
  ['firewall that refuses in plain words', { status: 403, body: 'error code: 1020' }],
  ['firewall that refuses in JSON', { status: 403, body: { message: 'Forbidden' } }],
  ['firewall that refuses with a page', { status: 403, headers: { 'content-type': 'text/html' } }],
])('a %s is left alone for three seconds, whoever needs a token', async (_, fault) => {
  const { standIn } = await withExpiredToken();
  await standIn.fault({ path: '/oauth/token', ...fault, times: 1 });
  // The fault is good for one request. A second caller that asked the host again would get a
  // token, so its outage shows that it was answered without a request.
  for (const _ of ['first', 'second']) {
    expect(sentenceOf(await getAccessToken().catch((failure) => failure))).toBe(appFailures.outage);
  }
  expect(await standIn.requests({ path: '/oauth/token' })).toHaveLength(1);

  const later = performance.now() + 3000;
  // Moves the clock past the pause without waiting. The fault is used up by then, and the refresh
  // succeeds.
  vi.spyOn(performance, 'now').mockReturnValue(later);
  expect(await getAccessToken()).toBe((await readTokenFile())?.access_token);
});

test('whoever has waited in vain for a silent sign-in host does not wait for it again', async () => {
  const { standIn } = await withExpiredToken();
  await standIn.fault({ path: '/oauth/token', delayMs: 600_000 });
  const timeout = vi.spyOn(AbortSignal, 'timeout');
  // The signal is aborted from the start, so the first call fails at once instead of after 15 real
  // seconds. The second must fail without asking for another time limit, which the count below
  // checks.
  timeout.mockImplementationOnce(() => AbortSignal.abort(new DOMException('The time is up', 'TimeoutError')));
  for (const _ of ['first', 'second']) await expect(getAccessToken()).rejects.toThrow('The time is up');
  expect(timeout).toHaveBeenCalledExactlyOnceWith(15_000);
});

test('a renewal ahead of time may take a minute and is not repeated, but nobody waits longer than 15 seconds', async () => {
  const standIn = await startStandIn();
  const { token } = await standIn.signIn();
  const timeIsUp = new DOMException('The time is up', 'TimeoutError');
  // Tells the two limits apart: a request limited to less than a minute fails immediately, while
  // one that is given a minute or more is not cut off at all.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((limitMs) =>
    limitMs < 60_000 ? AbortSignal.abort(timeIsUp) : new AbortController().signal,
  );
  await standIn.fault({ path: '/oauth/token', delayMs: 2000, times: 1 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The first asks for more time than the token has left, the second rejects a token that is still
  // valid. Either way a renewal is needed, and both calls have to share one.
  for (const ask of [() => getAccessToken(2 * DAY), () => getAccessToken(undefined, token.access_token)]) {
    const outcome = ask().catch((failure) => failure);
    // The caller's own time limit must be running before the clock is moved, or the 15 seconds
    // would pass without effect.
    await vi.waitUntil(() => vi.getTimerCount() > 0);
    vi.advanceTimersByTime(15_000);
    expect(sentenceOf(await outcome)).toBe(appFailures.outage);
  }
  // With the usual margin the old token still serves, so this caller does not wait for the
  // renewal.
  expect(await getAccessToken()).toBe(token.access_token);

  // The callers have given up, but the renewal goes on and saves its token.
  await expect.poll(readTokenFile).not.toEqual(token);
  expect(await standIn.requests({ path: '/oauth/token' })).toHaveLength(1);
});

describe('a token that the service rejects before its time', () => {
  // Naming the current token as rejected forces a renewal although it has not run out, and the
  // given answer makes that renewal fail.
  const rejectOnce = async (answer: object) => {
    const standIn = await startStandIn();
    const { token } = await standIn.signIn();
    await standIn.fault({ path: '/oauth/token', ...answer });
    await expect(getAccessToken(undefined, token.access_token)).rejects.toThrow('access token refresh failed');
    return token;
  };

  // A host that is down or drops the connection has not refused the sign-in, so the record keeps
  // its expiry and the token remains in use.
  test.each([{ status: 503 }, { drop: true }])('still serves when the sign-in host answers %j', async (answer) => {
    const token = await rejectOnce(answer);
    expect(await readTokenFile()).toEqual(token);
    expect(await getAccessToken()).toBe(token.access_token);
  });

  test('has ended for every program once its renewal is refused too', async () => {
    const token = await rejectOnce({ status: 403 });
    // The record stays, but its expiry is moved to the present or the past, so that other readers
    // of the file also see a token that has run out.
    expect((await readTokenFile())!.expires_at).toBeLessThanOrEqual(Date.now());
    await expect(getAccessToken()).rejects.toThrow('HTTP 403');
    expect(await readTokenFile()).toMatchObject({ access_token: token.access_token });
  });

  test('is used on when nothing can renew it', async () => {
    // Drops the refresh token from the record. With nothing to renew it, the rejected token is
    // answered again instead of an error.
    const { refresh_token, ...token } = other;
    await writeTokenFile(token);
    expect(await getAccessToken(undefined, other.access_token)).toBe(other.access_token);
  });
});

test('a record that another process saved meanwhile is used, not overwritten', async () => {
  await withExpiredToken();
  justBeforeTheLock(() => writeFileSync(tokenFilePath(), JSON.stringify(other)));
  expect(await getAccessToken()).toBe(other.access_token);
  expect(await readTokenFile()).toEqual(other);
});

test("the loser of a race for the refresh token answers the winner's token", async () => {
  await writeTokenFile({ ...madeUpSignIn('old').token, expires_at: 0 });
  // The other process saves its token while this refresh is under way, and then this one fails.
  // The answer has to come from another look at the file, not from the error.
  vi.spyOn(tenant, 'refreshWithTenant').mockImplementation(async () => {
    await writeTokenFile(other);
    throw new Error('already spent');
  });
  expect(await getAccessToken()).toBe(other.access_token);
});

// At once, the token that could not be saved is still valid and is saved without a second request.
// Two days later it has expired as well, so a second refresh is due, which makes two requests in
// all.
test.each([
  ['at once', 0, 1],
  ['after the new token has expired too', 2 * DAY, 2],
])('a refresh that could not be saved costs no sign-in when tried again %s', async (_, laterMs, refreshes) => {
  const { standIn } = await withExpiredToken();
  justBeforeTheLock(() => {
    throw new Error('disk full');
  });
  await expect(getAccessToken()).rejects.toThrow('disk full');
  // Takes away the failing watcher, so that the next save can succeed.
  watchEffects();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + laterMs });
  expect(await getAccessToken()).toBe((await readTokenFile())?.access_token);
  expect(await standIn.requests({ path: '/oauth/token' })).toHaveLength(refreshes);
});

test('a token reaches the disk before it takes the place of the old one, and that is on the disk too', async () => {
  const effects: string[] = [];
  watchEffects(({ kind }) => void effects.push(kind));
  await writeTokenFile(madeUpSignIn('ada').token);
  // The content is flushed before the rename, so a crash cannot leave the new name on an
  // incomplete file. The last flush makes the rename itself durable.
  expect(effects.slice(-3)).toEqual(['flush', 'rename', 'flush']);
});

test('a refresh does not undo a sign-out', async () => {
  await withExpiredToken();
  // Removing the file stands for a sign-out during the refresh. The new token must then be
  // dropped, not written to a fresh file.
  justBeforeTheLock(() => rmSync(tokenFilePath()));
  await expect(getAccessToken()).rejects.toThrow('saved Vextal credentials changed while the token was refreshing');
  expect(await readTokenFile()).toBeNull();
});

test('says why there is no token', async () => {
  // With 59 seconds left the token is too close to its end to be handed out, and there is no
  // refresh token to replace it. The cut-off JSON further down counts as no sign-in at all.
  await writeTokenFile({ access_token: 'old', expires_at: Date.now() + 59_000 });
  await expect(getAccessToken()).rejects.toThrow('no refresh token saved');
  writeFileSync(tokenFilePath(), '{"access_token":');
  await expect(getAccessToken()).rejects.toThrow('not signed in');
});

test('refusals are lifted when a token names other accounts, not when it names them in another order', async () => {
  const save = (ids: string[]) => writeTokenFile(madeUpSignIn('ada', { vextal_account_ids: ids }).token);
  await save(['a', 'b']);
  await recordAuthRefusal('c', null, 'not_member');
  // The same two accounts in another order change nothing, so the refusal for c stands. Adding c
  // below is a real change and lifts it.
  await save(['b', 'a']);
  expect(await readAuthRefusal('c', null)).toBeTruthy();
  await save(['b', 'a', 'c']);
  expect(await readAuthRefusal('c', null)).toBeFalsy();
});
