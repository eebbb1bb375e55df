import { recordingModules } from '@tarrowind/core/control-room/testing/recording-modules.ts';
import { startEngine } from '@tarrowind/core/control-room/testing/start-engine.ts';
import type { EngineStartOptions } from '@tarrowind/core/engine/start-options.ts';
import type { MenuItem, Tray, TrayOptions } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { lacksPrograms, startSessionBus, startSystem } from '@tarrowind/platform/desktop/testing/private-session.ts';
import { TrayHost } from '@tarrowind/platform/desktop/testing/tray-host.ts';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { canFly, runOnFlight } from '@tarrowind/shared/testing/flight.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import { TrayController } from './controller.ts';
import { integration, privacy } from './testing/records.ts';

/**
 * The tooltips are compared as whole strings, so the order of their parts counts: the state first,
 * then a mode if one is on, then the agents.
 */
const READY = 'Vextal Tarrowind — Ready · Agents: Idle';
const PRIVATE = 'Vextal Tarrowind — Ready · Private mode on · Agents: Idle';
const UNAVAILABLE = 'Vextal Tarrowind — Status unavailable · Agents: Idle';
const SIGNED_OUT = 'Vextal Tarrowind — Sign-in or sync attention needed · Agents: Idle';

const shellActions = () => ({
  openOnboarding: vi.fn(),
  openManager: vi.fn(),
  openRemember: vi.fn(),
  refreshMode: vi.fn(),
  quit: vi.fn(),
});

async function signedInEngine(options?: EngineStartOptions) {
  const standIn = await startStandIn();
  await standIn.signIn();
  const running = await startEngine(recordingModules().modules, options);
  // An inventory ends with a refresh of its own, which only some tests are about.
  const inspect = vi.spyOn(running.engine.integrations, 'inspectIntegrations').mockReturnValue(new Promise(() => {}));
  return { standIn, inspect, ...running };
}

/** A tray that only keeps what it is given. */
class KeptTray implements Tray {
  /**
   * The full history is kept, not just the latest text, so a test can prove that a state was never
   * shown, even briefly.
   */
  readonly toolTips: string[] = [];
  items: MenuItem[] = [];
  destroyed = false;

  setImage() {}
  setTitle() {}
  setToolTip(text: string) {
    this.toolTips.push(text);
  }
  setMenu(items: readonly MenuItem[]) {
    // Submenus are flattened behind their parent, so labels() and click() reach the modes without
    // knowing where they sit.
    this.items = items.flatMap((item) => (item.type === 'submenu' ? [item, ...item.items] : [item]));
  }
  problem() {
    return undefined;
  }
  destroy() {
    this.destroyed = true;
  }

  /**
   * Arrow properties keep their `this`, which lets tests hand tray.toolTip and tray.labels
   * straight to expect.poll.
   */
  toolTip = () => this.toolTips.at(-1);
  labels = () => this.items.flatMap((item) => ('label' in item ? [item.label] : []));

  /**
   * Matches by the beginning of the label, because the rest can change with the state. The first
   * match wins, and a label that is not there makes the test throw.
   */
  click(start: string) {
    const item = this.items.find((item) => 'label' in item && item.label.startsWith(start));
    (item as { onClick(): void }).onClick();
  }
}

async function setUp(options?: EngineStartOptions) {
  const running = await signedInEngine(options);
  const tray = new KeptTray();
  // The opening tooltip is recorded as well, so it is the first entry of toolTips in each test
  // that uses this setup.
  const openTray = async ({ toolTip }: TrayOptions) => {
    tray.setToolTip(toolTip);
    return tray;
  };
  const noBrowser = new Failure(desktopFailures.noWebBrowser, 'No browser.');
  // Opening an address fails by design, which keeps a real browser out of the tests and gives them
  // a failure to look for.
  const opener = { ...startSystem().system.opener, openAddress: () => Promise.reject(noBrowser) };
  // The engine is already running, so intervals it began earlier are not counted by getTimerCount.
  // setTimeout stays real here, and the date stands still until a test moves it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: Date.now() });
  const showNotice = vi.fn();
  const actions = shellActions();
  const controller = new TrayController(running.engine, actions, { openTray, opener, showNotice });
  onTestFinished(() => controller.stop());
  return { ...running, tray, actions, controller, showNotice };
}

