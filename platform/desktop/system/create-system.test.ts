/*
 * Tests the half of the desktop that needs no window, on Linux. The services it talks to are
 * served by the tests themselves on a private session bus, and `xdg-open` is replaced by a script
 * that records its arguments. Bus address, session version and PATH are set through `process.env`,
 * some before the system starts and some after, to show which changes are noticed while it runs.
 * Results that arrive later are polled for.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { setOwnVariables } from '@tarrowind/shared/processes/own-variables.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { describe, expect, test, vi } from 'vitest';
import type { DesktopSystem } from '../desktop-platform.ts';
import { joinBus, lacksPrograms, startKeyring, startSessionBus, startSystem } from '../testing/private-session.ts';
import { standInProgram } from '../testing/stand-in-program.ts';

const lacksBus = lacksPrograms('dbus-daemon');

// No address, one that leads to no bus, and one that cannot be parsed.
test.each([undefined, 'unix:path=/nowhere/bus', 'nonsense:'])(
  'with the bus address %s everything answers as unavailable, and says so once',
  async (address) => {
    if (address) process.env.DBUS_SESSION_BUS_ADDRESS = address;
    const { system, log } = startSystem();
    const tray = await system.openTray({ image: [], toolTip: 'Starting' });
    // Three rounds, so that a message logged on each use would show up more than once.
    for (let round = 0; round < 3; round++) {
      tray.setMenu([{ label: `Round ${round}` }]);
      system.showNotice({ title: 'Title', body: 'Body' });
      expect(await system.protectedStorage.isAvailable()).toBe(false);
    }
    // Asking whether storage is available answers false, but using it anyway rejects.
    await expect(system.protectedStorage.encrypt('secret')).rejects.toThrow('keyring is unavailable');
    for (const what of ['tray', 'notices', 'protected storage']) {
      await expect.poll(() => log.filter((line) => line.startsWith(`${what} unavailable`))).toHaveLength(1);
    }
  },
);

describe.skipIf(lacksBus)('on a session bus', () => {
  test('a notice is shown as plain text, and a click reaches the notice that was clicked', async () => {
    await startSessionBus();
    const name = 'org.freedesktop.Notifications';
    const shown: object[] = [];
    const server = await (await joinBus(name)).serve('/org/freedesktop/Notifications', {
      name,
      methods: {
        GetCapabilities: { out: { capabilities: 'as' }, handler: () => ['actions', 'body-markup'] },
        Notify: {
          in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', time: 'i' },
          out: { id: 'u' },
          // `push` returns the new length, which serves as the notice's id: 1 for the first and 2
          // for the second.
          handler: (notice) => shown.push(notice),
        },
      },
      signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
    });
    const { system } = startSystem();
    const [first, second] = [vi.fn(), vi.fn()];
    system.showNotice({ title: 'One', body: '<a href="x">R&D</a>', onClick: first });
    system.showNotice({ title: 'Two', body: '', onClick: second });
    // The server claims `body-markup`, so the text must arrive escaped to be displayed as it was
    // written.
    await expect
      .poll(() => shown)
      .toMatchObject([{ body: '&lt;a href="x"&gt;R&amp;D&lt;/a&gt;', actions: ['default', 'Open'] }, { title: 'Two' }]);
    await expect
      .poll(() => {
        // Sent anew on each poll, because the app may not yet know the id that `Notify` returned,
        // and would miss a single signal.
        server.signal('ActionInvoked', 2, 'default');
        return second;
      })
      .toHaveBeenCalled();
    expect(first).not.toHaveBeenCalled();

    // `dispose` has to wait for a notice that is still on its way; otherwise just two would have
    // arrived.
    system.showNotice({ title: 'Told while the app ends', body: '' });
    await system.dispose();
    expect(shown).toHaveLength(3);
  });

  test.each([
    ['org.gnome.Mutter.IdleMonitor', '/org/gnome/Mutter/IdleMonitor/Core', 'GetIdletime', 't'],
    ['org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver', 'GetSessionIdleTime', 'u'],
  ])('the idle time comes from %s', async (name, path, method, type) => {
    await startSessionBus();
    // 9,000,500 milliseconds are 9000.5 seconds, which must read as 9000: the half is dropped.
    const methods = { [method]: { out: { milliseconds: type }, handler: () => 9_000_500 } };
    await (await joinBus(name)).serve(path, { name, methods });
    const { power } = startSystem().system;
    // The read is synchronous, so before the first sample has arrived it gives 0.
    expect(power.idleSeconds()).toBe(0);
    await expect.poll(() => power.idleSeconds()).toBe(9000);
  });

  test('a file is shown in the file manager', async () => {
    await startSessionBus();
    const name = 'org.freedesktop.FileManager1';
    const handler = vi.fn((_request: object) => null);
    const methods = { ShowItems: { in: { addresses: 'as', startupId: 's' }, handler } };
    await (await joinBus(name)).serve('/org/freedesktop/FileManager1', { name, methods });
    // The blank becomes `%20` and the hash `%23`; left as it is, the hash would cut the name short
    // as a fragment.
    await startSystem().system.opener.showFile('/work/a #1.txt');
    expect(handler.mock.calls[0]?.[0]).toMatchObject({ addresses: ['file:///work/a%20%231.txt'] });
  });

  /** A session whose KWallet 5 is started by its own name only, and offers the Secret Service from then on. */
  async function startSessionOfKde(version: string, { isOff = false, sinceStart = 9900 }) {
    await startSessionBus();
    process.env.KDE_SESSION_VERSION = version;
    // Pinned, so that the outcome does not depend on how long the test process has been running.
    vi.spyOn(performance, 'now').mockReturnValue(sinceStart);
    // Being asked whether it is enabled is what starts this wallet. Switched off, it answers false
    // and no keyring appears.
    const wake = vi.fn(async () => !isOff && (await startKeyring()) !== undefined);
    const methods = { isEnabled: { out: { enabled: 'b' }, handler: wake } };
    await (await joinBus('org.kde.kwalletd5')).serve('/modules/kwalletd5', { name: 'org.kde.KWallet', methods });
    return { wake, ...startSystem() };
  }

  // No other test can reach a keyring: the library keeps to the first bus that its process has used.
  test.skipIf(lacksPrograms('gnome-keyring-daemon'))(
    'a keyring that starts after the app is found, and on KDE the app starts it',
    async () => {
      // With an empty version the session does not count as KDE, so the wallet must be left alone.
      const { system, wake } = await startSessionOfKde('', {});
      const storage = system.protectedStorage;
      expect(await storage.isAvailable()).toBe(false);
      expect(wake).not.toHaveBeenCalled();
      // The same system is used on, which shows that the version and the missing keyring are
      // looked at again.
      process.env.KDE_SESSION_VERSION = '5';
      // Two requests at once must share one start of the wallet. Equal texts still give different
      // bytes, so encrypted values cannot be compared to find equal secrets.
      const [one, other] = await Promise.all([storage.encrypt('secret'), storage.encrypt('secret')]);
      expect(one).not.toEqual(other);
      expect([await storage.decrypt(one), await storage.decrypt(other)]).toEqual(['secret', 'secret']);
      expect(wake).toHaveBeenCalledOnce();
    },
  );

  // In none of these cases does a usable keyring appear. The third one merely takes the keyring's
  // bus name and serves nothing under it, which is enough to keep KWallet from being started.
  test.each([
    { occasion: 'where it is switched off, and not again', isOff: true, wakes: 1 },
    { occasion: 'in the session of another version', version: '6', wakes: 0 },
    {
      occasion: 'while another keyring starts',
      sinceStart: 0,
      // By then the app has seen that there is none yet.
      meanwhile: () => setTimeout(300).then(() => joinBus('org.freedesktop.secrets')),
      wakes: 0,
    },
    {
      occasion: 'by an app that quits',
      sinceStart: 0,
      meanwhile: (system: DesktopSystem) => system.stopAsking(),
      wakes: 0,
    },
  ])('KWallet is started $wakes times $occasion', async ({ version = '5', meanwhile, wakes, ...session }) => {
    const { system, wake, log } = await startSessionOfKde(version, session);
    // Not awaited yet, so that `meanwhile` happens while the app is still looking for a keyring.
    const answer = system.protectedStorage.isAvailable();
    await meanwhile?.(system);
    // The second question comes after the first was answered, and must not start the wallet again.
    expect([await answer, await system.protectedStorage.isAvailable()]).toEqual([false, false]);
    await expect.poll(() => log).not.toEqual([]);
    expect(wake).toHaveBeenCalledTimes(wakes);
  });
});

