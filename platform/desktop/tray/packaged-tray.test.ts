import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import { PassThrough } from 'node:stream';
import { inflateSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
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
  tray.setMenu([modes(false)]);
  await expect
    .poll(() => helpers[0]?.heard)
    .toMatchObject([{ tooltip: 'Starting', items: [{ items: [{ __id: 2 }] }] }]);
  const { heard, stdout } = helpers[0]!;
  const png = Buffer.from(String(heard[0]!.icon), 'base64');
  const firstRow = inflateSync(png.subarray(png.indexOf('IDAT') + 4)).subarray(1, 9);
  expect([...firstRow]).toEqual([3, 2, 1, 4, 7, 6, 5, 8]);

  tray.setImage(image);
  tray.setMenu([modes(true)]);
  await expect.poll(() => heard.slice(1)).toMatchObject([{ type: 'update-item', item: { __id: 2, checked: true } }]);
  stdout.write('{"type":"clicked","__id":2}\n');
  await expect.poll(() => onClick).toHaveBeenCalledOnce();

  tray.setMenu([{ label: 'Open' }, modes(true)]);
  await expect.poll(() => helpers[1]?.heard).toMatchObject([{ items: [{ title: 'Open' }, { title: 'Mode' }] }]);
  tray.destroy();
  await expect.poll(() => helpers.map((helper) => helper.heard.at(-1))).toEqual([{ type: 'exit' }, { type: 'exit' }]);
});
