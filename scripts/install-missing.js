// Installs what the project needs and this machine lacks. Plain JavaScript: it runs before Node 24 is there.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const modules = join(root, 'node_modules');

const BROWSER = {
  programs: [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'brave-browser',
  ],
  debianPackage: 'chromium',
  advice: 'Tarrowind draws its windows with Chromium, Chrome, Edge or Brave: install one of them.',
};
const DESKTOP_TOOLS = [
  { programs: ['zenity'], debianPackage: 'zenity', advice: 'Install zenity to choose files and folders in Tarrowind.' },
  { programs: ['xdg-open'], debianPackage: 'xdg-utils', advice: 'Install xdg-utils to let Tarrowind open links.' },
];
const TEST_TOOLS = [
  ['dbus-daemon', 'dbus', 'the tray'],
  ['gnome-keyring-daemon', 'gnome-keyring', 'protected storage'],
  ['Xvfb', 'xvfb', 'windows on a display'],
  ['openbox', 'openbox', 'windows on a display'],
  ['xdotool', 'xdotool', 'windows on a display'],
].map(([program, debianPackage, subject]) => ({
  programs: [program],
  debianPackage,
  advice: `Install ${debianPackage} to run the tests of ${subject}.`,
}));

const ENDING_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];
const outlive = () => {};

/** Whether it succeeded. Ctrl+C reaches the command too, and until that has ended, no second start may do the same. */
function run(command, args, env = {}) {
  const options = { cwd: root, stdio: ['ignore', 'inherit', 'inherit'], env: { ...process.env, ...env } };
  const line = [command, ...args].join(' ');
  for (const signal of ENDING_SIGNALS) process.on(signal, outlive);
  // npm is a batch file on Windows, which only a shell starts.
  const { status, signal } =
    process.platform === 'win32' ? spawnSync(line, { ...options, shell: true }) : spawnSync(command, args, options);
  if (status !== 0 && !ENDING_SIGNALS.includes(signal)) console.error(`"${line}" failed.`);
  if (signal) {
    // It may have left half packages, which npm takes for whole.
    if (command === 'npm') rmSync(modules, { recursive: true, force: true });
    process.exit(1);
  }
  for (const ending of ENDING_SIGNALS) process.off(ending, outlive);
  return status === 0;
}

function giveUp() {
  console.error('Mend what is reported above and try again.');
  process.exit(1);
}

function installDependencies() {
  const node = join(modules, '.bin', 'node');
  const stamp = join(modules, '.installed-lock');
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(node) && existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  console.log('Installing dependencies…');
  // Written anew, not over: a copy of the checkout made of hard links has the same files. The second is npm's own list.
  for (const list of [stamp, join(modules, '.package-lock.json')]) rmSync(list, { force: true });
  // Not `npm ci`: it would delete the Node program that may be running this script. Its warnings are about the older
  // Node that runs nothing but this.
  if (!run('npm', ['install', '--no-save', '--loglevel=error', '--include=dev', '--include=optional'])) giveUp();
  // With the Nodes for other systems, npm 10 also removes the link to ours, which has the same name.
  if (!existsSync(node)) run('npm', ['rebuild', `node-${process.platform}-${process.arch}`]);
  // npm leaves out what has no build for this system, or can't be fetched, and says nothing.
  if (!existsSync(node)) {
    console.error(
      `npm brought no Node 24 for ${process.platform} on ${process.arch}: there is none, or the network is away.`,
    );
    process.exit(1);
  }
  writeFileSync(stamp, wanted);
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}

/** Says what to install where it can't. `otherwise` is for a package manager that fails, as a busy one does. */
function installPrograms(needs, otherwise = () => {}) {
  const missing = needs.filter(({ programs }) => !programs.some(isOnPath));
  if (missing.length === 0) return;
  const mayInstall = process.getuid() === 0 && isOnPath('apt-get');
  if (mayInstall && installPackages(missing.map(({ debianPackage }) => debianPackage))) return;
  for (const { advice } of missing) console.warn(advice);
  if (mayInstall) otherwise();
}

function installPackages(packages) {
  console.log(`Installing ${packages.join(', ')}…`);
  const install = ['install', '-y', '-qq', '--no-install-recommends', ...packages];
  return run('apt-get', ['update', '-qq']) && run('apt-get', install, { DEBIAN_FRONTEND: 'noninteractive' });
}

/** Not every system with apt has these, and the tests do without: with a slower browser, and none on Wayland. */
function tryOptionalTestTools() {
  if (process.getuid() !== 0 || !isOnPath('apt-get')) return;
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  for (const name of ['chromium-headless-shell', 'weston'].filter((program) => !isOnPath(program)))
    spawnSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', name], { stdio: 'ignore', env });
}

installDependencies();
// Elsewhere browsers are not on the PATH; the app itself says so when it finds none.
if (process.platform === 'linux') {
  const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  const forTests = process.argv.includes('--for-tests');
  installPrograms([BROWSER, ...(forTests ? TEST_TOOLS : [])], giveUp);
  if (hasDisplay) installPrograms(DESKTOP_TOOLS);
  if (forTests) tryOptionalTestTools();
}
