/*
 * Checks the Linux tray over a session bus, from the side of a panel: TrayHost reads the icon and
 * menu, calls the menu's methods and collects announcements, while the test changes the tray
 * through its own methods. Most tests get bus, host and tray from setUp; the one about a late
 * panel starts its hosts itself, after the tray.
 */
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { describe, expect, test, vi } from 'vitest';
import type { MenuItem, TrayImage } from '../desktop-platform.ts';
import { lacksPrograms, startSessionBus, startSystem } from '../testing/private-session.ts';
import { TrayHost } from '../testing/tray-host.ts';

const image = (blue = 1): TrayImage => [
  { width: 1, height: 1, scaleFactor: 1, pixels: Uint8Array.of(blue, 2, 3, 4) },
  { width: 2, height: 1, scaleFactor: 2, pixels: Uint8Array.of(5, 6, 7, 8, 9, 10, 11, 12) },
];

async function setUp() {
  const bus = await startSessionBus();
  // The host comes before the tray, so that the tray finds a panel at its first try.
  const host = await TrayHost.start();
  const { system, log } = startSystem();
  const onClick = vi.fn();
  const tray = await system.openTray({ image: image(), toolTip: 'Starting', onClick });
  return { bus, host, tray, onClick, log };
}

describe.skipIf(lacksPrograms('dbus-daemon'))('the tray on a Linux panel', () => {
  test('shows its icon and menu, and clicks reach the app', async () => {
    const { host, tray, onClick, log } = await setUp();
    const clicked: string[] = [];
    const hears = (label: string) => ({ label, onClick: () => clicked.push(label) });
    // The first item has a handler but is disabled, so the click on it further down must add
    // nothing to the list.
    tray.setMenu([
      { ...hears('my_project'), enabled: false },
      { type: 'separator' },
      {
        type: 'submenu',
        label: 'Mode',
        items: [
          { type: 'radio', checked: true, ...hears('Normal') },
          { type: 'radio', checked: false, ...hears('Private') },
        ],
      },
      { type: 'separator' },
    ]);

    // Both sizes are offered, each pixel backwards: blue, green, red, alpha of 1, 2, 3, 4 is read
    // as 4, 3, 2, 1.
    expect(await host.readIcon()).toMatchObject({
      IconPixmap: [
        [1, 1, Buffer.of(4, 3, 2, 1)],
        [2, 1, Buffer.of(8, 7, 6, 5, 12, 11, 10, 9)],
      ],
      ToolTip: ['', [], 'Starting', ''],
      ItemIsMenu: false,
    });
    // A single underscore in a label would mark an access key, so the one in my_project has to
    // arrive doubled.
    const menu = await host.readMenu();
    expect(menu).toMatchObject([
      { label: 'my__project', enabled: false },
      { type: 'separator' },
      {
        label: 'Mode',
        'children-display': 'submenu',
        children: [
          { label: 'Normal', 'toggle-type': 'radio', 'toggle-state': 1 },
          { label: 'Private', 'toggle-type': 'radio', 'toggle-state': 0 },
        ],
      },
      { type: 'separator' },
    ]);
    // The two separators are alike in content, yet a panel must be able to tell them apart.
    expect(menu[1]!.id).not.toBe(menu[3]!.id);
    const [normal, privateMode] = menu[2]!.children;
    expect(await host.callMenu('GetProperty', 'is', normal!.id, 'toggle-state')).toBe(1);
    expect(await host.callMenu('GetGroupProperties', 'aias', [normal!.id], ['label'])).toEqual([
      [normal!.id, { label: 'Normal' }],
    ]);

    await host.clickItem(privateMode!);
    await host.clickItem(menu[0]!);
    // One event of each kind in a single call: hovering over Private must not run its handler a
    // second time, while the click on Normal counts.
    const events = [
      [privateMode!.id, 'hovered', ['i', 0], 0],
      [normal!.id, 'clicked', ['i', 0], 0],
    ];
    await host.callMenu('EventGroup', 'a(isvu)', events);
    await host.clickIcon();
    expect(clicked).toEqual(['Private', 'Normal']);
    expect(onClick).toHaveBeenCalledOnce();
    expect(log).toEqual([]);

    tray.destroy();
    await expect.poll(() => host.hasIcon()).toBe(false);
  });

  test('announces only what has changed', async () => {
    const { host, tray } = await setUp();
    // Reading first makes sure that the icon is served; a change made earlier would be stored
    // without a signal.
    await host.readIcon();
    // The first round changes everything. The other two pass fresh but equal values, and a new
    // onClick function alone must not count as a change.
    for (let round = 0; round < 3; round++) {
      tray.setImage(image(9));
      tray.setToolTip('Ready');
      tray.setTitle('2');
      tray.setMenu([{ label: 'Open', onClick: () => {} }]);
    }
    expect(await host.readIcon()).toMatchObject({ ToolTip: ['', [], 'Ready', ''], XAyatanaLabel: '2' });
    expect(host.announcements).toEqual(['NewIcon', 'NewToolTip', 'XAyatanaNewLabel', 'LayoutUpdated']);
  });

  test('announces a submenu as the menu above it opens, once each time that this was read without it', async () => {
    const { host, tray } = await setUp();
    tray.setMenu([{ type: 'submenu', label: 'Mode', items: [{ label: 'Normal' }] }, { label: 'Quit' }]);
    const [mode] = await host.readMenu();
    // Emptied so that the lists below hold just what the opening of menus causes.
    host.announcedMenus.length = 0;
    const open = (id: number) => host.callMenu('AboutToShow', 'i', id);
    await open(0);
    expect(host.announcedMenus, 'to a panel that has read all levels').toEqual([]);

    // A depth of 1 gives the items of the menu asked for, but not those inside Mode.
    const readOneLevel = (id: number) => host.callMenu('GetLayout', 'iias', id, 1, []);
    await readOneLevel(0);
    // The root was read without the items of Mode, so its opening announces Mode. Once those are
    // read, opening either menu adds nothing.
    await open(0);
    await readOneLevel(mode!.id);
    for (const id of [mode!.id, 0]) await open(id);
    expect(host.announcedMenus).toEqual([mode!.id]);
    // Another shallow read leaves Mode without its items again, so a second announcement is due.
    await readOneLevel(0);
    await host.callMenu('AboutToShowGroup', 'ai', [0, mode!.id]);
    expect(host.announcedMenus).toEqual([mode!.id, mode!.id]);
  });

  test('a click in a menu that has changed since it opened reaches the item that was seen, or none', async () => {
    const { host, tray } = await setUp();
    const clicked: string[] = [];
    const item = (label: string, menu: string): MenuItem => ({
      label,
      onClick: () => clicked.push(`${menu} ${label}`),
    });
    tray.setMenu([item('Update', 'old'), item('Open', 'old')]);
    const seen = await host.readMenu();
    // Open moves from second place to first, and Update goes away. Clicks matched by place would
    // run Open and Quit; what counts is the item seen, with its newest handler.
    tray.setMenu([item('Open', 'new'), item('Quit', 'new')]);
    for (const shown of seen) await host.clickItem(shown);
    expect(clicked).toEqual(['new Open']);
  });

  test('appears when the panel starts after the app, and again when it restarts', async () => {
    await startSessionBus();
    const { system, log } = startSystem();
    const tray = await system.openTray({ image: image(), toolTip: 'Starting' });
    await expect.poll(() => log).toEqual([expect.stringContaining('tray unavailable')]);
    for (const toolTip of ['first panel', 'second panel']) {
      expect(tray.problem()).toBe(desktopFailures.noTray);
      // Set while there is no panel, the text must still be what the next one reads, from the same
      // tray.
      tray.setToolTip(toolTip);
      const host = await TrayHost.start();
      expect(await host.readIcon()).toMatchObject({ ToolTip: ['', [], toolTip, ''] });
      expect(tray.problem()).toBeUndefined();
      await host.stop();
      await expect.poll(() => tray.problem()).toBeDefined();
    }
  });

  test('outlives its bus', async () => {
    const { bus, host, tray } = await setUp();
    await host.readIcon();
    await bus.stop();
    await expect(host.readIcon()).rejects.toThrow();
    expect(() => tray.setToolTip('Ready')).not.toThrow();
  });
});
