/*
 * Checks PackagedTray by the lines of JSON that pass between it and its helper. The first test
 * plays the helper itself over in-memory streams, so it can read each message and send clicks
 * back; the other two use MacMenuBar, whose state shows what came of the messages. Updates run in
 * a queue, so results are polled for, not read straight after a call.
 */
import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import { PassThrough } from 'node:stream';
import { inflateSync } from 'node:zlib';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { expect, test, vi } from 'vitest';
import { MacMenuBar } from '../testing/mac-menu-bar.ts';
import { PackagedTray, type TrayHelper } from './packaged-tray.ts';

const image = [{ width: 2, height: 1, scaleFactor: 1, pixels: Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8) }];

test('the helper is told only of changes, is started anew for another shape of menu, and reports clicks', async () => {
  const helpers: { heard: Record<string, unknown>[]; stdout: PassThrough }[] = [];
  const startHelper = async () => {
    const [stdin, stdout, heard] = [new PassThrough(), new PassThrough(), [] as Record<string, unknown>[]];
    createInterface(stdin).on('line', (line) => heard.push(JSON.parse(line)));
    helpers.push({ heard, stdout });
    stdout.write('{"type":"ready"}\n');
    return Object.assign(new EventEmitter(), { stdin, stdout }) as unknown as TrayHelper;
  };
  const onClick = vi.fn();
  const modes = (checked: boolean) =>
    ({ type: 'submenu', label: 'Mode', items: [{ type: 'radio', label: 'Private', checked, onClick }] }) as const;
  const tray = new PackagedTray({ image, toolTip: 'Starting' }, startHelper, () => {});
  // Set before the helper has said that it is ready, so the first message already carries the
  // menu. Mode takes id 1 before its children are numbered, which leaves 2 for Private.
  tray.setMenu([modes(false)]);
  await expect
    .poll(() => helpers[0]?.heard)
    .toMatchObject([{ tooltip: 'Starting', items: [{ items: [{ __id: 2 }] }] }]);
  const { heard, stdout } = helpers[0]!;
  const png = Buffer.from(String(heard[0]!.icon), 'base64');
  // The compressed rows follow the four letters of IDAT. Byte 0 is the row's filter and the next
  // eight are both pixels: a 2 by 1 picture on a square of 2 starts in row (2 - 1) >> 1 = 0.
  const firstRow = inflateSync(png.subarray(png.indexOf('IDAT') + 4)).subarray(1, 9);
  expect([...firstRow]).toEqual([3, 2, 1, 4, 7, 6, 5, 8]);

  // An equal image gives an equal look, so nothing is sent for it; the ticked item is the one
  // difference.
  tray.setImage(image);
  tray.setMenu([modes(true)]);
  await expect.poll(() => heard.slice(1)).toMatchObject([{ type: 'update-item', item: { __id: 2, checked: true } }]);
  stdout.write('{"type":"clicked","__id":2}\n');
  await expect.poll(() => onClick).toHaveBeenCalledOnce();

  // One more item changes the shape from [[false]] to [false, [false]], so the first helper is
  // told to exit and a second gets the whole menu.
  tray.setMenu([{ label: 'Open' }, modes(true)]);
  await expect.poll(() => helpers[1]?.heard).toMatchObject([{ items: [{ title: 'Open' }, { title: 'Mode' }] }]);
  tray.destroy();
  await expect.poll(() => helpers.map((helper) => helper.heard.at(-1))).toEqual([{ type: 'exit' }, { type: 'exit' }]);
});

test('says that there is no icon while the helper does not start, or has ended by itself', async () => {
  const menuBars: MacMenuBar[] = [];
  const startHelper = vi.fn(async () => {
    menuBars.push(new MacMenuBar());
    return menuBars.at(-1)!.helper;
  });
  // This start fails before a MacMenuBar is made, so menuBars[0] belongs to the second start.
  startHelper.mockRejectedValueOnce(new Error('Bad CPU type'));
  const log = vi.fn();
  const tray = new PackagedTray({ image, toolTip: 'Starting' }, startHelper, log);
  tray.setTitle('1 running');
  await expect.poll(() => tray.problem()).toBe(desktopFailures.trayFails);
  expect(log).toHaveBeenCalledExactlyOnceWith('tray unavailable: Bad CPU type');
  tray.setToolTip('Ready');
  await expect.poll(() => tray.problem()).toBeUndefined();

  // As when the script meets something that this Mac does not know.
  menuBars[0]!.helper.stdin.write('{}\n');
  // The closing of the helper sets the failure and forgets what was shown, so the next call starts
  // a fresh helper although its text is the same.
  await expect.poll(() => tray.problem()).toBe(desktopFailures.trayFails);
  tray.setToolTip('Ready');
  await expect.poll(() => tray.problem()).toBeUndefined();
});

test('the script of the Mac shows the icon and its menu, follows changes, reports clicks and ends with the app', async () => {
  const menuBar = new MacMenuBar();
  const [onClick, ended] = [vi.fn(), vi.fn()];
  menuBar.helper.on('close', ended);
  const tray = new PackagedTray(
    { image, toolTip: 'Vextal — Étape' },
    async () => menuBar.helper,
    () => {},
  );
  const menu = (label: string, checked: boolean) =>
    [
      { label, onClick },
      { type: 'separator' },
      {
        type: 'submenu',
        label: 'Mode',
        items: [
          { type: 'radio', label: 'Private', checked },
          { label: 'Off', enabled: false },
        ],
      },
    ] as const;
  tray.setMenu(menu('Open…', false));
  await expect.poll(() => menuBar.titles()).toEqual(['Open…', '-', ['Mode', 'Private', 'Off']]);
  expect(menuBar.statusItem.button).toMatchObject({
    toolTip: 'Vextal — Étape',
    image: expect.stringMatching(/^iVBOR/),
  });

  // A title goes out as update-menu with an empty item list, which must not empty the menu that is
  // shown.
  tray.setTitle('1 running');
  tray.setMenu(menu('Open it…', true));
  await expect.poll(() => menuBar.item('Private')).toMatchObject({ state: 1, enabled: true });
  expect(menuBar.statusItem.button).toMatchObject({ title: '1 running' });
  expect(menuBar.item('Off')).toMatchObject({ enabled: false });
  menuBar.click('Open it…');
  await expect.poll(() => onClick).toHaveBeenCalledOnce();

  tray.destroy();
  await expect.poll(() => ended).toHaveBeenCalledOnce();
  // No exit message is sent here: the script has to end by itself once its input closes.
  const ofKilledApp = new MacMenuBar().helper.on('close', ended);
  ofKilledApp.stdin.end();
  await expect.poll(() => ended).toHaveBeenCalledTimes(2);
});
