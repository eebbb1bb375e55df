/*
 * Checks what publishSignIn leaves on disk when it succeeds, fails half way or is killed, using
 * two made-up users, ada and bob. Failures are thrown from watchEffects at the rename onto the
 * token file; kills come from crashAtEveryEffect, which is told how to prepare, what to run, how
 * to recover and which outcomes may be found. The configuration and the token are judged as a
 * pair, because a token serves only the identity that the configuration names.
 */
import { existsSync, mkdirSync, utimesSync } from 'node:fs';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { readAuthRefusal, recordAuthRefusal } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { expect, test } from 'vitest';
import { accountConfigPath, readAccountConfig } from '../account-config.ts';
import { madeUpSignIn } from '../testing/made-up-sign-in.ts';
import { readTokenFile, tokenFilePath, writeTokenFile } from '../token-file.ts';
import { withTokenLock } from '../token-lock.ts';
import { accessTokenForConfig, removeTokenFile } from '../token-store.ts';
import { publishSignIn } from './account-setup.ts';

const ada = madeUpSignIn('ada');
const bob = madeUpSignIn('bob');
const publish = ({ config, token }: typeof ada) => publishSignIn(config, token);

function refuseTokenRenames(times: number): void {
  watchEffects(({ kind, path }) => {
    // The count comes last in the condition, so other effects do not use it up. With 1, the rename
    // that publishes fails and the one that puts back succeeds; with 2, both fail.
    if (kind === 'rename' && path === tokenFilePath() && times-- > 0) throw new Error('disk failure');
  });
}

test('a new sign-in lifts every refusal', async () => {
  await recordAuthRefusal('team', null, 'not_member');
  await publish(ada);
  expect(await readAuthRefusal('team', null)).toBeFalsy();
});

test.each([
  ['an earlier sign-in', () => publish(ada)],
  ['an empty folder', () => mkdirSync(userConfigPath(), { recursive: true })],
])('a failure half way puts back %s', async (_, prepare) => {
  await prepare();
  const before = readFiles(userConfigPath());
  refuseTokenRenames(1);
  await expect(publish(bob)).rejects.toMatchObject({
    code: 'publication-failed',
    message: 'Vextal sign-in could not be saved. The previous local account remains active.',
  });
  expect(readFiles(userConfigPath())).toEqual(before);
});

test('says so when a file cannot be put back', async () => {
  await publish(ada);
  refuseTokenRenames(2);
  await expect(publish(bob)).rejects.toThrow('could not be saved or safely rolled back');
  // The configuration is put back even though the token's rename failed again: one failed step
  // must not keep the other from being undone.
  expect(await readAccountConfig()).toEqual(ada.config);
});

test('writes nothing for a token of somebody else, or over a file that it could not put back', async () => {
  await expect(publishSignIn(ada.config, bob.token)).rejects.toMatchObject({ code: 'identity-mismatch' });
  // A folder in the token file's place cannot be replaced by a file. That no configuration exists
  // afterwards also covers the mismatch above.
  mkdirSync(tokenFilePath(), { recursive: true });
  await expect(publish(ada)).rejects.toThrow('could not lock the shared sign-in files');
  expect(existsSync(accountConfigPath())).toBe(false);
});

/** The next writer, once the lock of the dead one has grown stale. */
async function takeLockMinutesLater(): Promise<void> {
  const lock = `${tokenFilePath()}.auth.lock`;
  // Dates the lock to 1970, so that it counts as stale without a wait.
  if (existsSync(lock)) utimesSync(lock, 0, 0);
  await withTokenLock(async () => {});
}

test("a kill during a sign-in never lets one user's token act for another's account", async () => {
  // In order: the sign-in complete, not begun, and cut off between the two files. In the last,
  // bob's configuration is in place, but ada's token has another subject, so nothing is usable.
  const allowed = [
    { config: bob.config, usable: bob.token.access_token },
    { config: ada.config, usable: ada.token.access_token },
    { config: bob.config, usable: null },
  ];
  const seen = await crashAtEveryEffect({
    prepare: () => publish(ada),
    work: () => publish(bob),
    recover: takeLockMinutesLater,
    outcome: async () => {
      const config = await readAccountConfig();
      return { config, usable: await accessTokenForConfig(config!).catch(() => null) };
    },
    allowed,
  });
  // Equality, not mere membership: an allowed state that no kill brought about fails the test too.
  expect(seen).toEqual(allowed);
});

test.each([
  ['saving a token', () => withTokenLock(() => writeTokenFile(bob.token)), bob.token],
  ['signing out', removeTokenFile, null],
])('a kill while %s leaves the state before or after, and a lock that can be taken', async (_, work, after) => {
  const allowed = [after, ada.token];
  const seen = await crashAtEveryEffect({
    prepare: () => publish(ada),
    work,
    recover: takeLockMinutesLater,
    outcome: readTokenFile,
    allowed,
  });
  expect(seen).toEqual(allowed);
});
