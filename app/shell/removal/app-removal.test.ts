/*
 * Lays out small installs for macOS, Windows and Linux in the home folder, whatever system the
 * tests run on, and puts them through inspection and then removal. Inspection yields a preview
 * that is ready or blocked; removal takes that preview together with the context and must notice
 * when the two no longer agree. The trash is a mock, and PowerShell is a script that records what
 * it was given. The last test runs the Debian removal command in real shells.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test, vi } from 'vitest';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { type AppInstallContext, inspectAppRemoval } from './inspect-app-removal.ts';
import { removalCommand, removeApp } from './remove-app.ts';
import { appImageOf, writeProgram } from './testing/app-image.ts';

/**
 * Shared by all contexts. The Windows and AppImage ones bring an `env` of their own, so a case
 * that writes into it leaves this object as it was.
 */
const COMMON = { isPackaged: true, channel: 'stable', resourcesPath: '', env: {}, log: recordingLogger() } as const;
/**
 * The folder's name has spaces, so the paths under it also test that nothing splits them on the
 * way.
 */
const inHome = (...names: string[]) => join(homedir(), 'network lock catalog', ...names);
const bundle = () => inHome('Vextal Tarrowind.app');
const uninstaller = () => inHome('Programs', 'Uninstall Vextal Tarrowind.exe');
const powerShell = () => inHome('Windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');

function onMac(): AppInstallContext {
  const execPath = writeProgram(join(bundle(), 'Contents', 'MacOS', 'tarrowind'));
  return { ...COMMON, platform: 'darwin', execPath, resourcesPath: join(bundle(), 'Contents', 'Resources') };
}

function onWindows(): AppInstallContext {
  writeProgram(uninstaller());
  // Writes the two variables and then each argument on a line of its own, which the test of the
  // Windows script reads back by position.
  writeProgram(powerShell(), `printf '%s\\n' "$VEXTAL_TARROWIND_PID" "$VEXTAL_TARROWIND_UNINSTALLER" "$@" > "$RECORD"`);
  // The blanks around `SystemRoot` and the odd case of the executable's name below are deliberate:
  // inspection must still call this install ready.
  const env = { SystemRoot: ` ${inHome('Windows')} `, RECORD: inHome('started') };
  return { ...COMMON, platform: 'win32', execPath: inHome('Programs', 'vextal TARROWIND.exe'), env };
}

function asAppImage(): AppInstallContext {
  const execPath = inHome('mount', 'tarrowind');
  return { ...COMMON, platform: 'linux', execPath, env: appImageOf(execPath) };
}

/**
 * The link leads to the same working file, so what gets refused is the link itself and not a
 * missing target.
 */
function replaceByLink(path: string): void {
  renameSync(path, `${path}.real`);
  symlinkSync(`${path}.real`, path);
}

// Each row holds a part of the expected reason, an install that is ready, and a change to the disk
// or to the context that spoils it.
test.each<[string, () => AppInstallContext, (context: AppInstallContext) => unknown]>([
  ['Development builds', asAppImage, (context) => Object.assign(context, { isPackaged: false })],
  ['not supported on freebsd', asAppImage, (context) => Object.assign(context, { platform: 'freebsd' })],
  ['AppImage path is not absolute', asAppImage, ({ env }) => Object.assign(env, { APPIMAGE: 'a.AppImage' })],
  ['AppImage is unsafe', asAppImage, ({ env }) => replaceByLink(env.APPIMAGE!)],
  ['can’t remove itself', asAppImage, ({ env }) => chmodSync(env.APPIMAGE!, 0o644)],
  ['macOS application does not match', onMac, (context) => Object.assign(context, { resourcesPath: inHome('a/b/c') })],
  ['bundle is unsafe', onMac, () => replaceByLink(bundle())],
  ['not inside the verified', onMac, (context) => Object.assign(context, { execPath: process.execPath })],
  ['Windows executable does not match', onWindows, (context) => Object.assign(context, { execPath: inHome('a.exe') })],
  ['can’t remove itself', onWindows, () => rmSync(uninstaller())],
  ['uninstaller is unsafe', onWindows, () => replaceByLink(uninstaller())],
  ['SystemRoot is invalid', onWindows, ({ env }) => Object.assign(env, { SystemRoot: 'Windows' })],
  ['PowerShell is unsafe', onWindows, () => replaceByLink(powerShell())],
])('blocked, also after a ready preview: %s', async (reason, install, spoil) => {
  const context = install();
  // Must come before `spoil`, as this is the preview that has gone stale by the time `removeApp`
  // gets it.
  const approved = await inspectAppRemoval(context);
  spoil(context);
  const check = await inspectAppRemoval(context);
  expect([approved.status, check.status]).toEqual(['ready', 'blocked']);
  expect(TarrowindCopy.error('blockedReason' in check && check.blockedReason)).toContain(reason);

  const trash = vi.fn(async () => {});
  await expect(removeApp(check, context, trash)).rejects.toThrow(reason);
  await expect(removeApp(approved, context, trash)).rejects.toThrow('changed after the uninstall preview');
  expect(trash).not.toHaveBeenCalled();
});

