/*
 * Runs install-missing.js as a process of its own, on a PATH that holds only the test's folder,
 * where small shell scripts play apt-get and npm. Exit code, messages and the state of
 * node_modules then show how it dealt with a failing or interrupted package manager. The last test
 * runs nothing: it compares the README's systems with the lock file.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, cpSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';

/**
 * The script turns to apt-get only on Linux and as root, so the cases with a busy package manager
 * make sense only there.
 */
const mayInstall = process.platform === 'linux' && process.getuid?.() === 0;

/**
 * Empty files are enough, because the script only asks whether a file of that name exists on the
 * PATH.
 */
const TEST_PROGRAMS = Object.fromEntries(
  ['chromium', 'zenity', 'xdg-open', 'dbus-daemon', 'gnome-keyring-daemon', 'Xvfb', 'openbox', 'xdotool'].map(
    (name) => [name, ''],
  ),
);

test.runIf(mayInstall).each([
  ['start goes on without the optional tools', '', { chromium: '' }, 0, 'Install zenity to choose files and folders'],
  ['start ends without a browser', '', { zenity: '', 'xdg-open': '' }, 1, 'install one of them'],
  ['test goes on without a Wayland desktop', '--for-tests', TEST_PROGRAMS, 0, ''],
])('a busy package manager: npm %s', (_, choice, programs, code, advice) => {
  const folder = temporaryFolder();
  writeFiles(folder, { 'apt-get': '#!/bin/sh\necho "Could not get lock" >&2\nexit 100\n', ...programs });
  chmodSync(join(folder, 'apt-get'), 0o755);
  // The display makes the script look for the desktop tools as well. It runs from the real
  // checkout, whose dependencies must already be installed, since this PATH has no npm.
  const env = { PATH: folder, DISPLAY: ':0' };
  const setup = spawnSync(process.execPath, [join(import.meta.dirname, 'install-missing.js'), choice], { env });
  expect([setup.status, String(setup.stderr)]).toEqual([code, expect.stringContaining(advice)]);
});

test('npm 10 removes the link to our Node with those for other systems: setup has it made again', () => {
  const checkout = temporaryFolder();
  // This npm does nothing on "install". On "rebuild node-linux-x64" it links .bin/node to
  // ../node-linux-x64, the empty file made here. The file "others" is there so that the .bin
  // folder exists for the link.
  writeFiles(checkout, {
    'package.json': '{ "type": "module" }',
    'package-lock.json': '{}',
    [`node_modules/node-${process.platform}-${process.arch}`]: '',
    'node_modules/.bin/others': '',
    npm: '#!/bin/sh\n[ $1 = install ] || /bin/ln -s "../$2" node_modules/.bin/node\n',
  });
  chmodSync(join(checkout, 'npm'), 0o755);
  cpSync(join(import.meta.dirname, 'install-missing.js'), join(checkout, 'scripts', 'install-missing.js'));
  const setup = spawnSync(process.execPath, [join(checkout, 'scripts', 'install-missing.js')], {
    env: { PATH: checkout },
  });
  expect([setup.status, existsSync(join(checkout, 'node_modules/.bin/node'))]).toEqual([0, true]);
});

test.each([
  [
    'takes back what it did, setup waits for that',
    "trap '/bin/sleep 0.2; /bin/rm -r node_modules/half; exit 1' INT",
    ['whole'],
  ],
  ['is ended, its half packages do not stay', '', undefined],
])('when npm %s after Ctrl+C', async (_, trap, packages) => {
  const checkout = temporaryFolder();
  const modules = join(checkout, 'node_modules');
  writeFiles(checkout, {
    'package-lock.json': '{}',
    'node_modules/whole/package.json': '',
    npm: `#!/bin/sh\n${trap}\n/bin/mkdir node_modules/half\n/bin/sleep 20\n`,
  });
  chmodSync(join(checkout, 'npm'), 0o755);
  // The ending .mjs marks the copy as a module, as this checkout has no package.json to say so.
  cpSync(join(import.meta.dirname, 'install-missing.js'), join(checkout, 'scripts', 'install-missing.mjs'));
  const script = join(checkout, 'scripts', 'install-missing.mjs');
  // Detached, it leads a process group of its own. The negative id below then signals script and
  // npm together, as Ctrl+C in a terminal does, and spares the test runner.
  const setup = spawn(process.execPath, [script], { env: { PATH: checkout }, detached: true });
  const exited = once(setup, 'exit');
  // The folder appears only after the trap is set, so the signal can't come too early.
  await expect.poll(() => existsSync(join(modules, 'half'))).toBe(true);
  process.kill(-setup.pid!, 'SIGINT');
  // Code 1 and no signal: the script ended by itself after npm had, and was not killed by the
  // interrupt.
  expect(await exited).toEqual([1, null]);
  expect(existsSync(modules) ? readdirSync(modules) : undefined).toEqual(packages);
});

/** Each system and processor that the README names. */
function systemsInReadme(): [system: string, platform: string, arch: string][] {
  const platforms = { Linux: 'linux', macOS: 'darwin', Windows: 'win32' };
  const readme = readFileSync(join(import.meta.dirname, '..', 'README.md'), 'utf8');
  return Object.entries(platforms).flatMap(([system, platform]) => {
    // Reads the second cell of the system's table row: "x64, arm64" would give two cases. Without
    // such a row the list still holds one empty processor, whose lookup in the lock file fails, so
    // a changed table can't silently drop a system.
    const [, processors = ''] = new RegExp(`^\\| ${system} +\\| ([^|]+?) +\\|`, 'm').exec(readme) ?? [];
    return processors.split(', ').map((arch): [string, string, string] => [system, platform, arch]);
  });
}

test.each(systemsInReadme())('the locked Node has a build for %s (%s, %s)', (_, platform, arch) => {
  const { packages } = JSON.parse(readFileSync(join(import.meta.dirname, '..', 'package-lock.json'), 'utf8'));
  // npm locks only what the registry has, and by this digest.
  expect(packages[`node_modules/node-${platform}-${arch}`]).toMatchObject({
    version: expect.stringMatching(/^24\./),
    os: platform,
    cpu: arch,
    integrity: expect.stringMatching(/^sha512-/),
    bin: { node: expect.stringContaining('bin/node') },
  });
});
