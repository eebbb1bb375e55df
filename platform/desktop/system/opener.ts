import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import type { SystemOpener } from '../desktop-platform.ts';
import type { BusService, SessionBus } from './session-bus.ts';
import { type Command, macScript, outputOf, powerShell, windowsProgram } from './system-programs.ts';

/** Web and mail. Any other kind would let the system start whatever program has claimed it. */
const OPENED_PROTOCOLS = new Set(['https:', 'http:', 'mailto:']);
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
      if (!url || !mayOpen(url)) throw new Error('Only web and mail addresses can be opened.');
      await open(browserAddress(url.href));
    },
    openFile: (path) =>
      access(path)
        .then(() => open(resolve(path)))
        .then(() => '', errorMessage),
    showFile: (path) => showFile(resolve(path), bus),
    async moveToTrash(path) {
      await outputOf(trashCommand(resolve(path))).catch((cause) => {
        throw new Error('It could not be moved to the trash. Remove it with your file manager.', { cause });
      });
    },
  };
}

/** Of Cursor's links, which can run any of its commands, only the one that the app needs. */
function mayOpen({ protocol, href }: URL): boolean {
  return OPENED_PROTOCOLS.has(protocol) || href === buildSettings.cursorPluginsUrl;
}

function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return launch('/usr/bin/open', [target]);
  if (process.platform !== 'win32') return launch('xdg-open', [target]);
  return launch(windowsProgram('System32', 'rundll32.exe'), ['url.dll,FileProtocolHandler', target]);
}

async function showFile(path: string, bus: SessionBus): Promise<void> {
  if (process.platform === 'darwin') return launch('/usr/bin/open', ['-R', path]);
  // Explorer ends with code 1 even when all went well.
  if (process.platform === 'win32') return launch(windowsProgram('explorer.exe'), ['/select,', path]).catch(() => {});
  await bus.call(fileManager, 'ShowItems', 'ass', [pathToFileURL(path).href], '').catch(() => open(dirname(path)));
}

function trashCommand(path: string): Command {
  if (process.platform === 'darwin') return macScript(MAC_TRASH, { path });
  if (process.platform === 'win32') return powerShell(WINDOWS_TRASH, { TRASH_PATH: path });
  return { program: 'gio', args: ['trash', path] };
}

/** Starts a program that may outlive the app. */
function launch(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' });
    const timer = setTimeout(resolve, FAILURE_WAIT_MS);
    const finish = (failure?: string) => {
      clearTimeout(timer);
      if (failure) reject(new Error(failure));
      else resolve();
    };
    child.once('error', () => finish(`It could not be opened, because ${program} is not installed.`));
    child.once('exit', (code) => finish(code === 0 ? undefined : 'This computer has no program that opens it.'));
    child.unref();
  });
}