test('starts gray, follows the engine by one timer while there is no agent, and leaves none behind', async () => {
  const { engine, tray, controller } = await setUp();
  await controller.start();
  expect(tray.toolTips).toEqual(['Vextal Tarrowind — Starting', READY]);
  expect(tray.labels()).toEqual(expect.arrayContaining(['Integrations: checking…', 'Remember something…']));
  // One interval is the whole count while no native agent is enabled.
  expect(vi.getTimerCount()).toBe(1);

  await engine.account.signOut();
  // Nobody tells the controller about the sign-out; the interval has to notice it within these 15
  // seconds.
  vi.advanceTimersByTime(15_000);
  await expect.poll(tray.toolTip).toBe(SIGNED_OUT);
  controller.stop();
  expect([tray.destroyed, vi.getTimerCount()]).toEqual([true, 0]);
});

test('the first menu comes before a mode that is long in coming, and nothing tells meanwhile that none is on', async () => {
  const { engine, tray, controller } = await setUp();
  const mode = Promise.withResolvers<PrivateModeState>();
  vi.spyOn(engine.privateMode, 'getPrivateMode').mockReturnValue(mode.promise);
  vi.spyOn(engine.nativeMemory, 'signedInAccountIsFeryl').mockResolvedValue(false);
  // Puts setTimeout under the test's control too, so a wait for the mode can end only when
  // labelsLater moves the clock. Polling by Vitest itself goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const started = controller.start();
  // Each poll moves the clock by a second, since the test cannot tell when the controller begins
  // to wait.
  const labelsLater = () => {
    vi.advanceTimersByTime(1000);
    return tray.labels();
  };
  await expect.poll(labelsLater).toContain('Remember something…');
  expect(tray.labels().join()).not.toContain('Mode:');
  mode.resolve(privacy({ until: 'infinity', level: 'private' }));
  await started;
  expect(tray.labels()).toContain('Mode: Private');
  const starting = 'Vextal Tarrowind — Starting';
  // The middle tooltip still says "Starting". READY there would have claimed that no mode is on
  // before that was known.
  expect(tray.toolTips).toEqual([starting, `${starting} · Agents: Idle`, PRIVATE]);
});

test('a refresh asks a service in trouble for the mode once, and whoever else asks still gets the repeats', async () => {
  const { standIn, engine, controller } = await setUp();
  // Two faults are laid out. The start uses up one with its single request. The direct call then
  // meets the second and must ask again to succeed.
  await standIn.fault({ path: '/account/private-mode', status: 503, times: 2 });
  await controller.start();
  expect(await standIn.requests({ path: '/account/private-mode' })).toHaveLength(1);
  expect(await engine.privateMode.getPrivateMode()).toMatchObject({ signedIn: true });
});

test('a failed status read shows red, over the last menu if there is one, until the next good read', async () => {
  const { engine, tray, controller } = await setUp();
  const read = vi.spyOn(engine.status, 'buildStatus').mockRejectedValueOnce(new Error('broken'));
  await controller.start();
  // With no earlier menu to keep, a menu of five items is still built, so the tray is usable after
  // a failed first read.
  expect([tray.toolTip(), tray.items.length]).toEqual([UNAVAILABLE, 5]);
  await controller.refresh();
  expect(tray.toolTip()).toBe(READY);
  const healthy = tray.labels();

  read.mockRejectedValueOnce(new Error('broken'));
  await controller.refresh();
  expect(tray.toolTip()).toBe(UNAVAILABLE);
  // The old menu stays as it was, with one line inserted at index 4 and nothing removed.
  expect(tray.labels()).toEqual(healthy.toSpliced(4, 0, 'Status unavailable'));
});