test('a bundle and an AppImage go to the trash', async () => {
  const trash = vi.fn(async (_path: string) => {});
  const [mac, linux] = [onMac(), asAppImage()];
  for (const context of [mac, linux]) await removeApp(await inspectAppRemoval(context), context, trash);
  // Three steps up from the executable: `MacOS`, `Contents`, then the bundle itself.
  expect(trash.mock.calls).toEqual([[dirname(dirname(dirname(mac.execPath)))], [linux.env.APPIMAGE]]);
});

test('the AppImage of the editor from whose terminal the app was started is not taken for its own', async () => {
  // The executable lies outside the mount that these variables name, so neither the kind nor the
  // path of an AppImage may show in the result.
  const env = appImageOf(inHome('mount-of-the-editor', 'editor'), 'Editor.AppImage');
  expect(JSON.stringify(await inspectAppRemoval({ ...asAppImage(), env }))).not.toContain('AppImage');
});

test('on Windows a script gets its values by the environment, and gives up only for an app that stays', async () => {
  const context = onWindows();
  await removeApp(await inspectAppRemoval(context), context, vi.fn());
  const lines = () => (existsSync(inHome('started')) ? readFileSync(inHome('started'), 'utf8').trim().split('\n') : []);
  // Two variables and seven arguments make nine lines, the script being the last, at index 8.
  // Polled for, since the program writes its record in its own time.
  await expect.poll(lines).toHaveLength(9);
  expect(lines().slice(0, 2)).toEqual([String(process.pid), uninstaller()]);
  const statements = lines()[8]!.split('; ');
  expect(statements.filter((statement) => statement.includes('exit'))).toEqual([
    expect.stringMatching(/^if \(Get-Process /),
  ]);
});

test('a program that cannot be started fails the removal', async () => {
  const context = onWindows();
  // The file exists, so inspection passes; the missing interpreter makes the start itself fail
  // with `ENOENT`.
  writeFileSync(powerShell(), '#!/no/such/interpreter\n');
  await expect(removeApp(await inspectAppRemoval(context), context, vi.fn())).rejects.toThrow('ENOENT');
});

test.each(['/bin/sh', '/bin/bash'])(
  'with %s as the shell, the program that asks for permission is not our child',
  (sh) => {
    // Prints its parent's process id first. Had the shell replaced itself with this program, that
    // would be the id of the test process and not the shell's.
    const standIn = writeProgram(inHome('ask permission'), `printf '%s\\n' "$PPID" "$@"`);
    // The label looks like a command substitution and must arrive as plain text, in one piece.
    const { program, args } = removalCommand({ kind: 'linux-deb', targetLabel: 'a $(name)' }, {})!;
    expect([program, args.filter((word) => word.includes('pkexec'))]).toEqual(['/bin/sh', ['/usr/bin/pkexec']]);
    const { pid, stdout } = spawnSync(sh, args.with(args.indexOf('/usr/bin/pkexec'), standIn), { encoding: 'utf8' });
    expect(stdout.trim().split('\n')).toEqual([String(pid), '/usr/bin/apt-get', 'remove', '--yes', 'a $(name)']);
  },
);
