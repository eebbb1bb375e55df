/*
 * Drives StartAtLogin against real files in the home folder and, for Windows and macOS, against a
 * login item held in memory. One call of setUp stands for one start of the app; a second call over
 * the same home plays a later start or another copy, which finds the entry and the intent that the
 * first one left. Between the two, the tests change what the system or the person could change.
 * They leave their files and environment variables behind, so each test needs a fresh home and
 * environment.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { LoginItem } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { describe, expect, test, vi } from 'vitest';
import { readAutostartIntent, writeAutostartIntent } from './intent.ts';
import { StartAtLogin } from './start-at-login.ts';

const ENTRY = '.config/autostart/vextal-tarrowind.desktop';
const inHome = (...names: string[]) => join(homedir(), ...names);
const savedChoice = async () => (await readAutostartIntent(inHome('data')))?.preferredEnabled;

/**
 * Makes an empty file that only its owner may run, with the folders above it, and returns its
 * absolute path. A test that needs a missing program must use inHome instead.
 */
function program(name: string): string {
  mkdirSync(dirname(inHome(name)), { recursive: true });
  writeFileSync(inHome(name), '', { mode: 0o700 });
  return inHome(name);
}

/**
 * The default executable is created while the parameters are evaluated, so a test that names none
 * has a program that exists. Files in the home folder carry over from one call to the next, but
 * the login item does not.
 */
function setUp({ platform = 'linux' as NodeJS.Platform, packaged = true, executable = program('tarrowind') } = {}) {
  // Without an item nothing is registered; otherwise it holds the arguments of the login item.
  const system: { item?: string[] | undefined; program?: string; refuses?: boolean } = {};
  const loginItem: LoginItem = {
    // Asked with arguments, only an item with exactly those is on; asked without, any item is. So
    // an item that lost the marker still counts as enabled.
    read: async (args) => ({
      openAtLogin: system.item !== undefined && (!args || isDeepStrictEqual(args, system.item)),
      openedAtLogin: false,
      launchItems: system.item ? [{ program: system.program, args: system.item }] : [],
    }),
    async set(openAtLogin, args) {
      if (system.refuses) throw new Error('refused');
      // Registering names the executable of this setup, which lets the macOS cases see whether the
      // app was registered anew.
      Object.assign(system, { item: openAtLogin ? args : undefined, program: executable });
    },
  };
  const paths = { home: homedir(), applicationData: inHome('data'), downloads: inHome('Downloads') };
  return { system, login: new StartAtLogin({ application: { packaged, executable, paths }, loginItem }, platform) };
}