test('a click syncs; what fails goes to the log, and what the user can mend into a notice', async () => {
  const { standIn, engine, log, tray, controller, showNotice } = await setUp();
  await controller.start();
  const syncNow = vi.fn().mockRejectedValue(new Error('Offline.'));
  engine.services.workspaces.sync.syncNow = syncNow;
  // Private mode is now refused by the service, so the second click below fails for a reason the
  // user can be told.
  await standIn.update('accounts', standIn.demo.accountId, { private_allowed: false });
  // Three clicks fail in three ways: the sync reaches only the log, while the mode change and the
  // link reach both the log and a notice.
  for (const label of ['Sync:', 'Private for 1 hour', 'Email']) tray.click(label);
  await expect
    .poll(() => log.lines)
    .toEqual(
      expect.arrayContaining([
        'debug tray sync failed: Offline.',
        expect.stringContaining('debug private mode change failed: '),
        'debug opening from the tray failed: No browser.',
      ]),
    );
  expect(syncNow).toHaveBeenCalledExactlyOnceWith('tray');
  expect(showNotice.mock.calls.flat()).toEqual([
    { title: 'Vextal — Couldn’t open the link', body: desktopFailures.noWebBrowser },
    { title: 'Vextal — Private mode was not turned on', body: settingsFailures.privateModeLimited },
  ]);
  // The refused mode was not painted in advance, not even for a moment.
  expect(tray.toolTips).not.toContain(PRIVATE);
});

test('a change of mode that fails says so in a notice, and the manager reads the mode after each', async () => {
  const { standIn, tray, actions, controller, showNotice } = await setUp();
  await controller.start();
  tray.click('Read-only for 1 hour');
  await expect.poll(tray.toolTip).toContain('Read-only mode on');
  // With the service gone, both later changes fail for want of a connection and share one body
  // text under different titles.
  await standIn.stop();
  tray.click('Private for 1 hour');
  // Waiting for the first notice before the next click fixes the order in which the two are
  // compared.
  await expect.poll(() => showNotice).toHaveBeenCalled();
  tray.click('Normal');
  const body = 'Check your internet connection, then try again.';
  await expect
    .poll(() => showNotice.mock.calls.flat())
    .toEqual([
      { title: 'Vextal — Private mode was not turned on', body },
      { title: 'Vextal — Couldn’t switch back to normal', body },
    ]);
  // One successful and two failed changes make three calls, so the manager is told after failures
  // too.
  await expect.poll(() => actions.refreshMode).toHaveBeenCalledTimes(3);
});

test('shows what it is told, the agent’s work and the last memory sync', async () => {
  const { engine, tray, controller } = await setUp({ enableNativeAgent: true });
  const activity = { running: 0, waiting: 0 };
  let summary: string | null = null;
  // The mock returns the same object each time, so changing its fields below changes what the
  // controller sees at its next look.
  vi.spyOn(engine.nativeAgent, 'nativeAgentActivity').mockImplementation(() => activity);
  vi.spyOn(engine.nativeMemory, 'signedInAccountIsFeryl').mockResolvedValue(true);
  engine.services.memory.ferylCoordinator!.traySummary = () => summary;
  await controller.start();
  expect(tray.labels()).toContain('Vextal Feryl · not synced yet');

  vi.advanceTimersByTime(500);
  // The two entries are the opening text and the first paint. Half a second without a change in
  // activity adds none.
  expect(tray.toolTips).toHaveLength(2);
  activity.waiting = 1;
  vi.advanceTimersByTime(500);
  // Checked without polling: the tick itself must repaint the menu once a task is waiting.
  expect(tray.labels()).toContain('1 task needs approval…');

  summary = 'Synced';
  // The new summary is not announced by the engine mock, so this call is what makes the controller
  // read it.
  controller.noteFerylReport();
  await expect.poll(tray.labels).toContain('Synced');
  controller.setAppUpdateState({ phase: 'available', availableVersion: '2.0.0' } as AppUpdateState);
  await expect.poll(tray.labels).toContain('Tarrowind 2.0.0 available…');
  controller.setNativeMemoryState({ drift: { kind: 'managed-with-live-memory', dirs: ['a'] } } as NativeMemoryState);
  await expect.poll(tray.labels).toContain('Memory: 1 project not ingested…');
});

