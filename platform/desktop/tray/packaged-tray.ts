import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { DesktopLog, MenuItem, Tray, TrayImage, TrayOptions } from '../desktop-platform.ts';
import { clickHandlerOf } from './click-handler.ts';
import { toIco, toPng } from './icon-file.ts';

export type TrayHelper = ChildProcessByStdio<Writable, Readable, null>;

/** A menu item in the helper's words. */
interface HelperItem {
  __id: number;
  title: string;
  tooltip: '';
  enabled: boolean;
  checked: boolean;
  items?: HelperItem[];
}

interface Look {
  icon: string;
  title: string;
  tooltip: string;
}

const SEPARATOR = '<SEPARATOR>';

/** On Windows a program of the package systray2, and on macOS a script of ours: the package's program is for Intel alone. */
export async function startTrayHelper(): Promise<TrayHelper> {
  if (process.platform === 'darwin') {
    const script = join(import.meta.dirname, 'menu-bar-icon.js');
    // What goes wrong in the script is told where the app was started.
    return spawn('/usr/bin/osascript', ['-l', 'JavaScript', script], { stdio: ['pipe', 'pipe', 'inherit'] });
  }
  // The package's own launcher is passed by: it would prefer a program of that name in the working directory.
  const program = fileURLToPath(import.meta.resolve('systray2/traybin/tray_windows_release.exe'));
  return spawn(program, [], { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
}

/**
 * The tray icon of macOS and Windows, drawn by a helper program that speaks lines of JSON. The helper reports no click
 * on the icon itself, shows a radio item as a ticked one, and cannot add or remove items: for that it is started anew.
 */
export class PackagedTray implements Tray {
  readonly #startHelper: () => Promise<TrayHelper>;
  readonly #log: DesktopLog;
  readonly #updates = new SerialQueue();
  #look: Look;
  #items: HelperItem[] = [];
  #clickHandlers = new Map<unknown, (() => void) | undefined>();
  #shown: { helper: TrayHelper; look: Look; items: HelperItem[] } | undefined;
  #updateIsDue = false;
  #hasFailed = false;
  #destroyed = false;

  constructor(options: TrayOptions, startHelper: () => Promise<TrayHelper>, log: DesktopLog) {
    this.#startHelper = startHelper;
    this.#log = log;
    this.#look = { icon: encodeIcon(options.image), title: '', tooltip: options.toolTip };
    this.#update();
  }

  setImage(image: TrayImage): void {
    this.#changeLook({ icon: encodeIcon(image) });
  }

  setToolTip(tooltip: string): void {
    this.#changeLook({ tooltip });
  }

  setTitle(title: string): void {
    this.#changeLook({ title });
  }

  setMenu(items: readonly MenuItem[]): void {
    this.#clickHandlers = new Map();
    this.#items = items.map((item) => this.#translate(item));
    this.#update();
  }

  problem(): Sentence | undefined {
    return this.#hasFailed ? desktopFailures.trayFails : undefined;
  }

  destroy(): void {
    this.#destroyed = true;
    this.#endHelper();
    this.#update();
  }

  #changeLook(change: Partial<Look>): void {
    this.#look = { ...this.#look, ...change };
    this.#update();
  }

  #translate(item: MenuItem): HelperItem {
    const id = this.#clickHandlers.size + 1;
    this.#clickHandlers.set(id, clickHandlerOf(item));
    const plain = { __id: id, title: SEPARATOR, tooltip: '', enabled: true, checked: false } as const;
    if (item.type === 'separator') return plain;
    return {
      ...plain,
      title: process.platform === 'win32' ? item.label.replaceAll('&', '&&') : item.label,
      enabled: item.enabled ?? true,
      checked: item.type === 'radio' && item.checked,
      ...(item.type === 'submenu' && { items: item.items.map((child) => this.#translate(child)) }),
    };
  }

  /** Changes that come together are shown together, and start a helper that fails only once. */
  #update(): void {
    if (this.#updateIsDue) return;
    this.#updateIsDue = true;
    this.#updates
      .run(async () => {
        this.#updateIsDue = false;
        await this.#show();
        this.#hasFailed = false;
      })
      .catch((error) => this.#reportFailure(error));
  }

  #reportFailure(error: unknown): void {
    this.#hasFailed = true;
    this.#log(`tray unavailable: ${errorMessage(error)}`);
  }

  async #show(): Promise<void> {
    if (this.#destroyed) return this.#endHelper();
    if (!this.#shown || !isDeepStrictEqual(shapeOf(this.#shown.items), shapeOf(this.#items))) return this.#restart();
    const { helper, look, items } = this.#shown;
    if (!isDeepStrictEqual(look, this.#look)) send(helper, { type: 'update-menu', menu: { ...this.#look, items: [] } });
    const before = flatten(items);
    for (const [index, item] of flatten(this.#items).entries()) {
      if (!isDeepStrictEqual(item, before[index])) send(helper, { type: 'update-item', item, seq_id: -1 });
    }
    this.#shown = { helper, look: this.#look, items: this.#items };
  }

  async #restart(): Promise<void> {
    this.#endHelper();
    const helper = await this.#startHelper();
    // A helper that died is noticed by its closing, not by the write that fails.
    helper.stdin.on('error', () => {});
    await new Promise<void>((resolve, reject) => {
      helper.on('error', reject).once('close', () => {
        const failure = new Error('its helper program ended');
        reject(failure);
        if (this.#shown?.helper !== helper) return;
        this.#shown = undefined;
        this.#reportFailure(failure);
      });
      createInterface(helper.stdout).on('line', (line) => {
        const event = parseJson(line);
        if (!isRecord(event)) return;
        if (event.type === 'ready') resolve();
        if (event.type === 'clicked' && this.#shown?.helper === helper) this.#clickHandlers.get(event.__id)?.();
      });
    });
    this.#shown = { helper, look: this.#look, items: this.#items };
    send(helper, { ...this.#look, items: this.#items });
  }

  #endHelper(): void {
    const helper = this.#shown?.helper;
    this.#shown = undefined;
    if (!helper) return;
    send(helper, { type: 'exit' });
    helper.stdin.end();
  }
}

function send(helper: TrayHelper, message: object): void {
  helper.stdin.write(`${JSON.stringify(message)}\n`);
}

function encodeIcon(image: TrayImage): string {
  const sharpest = image.at(-1);
  if (!sharpest) return '';
  return (process.platform === 'win32' ? toIco(sharpest) : toPng(sharpest)).toString('base64');
}

/** What the helper cannot change in a menu that it shows. */
function shapeOf(items: HelperItem[]): unknown[] {
  return items.map((item) => (item.items ? shapeOf(item.items) : item.title === SEPARATOR));
}

function flatten(items: HelperItem[]): HelperItem[] {
  return items.flatMap(({ items: children = [], ...item }) => [item, ...flatten(children)]);
}
