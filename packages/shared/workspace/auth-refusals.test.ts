import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { expect, test, vi } from 'vitest';
import { userConfigPath } from '../files/user-config.ts';
import { sha256Hex } from '../sha256.ts';
import {
  accountIdsChanged,
  authRefusalReason,
  clearAuthRefusalsForAccount,
  readAuthRefusal,
  recordAuthRefusal,
} from './auth-refusals.ts';

const key = (text: string) => sha256Hex(text).slice(0, 32);
const globalFile = () => userConfigPath('auth-refusal', key('a'), `${key('(global)')}.json`);

test('a refusal holds for 15 minutes and is then removed', async () => {
  vi.setSystemTime(0);
  const refusal = await recordAuthRefusal('a', undefined, 'not_member');
  expect(JSON.parse(readFileSync(globalFile(), 'utf8'))).toEqual(refusal);
  vi.setSystemTime(899_999);
  expect(await readAuthRefusal('a')).toEqual(refusal);
  vi.setSystemTime(900_000);
  expect(await readAuthRefusal('a')).toBeUndefined();
  expect(existsSync(globalFile())).toBe(false);
});

test('a second refusal keeps the name and the notified sessions of the first, even an expired one', async () => {
  const first = await recordAuthRefusal('a', null, 'not_member', 'Acme');
  writeFileSync(globalFile(), JSON.stringify({ ...first, expires_at: 0, notified_sessions: ['s'] }));
  await recordAuthRefusal('a', null, 'no_profile');
  expect(await readAuthRefusal('a')).toMatchObject({
    reason: 'no_profile',
    account_name: 'Acme',
    notified_sessions: ['s'],
  });
});

test('refusals are kept by account and absolute binding, and cleared by account', async () => {
  await recordAuthRefusal('a', 'project', 'not_member');
  await recordAuthRefusal('b', 'project', 'not_member');
  expect(await readAuthRefusal('a')).toBeUndefined();
  await clearAuthRefusalsForAccount('b');
  expect(await readAuthRefusal('b', 'project')).toBeUndefined();
  expect(await readAuthRefusal('a', resolve('project'))).toMatchObject({ binding: resolve('project') });
});

test.each([{ reason: 'toString' }, { expires_at: '9e99' }, { binding: 1 }, { notified_sessions: null }])(
  'a record with %o is none',
  async (damage) => {
    const refusal = await recordAuthRefusal('a', null, 'not_member');
    writeFileSync(globalFile(), JSON.stringify({ ...refusal, ...damage }));
    expect(await readAuthRefusal('a')).toBeUndefined();
  },
);

test.each([
  [403, { code: 'not_member', error: { code: 'no_profile' } }, 'not_member'],
  [403, { error: { code: 'no_profile' } }, 'no_profile'],
  [403, { error: 'not a member of this account' }, 'not_member'],
  [
    403,
    { error: { code: 'x', message: 'no Vextal profile for this user — sign in to the web app first' } },
    'no_profile',
  ],
  [403, { error: 'not a member of this account.' }, undefined],
  [403, null, undefined],
  [401, { code: 'not_member' }, undefined],
])('%i with %j gives the reason %s', (status, body, reason) => {
  expect(authRefusalReason(status, body)).toBe(reason);
});

test('account lists differ only by the texts they hold', () => {
  expect(accountIdsChanged(['b', 'a'], ['a', 'b', 3])).toBe(false);
  expect(accountIdsChanged(undefined, [])).toBe(false);
  expect(accountIdsChanged(['a'], ['a', 'b'])).toBe(true);
});