describe('the autostart entry', () => {
  test('is written at the first run, with the path as one quoted argument', async () => {
    const { login } = setUp({ executable: program('my 100% $a`"\\') });
    expect(await login.applyStartAtLoginDefault()).toBe(true);
    // Inside the quotes a percent sign is doubled, and a dollar sign, backtick, quote or backslash
    // gets a backslash before it.
    expect(readFileSync(inHome(ENTRY), 'utf8')).toBe(
      '[Desktop Entry]\nType=Application\nName=Vextal Tarrowind\n' +
        `Exec="${homedir()}/my 100%% \\$a\\\`\\"\\\\" --tarrowind-autostart\nX-GNOME-Autostart-enabled=true\n`,
    );
    expect(await savedChoice()).toBe(true);
  });

  // One sign of "off" in the main group is enough, whatever an earlier or later line says. A
  // comment or another group does not count, a group that is opened again does, and key and value
  // match in any case, but the group's name does not.
  test.each([
    [true, '[Desktop Entry]\r\n # Hidden=true\r\nName=x\r\n[Other]\r\nHidden=true'],
    [false, '[Desktop Entry]\nHidden=false\n[Other]\n[Desktop Entry]\n HIDDEN = True '],
    [false, '[Desktop Entry]\nHidden=true\nHidden=false'],
    [false, '[Desktop Entry]\nX-GNOME-Autostart-enabled=true\nX-GNOME-Autostart-enabled=false'],
    [false, '[desktop entry]\nName=x'],
  ])('counts as %s: %j', async (enabled, text) => {
    writeFiles(homedir(), { [ENTRY]: text });
    expect(await setUp().login.isStartAtLoginEnabled()).toBe(enabled);
  });

  test('counts as off when it is a link, and is replaced rather than written through', async () => {
    writeFiles(homedir(), { real: '[Desktop Entry]\n' });
    mkdirSync(dirname(inHome(ENTRY)), { recursive: true });
    symlinkSync(inHome('real'), inHome(ENTRY));
    const { login } = setUp();
    expect(await login.isStartAtLoginEnabled()).toBe(false);
    await login.setStartAtLogin(true);
    expect(readFileSync(inHome('real'), 'utf8')).toBe('[Desktop Entry]\n');
  });

  // The relative value is passed over for .config, and the absolute one is used without the spaces
  // around it. The AppImage is registered because the running executable lies inside APPDIR, here
  // the home folder.
  test('follows an absolute XDG_CONFIG_HOME only, and starts the AppImage', async () => {
    const { login } = setUp();
    process.env.XDG_CONFIG_HOME = 'relative';
    await login.setStartAtLogin(true);
    expect(existsSync(inHome(ENTRY))).toBe(true);
    Object.assign(process.env, {
      XDG_CONFIG_HOME: ` ${inHome('xdg')} `,
      APPIMAGE: program('app.AppImage'),
      APPDIR: inHome(''),
    });
    await login.setStartAtLogin(true);
    expect(readFiles(inHome('xdg'))).toEqual({
      'autostart/vextal-tarrowind.desktop': expect.stringContaining(`Exec="${inHome('app.AppImage')}"`),
    });
  });

  // An app started from within another AppImage inherits its variables. Here APPDIR is a folder
  // that does not hold the executable, or is not set at all, as Object.assign skips undefined;
  // either way the executable itself is registered.
  test.each([['another mount'], [undefined]])('does not start an inherited AppImage (%s)', async (mount) => {
    Object.assign(process.env, { APPIMAGE: program('editor.AppImage') }, mount && { APPDIR: inHome(mount) });
    await setUp().login.setStartAtLogin(true);
    expect(readFileSync(inHome(ENTRY), 'utf8')).toContain(`Exec="${inHome('tarrowind')}"`);
  });

  // The last path exists on disk, but its line break would put a second Exec line into the entry.
  test('is refused for a program that cannot be trusted to start; the choice is kept', async () => {
    symlinkSync(program('real'), inHome('link'));
    chmodSync(program('plain'), 0o600);
    const cases = [
      ['tarrowind', 'Tarrowind autostart executable must be an absolute path'],
      [inHome('link'), 'Tarrowind autostart executable is not a regular file'],
      [inHome('plain'), 'EACCES'],
      [program('a\nExec=other'), 'line break'],
    ] as const;
    for (const [executable, message] of cases) {
      await expect(setUp({ executable }).login.setStartAtLogin(true)).rejects.toThrow(message);
    }
    // The intent is written before the registration is tried, so it says true although no entry
    // was made.
    expect([existsSync(inHome(ENTRY)), await savedChoice()]).toEqual([false, true]);
  });

  test('says so when the app’s file was moved while it ran', async () => {
    const moved = setUp({ executable: inHome('gone') }).login.setStartAtLogin(true);
    await expect(moved).rejects.toMatchObject({ sentence: settingsFailures.appMoved });
  });
});

