import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import { environmentForOthers } from '@tarrowind/shared/processes/own-variables.ts';
import type { SystemOpener } from '../desktop-platform.ts';
import type { BusService, SessionBus } from './session-bus.ts';
import { type Command, macScript, outputOf, powerShell, windowsProgram } from './system-programs.ts';

/** Web and mail. Any other kind would let the system start whatever program has claimed it. */
const OPENED_PROTOCOLS = new Set(['https:', 'http:', 'mailto:']);
/** What to say when nothing on this computer opens an address; by default it is a web address. */
const NOT_OPENED: Partial<Record<string, Sentence>> = {
  'mailto:': desktopFailures.noMailProgram,
  'cursor:': desktopFailures.noCursor,
};
/** Some openers stay for as long as the program they started; one that has not failed by now has done its work. */
const FAILURE_WAIT_MS = 1500;

const fileManager: BusService = {
  destination: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};

const MAC_TRASH = `
  const url = $.NSURL.fileURLWithPath(values.path);
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, null)) throw new Error('refused');`;

const WINDOWS_TRASH = `
  Add-Type -AssemblyName Microsoft.VisualBasic
  $delete = if (Test-Path -LiteralPath $env:TRASH_PATH -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
  [Microsoft.VisualBasic.FileIO.FileSystem]::$delete($env:TRASH_PATH, 'OnlyErrorDialogs', 'SendToRecycleBin')`;

/** Hands addresses and files to the user's own programs. Paths are made absolute, so none can pass for an option. */
export function createOpener(bus: SessionBus): SystemOpener {
  return {
    async openAddress(address) {
      const url = URL.parse(address);
      if (!url || !mayOpen(url)) throw new Failure(UNEXPLAINED, 'Only web and mail addresses can be opened.');
      await open(browserAddress(url.href), NOT_OPENED[url.protocol] ?? desktopFailures.noWebBrowser);
    },
    openFile: (path) =>
      access(path)
        .then(() => open(resolve(path)))
        .then(() => '', errorMessage),
    showFile: (path) => showFile(resolve(path), bus),
    async moveToTrash(path) {
      await outputOf(trashCommand(resolve(path))).catch((cause) => {
        throw new Failure(UNEXPLAINED, 'It could not be moved to the trash.', { cause });
      });
    },
  };
}

/** Of Cursor's links, which can run any of its commands, only the one that the app needs. */
function mayOpen({ protocol, href }: URL): boolean {
  return OPENED_PROTOCOLS.has(protocol) || href === buildSettings.cursorPluginsUrl;
}

function open(target: string, otherwise: Sentence = desktopFailures.noProgramForFile): Promise<void> {
  if (process.platform === 'darwin') return launch('/usr/bin/open', [target], otherwise);
  if (process.platform !== 'win32') return launch('xdg-open', [target], otherwise);
  return launch(windowsProgram('System32', 'rundll32.exe'), ['url.dll,FileProtocolHandler', target], otherwise);
}

async function showFile(path: string, bus: SessionBus): Promise<void> {
  if (process.platform === 'darwin') return launch('/usr/bin/open', ['-R', path], desktopFailures.noProgramForFile);
  // Explorer ends with code 1 even when all went well.
  if (process.platform === 'win32') {
    return launch(windowsProgram('explorer.exe'), ['/select,', path], desktopFailures.noProgramForFile).catch(() => {});
  }
  await bus.call(fileManager, 'ShowItems', 'ass', [pathToFileURL(path).href], '').catch(() => open(dirname(path)));
}

function trashCommand(path: string): Command {
  if (process.platform === 'darwin') return macScript(MAC_TRASH, { path });
  if (process.platform === 'win32') return powerShell(WINDOWS_TRASH, { TRASH_PATH: path });
  return { program: 'gio', args: ['trash', path] };
}

/** Starts a program that may outlive the app. */
function launch(program: string, args: string[], otherwise: Sentence): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', env: environmentForOthers() });
    const timer = setTimeout(resolve, FAILURE_WAIT_MS);
    const finish = (failure?: Sentence) => {
      clearTimeout(timer);
      if (failure) reject(new Failure(failure));
      else resolve();
    };
    child.once('error', () => finish(program === 'xdg-open' ? desktopFailures.noOpener : otherwise));
    child.once('exit', (code) => finish(code === 0 ? undefined : otherwise));
    child.unref();
  });
}
