/*
 * Checks which mode wins when the environment variable, the session, the team's account and the
 * user's own account ask for different ones. Each row writes a real sign-in and a private-sessions
 * file, then asks for the mode in the project of an account named "team". Times are set around a
 * fixed NOW, so that the rows can sit exactly on the limits.
 */
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { expect, test } from 'vitest';
import { privateSessionsPath } from '../api/private-sessions.ts';
import { writeAccountConfig } from './account-config.ts';
import { sessionPrivateMode } from './session-mode.ts';
import { madeUpSignIn } from './testing/made-up-sign-in.ts';

const NOW = Date.UTC(2030, 0, 1);
const MINUTE = 60_000;
const { config } = madeUpSignIn('robin');
/**
 * A null end never runs out, while an end equal to NOW is already over.
 */
const own = (level: string, until: number | null = null) => ({ accounts: { [config.account_id]: { until, level } } });
const teams = (level: string, until: number | null = null) => ({ accounts: { team: { until, level } } });
/**
 * A denial of exactly ten minutes still cancels "private", and one a millisecond older does not.
 * It leaves "read_only" standing, as the row with the variable "1" shows.
 */
const deniedAgo = (ms: number) => ({ denied: { team: { at: NOW - ms } } });

test.each([
  ['', null, null],
  [' ReadOnly ', {}, 'read_only'],
  ['yes', {}, null],
  ['on', teams('read_only'), 'private'],
  ['', teams('private', NOW), null],
  ['', { sessions: { s: { expires_at: NOW + 1 } } }, 'private'],
  ['', { sessions: { s: { expires_at: NOW } } }, null],
  ['', { ...teams('private'), ...deniedAgo(10 * MINUTE) }, null],
  ['', { ...teams('private'), ...deniedAgo(10 * MINUTE + 1) }, 'private'],
  ['1', { ...teams('read_only'), ...deniedAgo(0) }, 'read_only'],
  ['', own('private'), 'private'],
  ['', own('private', NOW), null],
  ['', { ...own('private'), ...deniedAgo(0) }, null],
  ['', { accounts: { ...own('private').accounts, ...teams('read_only').accounts } }, 'private'],
  ['', { accounts: { stranger: { until: null, level: 'private' } } }, null],
])("with the variable %j and the file %j the mode in a team's project is %s", async (variable, file, mode) => {
  // The mode is asked for without a session id, so it is this variable that leads to the session
  // "s" in the rows.
  Object.assign(process.env, { VEXTAL_PRIVATE: variable, VEXTAL_SESSION_ID: 's' });
  await writeAccountConfig(config);
  await replaceFile(privateSessionsPath(), JSON.stringify(file));
  expect(await sessionPrivateMode(undefined, NOW, 'team')).toBe(mode);
});
