/*
 * Checks the login item of macOS and Windows on whatever system runs the tests, by passing the
 * platform to `createLoginItem`. The first test relies on a home folder that differs from the
 * account's own, which leaves no registration to read or change. The second makes the two agree
 * and lets a shell script answer for `reg.exe`, then takes one entry from absent through outdated
 * and renewed to removed. Its steps build on each other, so their order matters.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { createLoginItem } from './login-item.ts';

// Spying keeps the real functions working, yet lets one test replace `userInfo`.
vi.mock(import('node:os'), { spy: true });

const MARKER = '--tarrowind-autostart';

test.each(['darwin', 'win32'] as const)(
  "in a trial home the person's login item is left alone (%s)",
  async (platform) => {
    const loginItem = createLoginItem('/checkout/tarrowind', platform);
    expect(await loginItem.read()).toMatchObject({ openAtLogin: false, launchItems: [] });
    for (const enabled of [true, false])
      await expect(loginItem.set(enabled, [])).rejects.toThrow('your own home folder');
    expect(readdirSync(homedir())).toEqual([]);
  },
);

/** A registry that holds one value a key, and answers in the words of `reg.exe`. */
function standInRegistry(): string {
  const root = temporaryFolder();
  process.env.SystemRoot = root;
  mkdirSync(join(root, 'System32'));
  // `reg` passes verb, key, `/v`, name, `/t`, type, `/d`, value: hence `$4`, `$6` and `$8`. Exit
  // code 1 is what `absent` takes for a missing item.
  const program = `#!/bin/sh
file=${root}/$(printf %s "$2" | tr '\\\\' -)
case $1 in
  add) printf '\\r\\n%s\\r\\n    %s    %s    %s\\r\\n\\r\\n' "$2" "$4" "$6" "$8" > "$file" ;;
  query) cat "$file" 2>&- || exit 1 ;;
  delete) rm "$file" 2>&- || exit 1 ;;
esac`;
  writeFileSync(join(root, 'System32', 'reg.exe'), program, { mode: 0o700 });
  return root;
}

test('Windows gets a command that it can start, in place of the shell script that it was once given', async () => {
  // The argument is evaluated first, so the inner call still reaches the real `userInfo`.
  vi.mocked(userInfo).mockReturnValue({ ...userInfo(), homedir: homedir() });
  const root = standInRegistry();
  const runKey = join(root, 'HKCU-Software-Microsoft-Windows-CurrentVersion-Run');
  const loginItem = createLoginItem('/my apps/bin/tarrowind', 'win32');
  expect((await loginItem.read()).openAtLogin).toBe(false);

  // No `wscript.exe` here, so the pattern in `find` fails and the marker goes unreported: `args`
  // is empty although the item counts as enabled.
  writeFileSync(runKey, `    tarrowind    REG_SZ    "C:\\my apps\\bin\\tarrowind" ${MARKER}\r\n`);
  expect(await loginItem.read()).toMatchObject({ openAtLogin: true, launchItems: [{ args: [] }] });

  await loginItem.set(true, [MARKER]);
  expect(readFileSync(runKey, 'utf8')).toContain(
    `REG_SZ    "${root}/System32/wscript.exe" //E:JScript //B "/my apps/bin/tarrowind.jscript" ${MARKER}\r\n`,
  );
  const launchItems = [{ program: '/my apps/bin/tarrowind.jscript', args: [MARKER] }];
  expect(await loginItem.read([MARKER])).toMatchObject({ openAtLogin: true, launchItems });
  await loginItem.set(false, []);
  expect(await loginItem.read()).toMatchObject({ openAtLogin: false, launchItems: [] });
});