describe('the opener', () => {
  test("opens web and mail addresses only, the service's through the stand-in", async () => {
    const opened = standInProgram('xdg-open');
    const { opener } = startSystem().system;
    // `--help` would reach the program as an option. The last address shows that the `cursor:`
    // scheme alone is not enough, since the plugins address below is accepted.
    for (const address of ['file:///etc/passwd', 'ssh://host', '--help', 'cursor://command/another']) {
      await expect(opener.openAddress(address)).rejects.toThrow('Only web and mail addresses');
    }
    // Undefined means that the program was never run, not merely that it was run without
    // arguments.
    expect(opened()).toBeUndefined();
    await opener.openAddress('mailto:support@vextal.example');
    await expect.poll(opened).toEqual(['mailto:support@vextal.example']);
    await opener.openAddress(buildSettings.cursorPluginsUrl);
    await expect.poll(opened).toEqual([buildSettings.cursorPluginsUrl]);

    writeFiles(homedir(), { ca: '', line: JSON.stringify({ port: 4123, ca: join(homedir(), 'ca') }) });
    // Set after the system has started, so it must be read when an address is opened.
    process.env.VEXTAL_STAND_IN = join(homedir(), 'line');
    await opener.openAddress('https://auth.vextal.example/activate?code=1');
    // The origin is replaced by the local port from the file, while path and query are kept.
    await expect.poll(opened).toEqual(['http://127.0.0.1:4123/activate?code=1']);
  });

  test('starts programs that do not take themselves for the app', async () => {
    // Written under another name and then moved, so that the file is complete as soon as it
    // exists.
    standInProgram('xdg-open', 'env > "$HOME/env.part" && mv "$HOME/env.part" "$HOME/env"');
    setOwnVariables('1.0.0');
    vi.stubEnv('MALLOC_ARENA_MAX', '1');
    await startSystem().system.opener.openAddress(buildSettings.siteUrl);
    await expect.poll(() => existsSync(join(homedir(), 'env'))).toBe(true);
    const env = readFileSync(join(homedir(), 'env'), 'utf8');
    // Shows that the environment was passed on with some names removed, rather than emptied.
    expect(env).toContain('\nHOME=');
    expect(env).not.toMatch(/^(VEXTAL|MALLOC)_/m);
  });

  test('names the program that is missing for an address', async () => {
    const { opener } = startSystem().system;
    // The exit code is the same for each address, so the differing messages must come from the
    // kind of address.
    standInProgram('xdg-open', 'exit 3');
    const refusals = [buildSettings.siteUrl, buildSettings.supportMailUrl, buildSettings.cursorPluginsUrl].map(
      (address) => opener.openAddress(address).catch((error: Error) => error.message),
    );
    const { noWebBrowser, noMailProgram, noCursor } = desktopFailures;
    expect(await Promise.all(refusals)).toEqual([noWebBrowser, noMailProgram, noCursor]);
  });

  test('says what went wrong, and shows the folder where no file manager answers', async () => {
    const { opener } = startSystem().system;
    const opened = standInProgram('xdg-open');
    // `openFile` resolves to the reason as text, whereas `moveToTrash` below rejects.
    expect(await opener.openFile(join(homedir(), 'missing'))).toContain('ENOENT');
    // No session bus was started here, so no file manager answers and the file's folder is opened
    // instead.
    await opener.showFile('/work/notes.txt');
    await expect.poll(opened).toEqual(['/work']);

    // No programs are found from here on. The home folder itself exists, so the failure is about
    // the missing program and not the path.
    process.env.PATH = homedir();
    expect(await opener.openFile(homedir())).toBe(
      'Install xdg-utils to open links, files and folders, then try again.',
    );
    await expect(opener.moveToTrash(homedir())).rejects.toThrow('could not be moved to the trash');
  });
});
