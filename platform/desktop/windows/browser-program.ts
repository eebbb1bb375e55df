/*
 * Finds an installed browser by probing likely paths for the platform, one after another, and
 * yields the first that passes. Nothing is remembered between calls, so a browser installed later
 * is found by the next one.
 */
import { access, constants } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';

const LINUX_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
  'chromium-browser',
];
const MAC_NAMES = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PATHS = [
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'Chromium/Application/chrome.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
];

/** The path of this computer's Chromium, Chrome, Edge or Brave. */
export async function findBrowserProgram(): Promise<string> {
  for (const path of candidates()) {
    if (await isRunnable(path)) return path;
  }
  throw new Failure(desktopFailures.noBrowser);
}

function candidates(): string[] {
  const { env, platform } = process;
  if (platform === 'darwin') {
    const programs = MAC_NAMES.map((name) => `${name}.app/Contents/MacOS/${name}`);
    return inFolders(programs, ['/Applications', join(homedir(), 'Applications')]);
  }
  if (platform === 'win32') {
    return inFolders(WINDOWS_PATHS, [env.PROGRAMFILES ?? '', env['PROGRAMFILES(X86)'] ?? '', env.LOCALAPPDATA ?? '']);
  }
  // `/usr/bin` comes last, so it is still tried when PATH is unset or lacks it.
  return inFolders(LINUX_NAMES, [...(env.PATH ?? '').split(delimiter), '/usr/bin']);
}

/**
 * The program's rank outweighs the folder's: on a Mac, Chrome is tried in both folders before
 * Chromium in either. An unset variable arrives as '', which `isAbsolute` drops; joined, it would
 * give a path relative to the working directory.
 */
function inFolders(programs: string[], folders: string[]): string[] {
  return programs.flatMap((program) => folders.filter(isAbsolute).map((folder) => join(folder, program)));
}

function isRunnable(path: string): Promise<boolean> {
  // On Windows `X_OK` tells only that the file exists.
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  );
}