test('takes one inventory at a time, again after five minutes, and keeps its list when one fails', async () => {
  const first = Promise.withResolvers<IntegrationInspection[]>();
  const { log, tray, controller, inspect } = await setUp();
  // The first inventory stays open until the test resolves it, and each later one fails.
  inspect.mockReturnValueOnce(first.promise).mockRejectedValue(new Error('Busy.'));
  await controller.start();
  expect(tray.labels()).toContain('Integrations: checking…');
  // This request arrives while the first inventory is running and joins it, as the single call
  // counted further down shows.
  const joined = controller.refreshIntegrations();
  first.resolve([integration()]);
  await joined;
  expect(tray.labels()).toContain('Integrations: 1/1 ready…');

  // The date moves only by hand, so the limit can be tested exactly: 299,999 ms is one short of
  // five minutes and starts nothing, and the next millisecond does.
  vi.setSystemTime(Date.now() + 299_999);
  await controller.refresh();
  expect(inspect).toHaveBeenCalledOnce();
  vi.setSystemTime(Date.now() + 1);
  await controller.refresh();
  await expect.poll(() => log.lines).toContain('debug integration inventory failed: Busy.');
  await controller.refresh();
  // Still two calls after another refresh, so a failed inventory also starts a new five-minute
  // wait.
  expect(inspect).toHaveBeenCalledTimes(2);
  expect(tray.labels()).toContain('Integrations: 1/1 ready…');

  // Whoever asks for an inventory has changed something, or believes that something has changed.
  await controller.refreshIntegrations();
  // The first call is left out. The second came from the passing of time and is quiet; the third
  // was asked for and is not.
  expect(inspect.mock.calls.slice(1)).toEqual([[{ quietly: true }], [{ quietly: false }]]);
});

describe('a slow refresh', () => {
  // Starts the controller and holds its first refresh at the edition read. finish() lets that read
  // fail and returns the promise of the start, which must still resolve.
  async function startSlowly() {
    const edition = Promise.withResolvers<boolean>();
    const running = await setUp();
    const readEdition = vi.spyOn(running.engine.nativeMemory, 'signedInAccountIsFeryl');
    readEdition.mockReturnValue(edition.promise);
    const started = running.controller.start();
    await expect.poll(() => readEdition).toHaveBeenCalled();
    const finish = () => {
      edition.reject(new Error('Timed out.'));
      return started;
    };
    return { ...running, finish };
  }

  test('does not undo a later one', async () => {
    const { engine, tray, controller, finish } = await startSlowly();
    await engine.account.signOut();
    await controller.refresh();
    await finish();
    // The held refresh began while the user was signed in. Finishing last, it must not bring that
    // older state back.
    expect(tray.toolTip()).toBe(SIGNED_OUT);
  });

  test('paints nothing after a stop', async () => {
    const { tray, controller, finish } = await startSlowly();
    controller.stop();
    await finish();
    // The single tooltip is the one set on opening, and no interval may be created once the
    // controller has been stopped.
    expect([tray.toolTips.length, vi.getTimerCount()]).toEqual([1, 0]);
  });
});

test('a stop while the icon is being opened takes it away again', async () => {
  const { tray, controller } = await setUp();
  const started = controller.start();
  // Called before start() has received its tray, so the tray that arrives afterwards has to be
  // destroyed at once.
  controller.stop();
  await started;
  expect([tray.destroyed, vi.getTimerCount()]).toEqual([true, 0]);
});

test('a mode that ends beyond the reach of a timer does not set one off at once', async () => {
  const { standIn, tray, controller } = await setUp();
  // setTimeout holds its delay in a signed 32-bit number, about 24.8 days in milliseconds. A
  // longer delay overflows and fires almost immediately.
  await standIn.update('accounts', standIn.demo.accountId, { private_until: '2999-01-01T00:00:00.000Z' });
  await controller.start();
  // setTimeout is real in this test, so these five milliseconds give a wrongly set timer the
  // chance to fire and add a second tooltip.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(tray.toolTips.slice(1)).toEqual([PRIVATE]);
});

/**
 * Source text for a separate process, which is why its imports are absolute URLs. The controller
 * starts before land() and refreshes after it, so a time format remembered from the start would
 * show the old zone.
 */
const MODE_LINE = `
  import { TrayController } from '${new URL('controller.ts', import.meta.url)}';
  import { privacy, status } from '${new URL('testing/records.ts', import.meta.url)}';
  const chosenBefore = privacy({ until: '2999-01-01T12:00:00Z', level: 'private' });
  const engine = {
    services: { memory: {} },
    status: { buildStatus: async () => status() },
    privateMode: { getPrivateMode: async () => chosenBefore },
    nativeMemory: { signedInAccountIsFeryl: async () => false },
    integrations: { inspectIntegrations: async () => [] },
  };
  let menu;
  const tray = { setImage() {}, setTitle() {}, setToolTip() {}, setMenu: (items) => (menu = items), destroy() {} };
  const controller = new TrayController(engine, {}, { openTray: async () => tray });
  await controller.start();
  land();
  await controller.refresh();
  controller.stop();
  console.log(menu.find(({ type }) => type === 'submenu').label);`;