describe('later starts', () => {
  test('leave it off where the system turned it off, and nudge once for each saved choice', async () => {
    // Only the date is faked, so file access and promises run as usual. The time becomes the
    // intent's updatedAt, which is also the nudge's signature.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2030-01-01T00:00:00Z') });
    const { login } = setUp();
    await login.applyStartAtLoginDefault();
    expect(await login.startAtLoginRegression()).toBeUndefined();
    // Deleting the entry stands for the desktop turning it off. The intent still says true, so the
    // next start leaves it off and the nudge is due.
    rmSync(inHome(ENTRY));
    writeFiles(inHome('data'), { 'autostart-nudge.json': '{"dismissed":null}' });

    expect(await login.applyStartAtLoginDefault()).toBe(false);
    const signature = '2030-01-01T00:00:00.000Z';
    expect(await login.startAtLoginRegression()).toEqual({
      signature,
      message: 'Your desktop turned off start-at-login for Tarrowind — turn it back on?',
    });
    // Each call reads the record and writes it back whole. Without the queue both could start from
    // the same record, and the second would drop the first dismissal.
    await Promise.all([login.dismissStartAtLoginNudge(signature), login.dismissStartAtLoginNudge('another')]);
    expect(await login.startAtLoginRegression()).toBeUndefined();

    // The new choice gets a later updatedAt, so the earlier dismissal no longer matches and the
    // nudge comes back.
    vi.advanceTimersByTime(1000);
    await login.setStartAtLogin(true);
    rmSync(inHome(ENTRY));
    expect(await login.startAtLoginRegression()).toMatchObject({ signature: '2030-01-01T00:00:01.000Z' });
  });

  test('respect the last of two quick choices', async () => {
    const { login } = setUp();
    await Promise.all([login.setStartAtLogin(true), login.setStartAtLogin(false)]);
    expect([await login.applyStartAtLoginDefault(), await savedChoice()]).toEqual([false, false]);
    expect(await login.startAtLoginRegression()).toBeUndefined();
  });

  // On Windows the marker is looked up in the item's arguments, so the app registers again to
  // restore it. On macOS hasMarker is true without a look, and the item stays as it is.
  test.each([
    ['win32', ['--tarrowind-autostart']],
    ['darwin', []],
  ] as const)('on %s leave a login item without the marker as %j', async (platform, args) => {
    const { login, system } = setUp({ platform });
    await login.applyStartAtLoginDefault();
    expect(system.item).toEqual(['--tarrowind-autostart']);
    // The refused repair is swallowed: the item is still on, so the start reports true and the
    // next one tries again.
    Object.assign(system, { item: [], refuses: true });
    expect(await login.applyStartAtLoginDefault()).toBe(true);
    system.refuses = false;
    await login.applyStartAtLoginDefault();
    expect(system.item).toEqual(args);
  });

  test('put the marker back into an entry that lost it', async () => {
    const { login } = setUp();
    await login.applyStartAtLoginDefault();
    writeFiles(homedir(), { [ENTRY]: '[Desktop Entry]\nExec=tarrowind\n' });
    await login.applyStartAtLoginDefault();
    expect(readFileSync(inHome(ENTRY), 'utf8')).toContain('--tarrowind-autostart');
  });

  // The last column is what gets deleted before the new copy starts; "nothing" names no file, so
  // the old program stays. In the second and third rows the walk upward passes missing or empty
  // folders until it reaches the home folder, which has files and is no drive's folder, so the
  // program counts as gone.
  test.each([
    [true, 'was replaced by it', 'my 100% $a`"\\', 'my 100% $a`"\\'],
    [true, 'was the only one in its folder', 'apps/old.AppImage', 'apps/old.AppImage'],
    [true, 'was deleted with the folders of its version', 'apps/0.3.110/app/bin/tarrowind', 'apps/0.3.110'],
    [false, 'is still there', 'old.AppImage', 'nothing'],
  ])('register another copy (%s) where the registered one %s', async (takesOver, _, first, lost) => {
    await setUp({ executable: program(first) }).login.applyStartAtLoginDefault();
    rmSync(inHome(lost), { recursive: true, force: true });
    expect(await setUp({ executable: program('new.AppImage') }).login.applyStartAtLoginDefault()).toBe(true);
    expect(readFileSync(inHome(ENTRY), 'utf8').includes('new.AppImage')).toBe(takesOver);
  });

  // Each row stops the takeover at another point: the entry is off, the intent is off, the entry
  // has no program of the app's own, or the nearest folder with content is one where drives
  // appear, such as the root.
  test.each([
    ['the system has turned off', 'enabled=true', 'enabled=false', true],
    ['the person has turned off in vain', '', '', false],
    ['the person wrote', 'Name=', 'X-GNOME-Autostart-Delay=9\nName=', true],
    ['names a drive that is away', 'Exec="', 'Exec="/media/ada/Work', true],
  ])('leave an entry that %s as it is, though its program is gone', async (_, ours, theirs, preferred) => {
    await setUp({ executable: program('old') }).login.applyStartAtLoginDefault();
    rmSync(inHome('old'));
    // Saves the intent alone, so that it can differ from the entry, which stays on.
    await writeAutostartIntent(inHome('data'), preferred);
    const entry = readFileSync(inHome(ENTRY), 'utf8').replace(ours, theirs);
    writeFiles(homedir(), { [ENTRY]: entry });
    await setUp().login.applyStartAtLoginDefault();
    expect(readFileSync(inHome(ENTRY), 'utf8')).toBe(entry);
  });

  // A path on the app's own disk image or under AppTranslocation counts as gone without a look at
  // the disk. The one on /Volumes/Work is missing too, but may only be away with its drive, so its
  // registration stays.
  test.each([
    [true, '/Volumes/Vextal Tarrowind 0.3.110'],
    [true, '/private/var/folders/x1/T/AppTranslocation/5D-1/d'],
    [false, '/Volumes/Work'],
  ])('on macOS register the app anew (%s) after one from %s', async (takesOver, folder) => {
    const { login, system } = setUp({ platform: 'darwin' });
    await login.applyStartAtLoginDefault();
    const program = `${folder}/Vextal Tarrowind.app/Contents/app/bin/tarrowind`;
    system.program = program;
    await login.applyStartAtLoginDefault();
    expect(system.program !== program).toBe(takesOver);
  });

  // With initialized false the file is invalid. The start fails before it touches the entry, while
  // the nudge takes the failure for "no intent" and stays silent.
  test('do not take a bad intent file for a first run', async () => {
    const intent = { schemaVersion: 1, initialized: false, preferredEnabled: true, updatedAt: 'then' };
    writeFiles(inHome('data'), { 'autostart-state.json': JSON.stringify(intent) });
    const { login } = setUp();
    await expect(login.applyStartAtLoginDefault()).rejects.toThrow('Tarrowind autostart state is invalid');
    expect([await login.isStartAtLoginEnabled(), await login.startAtLoginRegression()]).toEqual([false, undefined]);
  });
});

test('an unpackaged run changes nothing', async () => {
  const { login } = setUp({ packaged: false });
  expect(await login.applyStartAtLoginDefault()).toBe(false);
  // The one file is the executable that setUp made: neither an entry nor an intent was written.
  expect(Object.keys(readFiles(homedir()))).toEqual(['tarrowind']);
});
