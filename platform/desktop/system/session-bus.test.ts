/*
 * Checks against a real bus daemon when an app is told that its desktop session has ended.
 * Managers join the bus under well-known names and leave it, while apps watch through their own
 * `SessionBus`. Two clocks are in play: the restart delay runs on fake timers, but bus traffic is
 * real, so a round trip on an app's connection has to follow each step before its count is read.
 */
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { joinBus, lacksPrograms, startSessionBus } from '../testing/private-session.ts';
import { busDaemon, SessionBus } from './session-bus.ts';

const XFCE = 'org.xfce.SessionManager';

/** An app on the desktop of these variables. `told` is how often it has heard of its session's end. */
async function startApp(variables: NodeJS.ProcessEnv) {
  Object.assign(process.env, { XDG_CURRENT_DESKTOP: '', WAYLAND_DISPLAY: '', ...variables });
  const onSessionEnd = vi.fn();
  const bus = new SessionBus(() => {}, onSessionEnd);
  onTestFinished(() => bus.dispose());
  /** Whatever the bus has sent before this answer has been heard. */
  const sees = (name: string) => bus.call<boolean>(busDaemon, 'NameHasOwner', 's', name);
  // The first call opens the connection, which then subscribes to its managers' names. The second
  // answer comes after those subscriptions have reached the bus.
  await sees(XFCE);
  await sees(XFCE);
  return { sees, told: () => onSessionEnd.mock.calls.length };
}

type App = Awaited<ReturnType<typeof startApp>>;

async function leave(manager: SessionBus, name: string, ...apps: App[]): Promise<void> {
  await manager.dispose();
  // Once an app sees the name without an owner, it has also heard the signal that starts its
  // restart delay.
  for (const app of apps) await expect.poll(() => app.sees(name)).toBe(false);
}

describe.skipIf(lacksPrograms('dbus-daemon'))('the end of a desktop session', () => {
  beforeEach(() => {
    // Faking more than these two could stall the socket traffic that the tests wait for.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  });

  test('is told by its own manager, while another session of the same person goes on', async () => {
    await startSessionBus();
    const ends = [
      ['org.kde.ksmserver', { XDG_CURRENT_DESKTOP: 'KDE' }],
      ['org.kde.KWinWrapper', { XDG_CURRENT_DESKTOP: 'KDE', WAYLAND_DISPLAY: 'wayland-0' }],
      [XFCE, { XDG_CURRENT_DESKTOP: 'XFCE' }],
      ['org.lxqt.session', { XDG_CURRENT_DESKTOP: 'LXQt' }],
      // Where nothing names the desktop, the last manager may be its own.
      ['org.gnome.SessionManager', { XDG_CURRENT_DESKTOP: 'Budgie:GNOME' }, {}],
      [undefined, { XDG_CURRENT_DESKTOP: 'sway' }],
    ] as const;
    const managers = await Promise.all(ends.map(([name]) => joinBus(...(name ? [name] : []))));
    const apps: { end: number; app: App }[] = [];
    // One at a time, because each app reads its desktop from the shared `process.env` while it
    // connects.
    for (const [end, [, ...desktops]] of ends.entries()) {
      for (const variables of desktops) apps.push({ end, app: await startApp(variables) });
    }
    for (const [index, [name = '']] of ends.slice(0, -1).entries()) {
      await leave(managers[index]!, name, ...apps.map(({ app }) => app));
      // Passes the restart delay of 2000, after which an app asks the bus whether a manager of its
      // own is left.
      vi.advanceTimersByTime(3000);
      await Promise.all(apps.map(({ app }) => app.sees(name)));
      // After the third manager has left, at index 2, the counts are 1, 1, 1, 0, 0, 0, 0. The last
      // app, on sway, watches no manager and stays at 0.
      expect(
        apps.map(({ app }) => app.told()),
        name,
      ).toEqual(apps.map(({ end }) => Number(end <= index)));
    }
  });

  test('is not told while its manager or its bus restarts, nor where there was no bus', async () => {
    const folder = temporaryFolder();
    process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${folder}/bus`;
    const early = vi.fn();
    await expect(new SessionBus(() => {}, early).call(busDaemon, 'GetId')).rejects.toThrow();
    const daemon = await startSessionBus(folder);
    const manager = await joinBus(XFCE);
    const app = await startApp({ XDG_CURRENT_DESKTOP: 'XFCE' });
    await leave(manager, XFCE, app);
    // Still within the delay of 2000, so the manager is back before the app asks for it.
    vi.advanceTimersByTime(1000);
    await joinBus(XFCE);
    vi.advanceTimersByTime(3000);
    expect([await app.sees(XFCE), app.told()]).toEqual([true, 0]);

    await daemon.stop();
    await expect(app.sees(XFCE)).rejects.toThrow();
    vi.advanceTimersByTime(1000);
    const nextDaemon = await startSessionBus(folder);
    const nextManager = await joinBus(XFCE);
    vi.advanceTimersByTime(3000);
    // The delay has passed and the app reconnects over a real socket, hence the polling. The call
    // after it lets the new subscriptions settle, as in `startApp`.
    await expect.poll(() => app.sees(XFCE)).toBe(true);
    await app.sees(XFCE);
    await leave(nextManager, XFCE, app);
    expect(app.told()).toBe(0);
    vi.advanceTimersByTime(3000);
    await app.sees(XFCE);
    expect(app.told()).toBe(1);

    await nextDaemon.stop();
    await expect(app.sees(XFCE)).rejects.toThrow();
    // This time no daemon returns, so the attempt to reconnect fails and counts as the second end.
    vi.advanceTimersByTime(3000);
    await expect.poll(() => app.told()).toBe(2);
    expect(early).not.toHaveBeenCalled();
  });
});