test.runIf(canFly)('after a flight the menu tells the end of a mode by the clock there', async () => {
  // Noon UTC on the first of January 2999, a Tuesday, reads 7:00 AM five hours behind UTC. The \s
  // also accepts the narrow no-break space that some ICU data puts before AM.
  expect(await runOnFlight(MODE_LINE)).toMatch(/^Mode: Private until Tue 7:00\sAM$/);
});

describe.skipIf(lacksPrograms('dbus-daemon'))('on a Linux panel', () => {
  async function startOnPanel() {
    const running = await signedInEngine();
    // The bus has to exist before the host and the controller, since both meet on it.
    await startSessionBus();
    const host = await TrayHost.start();
    const actions = shellActions();
    const controller = new TrayController(running.engine, actions, startSystem().system);
    onTestFinished(() => controller.stop());
    await controller.start();
    // A status notifier's ToolTip is a structure of icon name, icon data, title and text, so index
    // 2 is its title.
    const toolTip = async () => ((await host.readIcon()).ToolTip as string[])[2];
    const image = async () => (await host.readIcon()).IconPixmap;
    return { ...running, host, actions, controller, toolTip, image };
  }

  test('a click on a mode reaches the service, and one on the icon opens the manager', async () => {
    const { standIn, host, actions, controller, toolTip } = await startOnPanel();
    // The modes are found as children of the top-level entries. The menu is read again for each
    // choice, so that a click uses the items of the current menu.
    const modes = async () => (await host.readMenu()).flatMap(({ children }) => children);
    const choose = async (label: string) => host.clickItem((await modes()).find((item) => item.label === label)!);
    const account = async () => (await standIn.read('accounts', { id: standIn.demo.accountId }))[0];

    await choose('Private');
    await expect.poll(toolTip).toBe(PRIVATE);
    expect(await account()).toMatchObject({ private_until: 'infinity', private_level: 'private' });
    // Unchecked entries have a toggle state of 0 and are filtered out, so this also proves that
    // just one mode is marked.
    expect((await modes()).filter((item) => item['toggle-state'])).toMatchObject([{ label: 'Private' }]);
    await choose('Normal');
    await expect.poll(toolTip).toBe(READY);
    expect(await account()).toMatchObject({ private_until: null });

    await host.clickIcon();
    // No arguments may slip through from the click, because openManager would otherwise receive
    // them as its own.
    expect(actions.openManager).toHaveBeenCalledExactlyOnceWith();
    controller.stop();
    await expect.poll(() => host.hasIcon()).toBe(false);
  });

  test('the ring ends on time while the service is down', async () => {
    const { standIn, engine, controller, toolTip, image } = await startOnPanel();
    const withoutRing = await image();
    const private_until = new Date(Date.now() + 120_000).toISOString();
    await standIn.update('accounts', standIn.demo.accountId, { private_until });
    // Reads the mode past what the engine already holds, so that the end time is known before the
    // service stops.
    await engine.privateMode.getPrivateMode({ fresh: true });
    await controller.refresh();
    await standIn.stop();
    // The clock is set ten seconds before the end of the mode, and the refresh that follows has to
    // arm its timer on this fake clock from what is already known.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: Date.parse(private_until) - 10_000 });
    await controller.refresh();
    // From here on no read ever answers, so only the clock can end the ring.
    const read = vi.spyOn(engine.privateMode, 'getPrivateMode').mockReturnValue(new Promise(() => {}));

    // At 9,999 ms the mode has one millisecond left and the ring must still show. The next
    // millisecond reaches the end and removes it.
    vi.advanceTimersByTime(9999);
    expect(await toolTip()).toBe(PRIVATE);
    expect(await image()).not.toEqual(withoutRing);
    vi.advanceTimersByTime(1);
    expect(await toolTip()).toBe(READY);
    expect(await image()).toEqual(withoutRing);
    // The controller also asks for the mode again, but the ring went without waiting for that
    // answer.
    expect(read).toHaveBeenCalled();
  });
});
