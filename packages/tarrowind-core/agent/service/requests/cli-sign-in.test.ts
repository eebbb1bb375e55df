/*
 * Writes real sign-in scripts and runs one with the system's shell, against a small program in
 * place of the CLI. The cases show that quoting and the emptied environment hold, that a plan
 * which differs from the plain login is refused, and that no file stays behind.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { cliEnvironment } from '../../cli/environment.ts';
import { openCliSignIn } from './cli-sign-in.ts';

function loginThatEndsWith(status: number) {
  // An apostrophe, a space and a command substitution: a path that breaks the script unless it is
  // quoted.
  const cwd = join(temporaryFolder(), "Ann's $(folder)");
  mkdirSync(cwd);
  const executable = join(cwd, 'claude');
  // Prints what the login was given, so that the test can compare folder, arguments and
  // environment at once.
  writeFileSync(executable, `#!/bin/sh\necho "$PWD|$*|$LANG|$SECRET"\nexit ${status}\n`, { mode: 0o700 });
  // A plan that forbids the browser is refused, so the variable is taken out. The language would
  // end the script with 9 if its apostrophe closed the quotes.
  const { NO_OPEN_BROWSER, ...env } = cliEnvironment({ HOME: cwd, LANG: "a'; exit 9; '" });
  return { executable, args: ['auth', 'login'], env, cwd };
}

test.each([
  [0, ''],
  [3, 'Sign-in did not finish. Return to Vextal Tarrowind and try again.\n'],
])('the script runs a login that ends with %i in a clean environment, and removes itself', async (status, note) => {
  // The directory does not exist yet and is made on the way.
  const [plan, directory] = [loginThatEndsWith(status), join(temporaryFolder(), "it's new")];
  let script = '';
  const open = async (path: string) => {
    script = path;
    return '';
  };
  await openCliSignIn('claude-code', plan, directory, open, 'darwin');
  expect(statSync(script).mode & 0o777).toBe(0o700);
  // `SECRET` is set for the script but arrives empty behind the last bar, because the login starts
  // from an empty environment.
  expect(spawnSync(script, { encoding: 'utf8', env: { SECRET: 'token' } })).toMatchObject({
    status,
    stdout: `${plan.cwd}|auth login|${plan.env.LANG}|\n${note}`,
  });
  expect(readdirSync(directory)).toEqual([]);
});

test('anything but the plain login of that CLI on macOS is refused before a file is written', async () => {
  const [plan, directory] = [loginThatEndsWith(0), temporaryFolder()];
  const signIn = (change: object, platform: NodeJS.Platform = 'darwin') =>
    openCliSignIn('claude-code', { ...plan, ...change }, directory, async () => '', platform);
  // Each is added to a valid environment. The last has a line break in an otherwise permitted
  // variable.
  const variables = [
    { NO_OPEN_BROWSER: '1' },
    { LD_PRELOAD: '/a' },
    { AGENT_CLI_CREDENTIAL_STORE: 'keyring' },
    { LANG: 'a\nb' },
  ];
  const changes = [
    { args: ['login'] },
    { executable: 'claude' },
    { env: {} },
    ...variables.map((more) => ({ env: { ...plan.env, ...more } })),
  ];
  for (const change of changes)
    await expect(signIn(change), JSON.stringify(change)).rejects.toThrow('sign-in is unavailable');
  await expect(signIn({}, 'linux')).rejects.toThrow('sign-in is unavailable');
  expect(readdirSync(directory)).toEqual([]);
});

test('nothing is left when the terminal does not open, or the folder is a link', async () => {
  const [plan, directory, link] = [loginThatEndsWith(0), temporaryFolder(), join(temporaryFolder(), 'link')];
  symlinkSync(directory, link);
  // Any text from the opener counts as a failure, even though the script was already written.
  await expect(openCliSignIn('claude-code', plan, directory, async () => 'no', 'darwin')).rejects.toThrow(
    'Could not open',
  );
  // The link is an absolute path and passes the first check; it is found only when the folder is
  // looked at.
  await expect(openCliSignIn('claude-code', plan, link, async () => '', 'darwin')).rejects.toThrow('Could not open');
  expect(readdirSync(directory)).toEqual([]);
});
