/**
 * `node reach-the-desktop.ts <platform>`: does what would show the person of such a computer something, or ask their
 * keychain, with `no-desktop.ts` loaded as in every test. It prints the paths that the system was then asked to run or load.
 * In case some are real, it has none done.
 */
import { ChildProcess } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow } from '@tarrowind/platform/desktop/desktop-platform.ts';

const asked: string[] = [];
const processes = ChildProcess.prototype as unknown as { spawn(start: { file: string }): unknown };
const { spawn } = processes;
processes.spawn = function (start) {
  asked.push(start.file);
  return spawn.call(this, { ...start, file: '/nowhere' });
};
process.dlopen = (_module, path) => {
  asked.push(path);
  throw new Error('nothing is loaded here');
};
Object.defineProperty(process, 'platform', { value: process.argv[2] });
// Of the library that asks the keychain only this system's half is installed.
process.env.NAPI_RS_NATIVE_LIBRARY_PATH = join(homedir(), 'keyring.node');
writeFileSync(process.env.NAPI_RS_NATIVE_LIBRARY_PATH, '');

await import('@tarrowind/shared/testing/no-desktop.ts');
const { createSystem } = await import('@tarrowind/platform/desktop/system/create-system.ts');
const { filePicker } = await import('@tarrowind/platform/desktop/dialogs/file-picker.ts');
const { showSystemErrorBox } = await import('@tarrowind/platform/desktop/dialogs/system-error-box.ts');
const { promptModelKey } = await import('@tarrowind/core/agent/service/requests/key-prompt.ts');
const { showDesktopNotice } = await import('@tarrowind/shared/logging/desktop-notice.ts');

const owner = { isDestroyed: () => false, on() {}, off() {} } as unknown as DesktopWindow;
const notice = { title: 'Title', body: 'Body' };
const system = createSystem({ executable: '/opt/tarrowind', log: () => {} });
system.showNotice(notice);
system.power.idleSeconds();
await Promise.allSettled([
  system.openTray({ image: [], toolTip: 'Tarrowind' }),
  system.opener.openAddress('https://vextal.example'),
  system.opener.openAddress('mailto:support@vextal.example'),
  system.opener.openFile(homedir()),
  system.opener.showFile(homedir()),
  system.opener.moveToTrash(homedir()),
  system.protectedStorage.isAvailable(),
  filePicker.chooseFolder(owner, { title: 'Choose' }),
  showSystemErrorBox('Title', 'Text'),
  promptModelKey(),
  showDesktopNotice(notice),
]);
// Not before the tray, which nobody waits for.
process.on('beforeExit', () => console.log(JSON.stringify(asked)));
