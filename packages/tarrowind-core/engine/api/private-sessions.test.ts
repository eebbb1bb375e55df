import { stat } from 'node:fs/promises';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { expect, test } from 'vitest';
import { privateSessionsPath, readPrivateSessions, recordPrivateSession } from './private-sessions.ts';

const NOW = Date.UTC(2030, 0, 1);
const MINUTE = 60_000;
const store = (file: unknown) => replaceFile(privateSessionsPath(), JSON.stringify(file));

test('a reply is written only when it is news', async () => {
  await recordPrivateSession('a', 'off', NOW);
  await expect(stat(privateSessionsPath())).rejects.toThrow('ENOENT');

  await recordPrivateSession('a', 'infinity', NOW);
  await recordPrivateSession('a', 'infinity', NOW + 1, 'whatever');
  expect((await readPrivateSessions()).accounts).toEqual({ a: { until: null, seen_at: NOW, level: 'private' } });
  expect((await stat(privateSessionsPath())).mode & 0o777).toBe(0o600);

  await recordPrivateSession('a', 'denied', NOW);
  await recordPrivateSession('a', 'denied', NOW + 30_000);
  expect(await readPrivateSessions()).toEqual({ sessions: {}, accounts: {}, denied: { a: { at: NOW } } });
  await recordPrivateSession('a', 'denied', NOW + 90_000);
  await recordPrivateSession('a', 'infinity', NOW + 90_000, 'read_only');
  expect((await readPrivateSessions()).denied).toEqual({ a: { at: NOW + 90_000 } });

  await recordPrivateSession('a', '2030-01-02T00:00:00Z', NOW + 90_000);
  expect(await readPrivateSessions()).toMatchObject({ accounts: { a: { until: Date.UTC(2030, 0, 2) } } });
  expect((await readPrivateSessions()).denied).toEqual({});
});

test.each(['off', 'soon', '2029-12-31T00:00:00Z', null])('%s ends the mode', async (until) => {
  await recordPrivateSession('a', 'infinity', NOW);
  await recordPrivateSession('a', until, NOW);
  expect((await readPrivateSessions()).accounts).toEqual({});
});

test.each([
  ['one that was asked for before the mode was known ends none', -1, 0, true],
  ['one that was asked for later ends it', 1, 0, false],
  ['the clock was set back by an hour since, and any ends it', -60 * MINUTE, -60 * MINUTE, false],
])('of two replies that cross, %s', async (_, askedAfter, clock, lasts) => {
  // The first one overtook the switch, and knows nothing of it.
  await recordPrivateSession('a', 'off', NOW - 1, null, NOW - 2);
  await recordPrivateSession('a', 'infinity', NOW, 'private', NOW - 3);
  await recordPrivateSession('a', 'off', NOW + 2 + clock, null, NOW + askedAfter);
  expect('a' in (await readPrivateSessions()).accounts!).toBe(lasts);
});

test('replies of one moment lose nothing of each other', async () => {
  const accounts = Array.from({ length: 20 }, (_, n) => `account-${n}`);
  await Promise.all(accounts.map((account) => recordPrivateSession(account, 'infinity', NOW)));
  expect(Object.keys((await readPrivateSessions()).accounts!)).toEqual(accounts);
});

test('a rewrite keeps what others stored, without what has expired or is broken', async () => {
  const live = { expires_at: NOW + 1, note: 'kept' };
  await store({
    theirs: [1],
    sessions: { live, over: { expires_at: NOW }, broken: null },
    accounts: 7,
    denied: { old: { at: NOW - 10 * MINUTE - 1 } },
    floors: { fresh: { at: NOW - 720 * 60 * MINUTE }, old: { at: NOW - 721 * 60 * MINUTE } },
  });
  await recordPrivateSession('a', 'infinity', NOW);
  expect(await readPrivateSessions()).toEqual({
    theirs: [1],
    sessions: { live },
    accounts: { a: expect.anything() },
    denied: {},
    floors: { fresh: expect.anything() },
  });
});
