/**
 * Keeps tests away from the person's own desktop: their browser, mail program, dialogs, notices and keychain. A process that
 * has loaded this starts only the tools below and what the test itself has laid out. Any other program is missing for
 * it, as on a computer without a desktop, so that no new one can slip by.
 */
import { ChildProcess } from 'node:child_process';
import { existsSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, delimiter, join, resolve } from 'node:path';
import { isSameOrInside } from '../files/paths.ts';

const TOOLS =
  /^(node|git|env|(ba|da)?sh|cmd|ps|sleep|tsc|dbus-daemon|gnome-keyring-daemon|xvfb|openbox|weston|unshare|.*(chrome|chromium|edge|brave).*)(\.exe)?$/i;
const CHECKOUT = join(import.meta.dirname, '..', '..', '..');
const OWN_FOLDERS = [CHECKOUT, tmpdir(), realpathSync(tmpdir())];

interface Start {
  file: string;
  cwd?: string | null;
  /** As "NAME=value". */
  envPairs?: string[];
}

function isHarmless({ file, cwd, envPairs = [] }: Start): boolean {
  if (TOOLS.test(basename(file))) return true;
  const path = envPairs.find((pair) => /^path=/i.test(pair))?.slice('path='.length) ?? '';
  const places = /[/\\]/.test(file)
    ? [resolve(cwd ?? '.', file)]
    : path.split(delimiter).map((folder) => join(folder, file));
  const place = places.find(existsSync);
  // Packages bring programs too, such as the one that draws the tray icon.
  if (!place || /[/\\]node_modules[/\\]/.test(place)) return false;
  return OWN_FOLDERS.some((own) => isSameOrInside(place, own));
}

// Whatever starts a program and goes on meanwhile comes through here.
const processes = ChildProcess.prototype as unknown as { spawn(start: Start): unknown };
const { spawn } = processes;
processes.spawn = function (start) {
  const file = isHarmless(start) ? start.file : join('/not-in-a-test', basename(start.file));
  return spawn.call(this, { ...start, file });
};

// On Linux the keyring is reached over the session's bus, of which a test has its own or none.
const { dlopen } = process;
process.dlopen = (module, path, ...flags) => {
  if (process.platform !== 'linux' && /keyring/.test(path)) throw new Error('a test asks no keychain of the person');
  return dlopen(module, path, ...flags);
};
