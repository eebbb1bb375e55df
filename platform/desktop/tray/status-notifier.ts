/*
 * Serves a tray icon and its menu as two objects on the session bus and asks the panel's watcher
 * to show them. Setters store the new value and send a signal; the panel then reads the value
 * through the getters of the served definition. Publishing starts in the constructor and runs on
 * its own, so setters work before it is done, and destroy waits for it before it withdraws
 * anything.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { InterfaceDefinition } from 'dbus-native';
import type { DesktopLog, MenuItem, Tray, TrayBitmap, TrayImage, TrayOptions } from '../desktop-platform.ts';
import { type BusService, busDaemon, type ServedInterface, type SessionBus } from '../system/session-bus.ts';
import { DbusMenu } from './dbus-menu.ts';

const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';
/**
 * The process id keeps apart the names of two running copies of the app.
 */
const BUS_NAME = `org.kde.StatusNotifierItem-${process.pid}-1`;

const watcher: BusService = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};

/**
 * The tray icon of Linux desktops. It can be used at once and appears when a panel is there, now or later.
 * Only changes are announced: several panels leak memory under an app that sends the same icon again and again.
 */
export class StatusNotifier implements Tray {
  readonly #bus: SessionBus;
  readonly #log: DesktopLog;
  readonly #onClick: (() => void) | undefined;
  /**
   * Looks up the served menu at each change, so a change before publishing or after withdrawal is
   * signalled to nobody.
   */
  readonly #menu = new DbusMenu((...change) => this.#served?.menu.signal('LayoutUpdated', ...change));
  /**
   * Does not reject, since a failure to publish is caught and reported; destroy can therefore
   * chain on it in either case.
   */
  readonly #published: Promise<void>;
  #image: TrayImage;
  #toolTip: string;
  #title = '';
  #served: { item: ServedInterface; menu: ServedInterface } | undefined;
  #hasNoPanel = false;
  #destroyed = false;

  constructor(options: TrayOptions, bus: SessionBus, log: DesktopLog) {
    this.#bus = bus;
    this.#log = log;
    this.#image = options.image;
    this.#toolTip = options.toolTip;
    this.#onClick = options.onClick;
    this.#published = this.#publish().catch((error) => this.#reportUnavailable(error));
  }

  setImage(image: TrayImage): void {
    // Compared by content, because a caller may pass a new array with the same pixels.
    if (isDeepStrictEqual(image, this.#image)) return;
    this.#image = image;
    this.#served?.item.signal('NewIcon');
  }

  setToolTip(text: string): void {
    if (text === this.#toolTip) return;
    this.#toolTip = text;
    this.#served?.item.signal('NewToolTip');
  }

  setTitle(text: string): void {
    if (text === this.#title) return;
    this.#title = text;
    // Unlike the other two signals, this one carries the new text itself, with an empty guide.
    this.#served?.item.signal('XAyatanaNewLabel', text, '');
  }

  setMenu(items: readonly MenuItem[]): void {
    this.#menu.replace(items);
  }

  problem(): Sentence | undefined {
    return this.#hasNoPanel ? desktopFailures.noTray : undefined;
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Set at once, though the withdrawal waits: a panel that appears in between must not get the
    // icon registered.
    this.#destroyed = true;
    // A bus that is gone has taken the icon with it.
    this.#published.then(() => this.#withdraw()).catch(() => {});
  }

  async #publish(): Promise<void> {
    // Both objects are served before the name is requested and registered, so a panel that reads
    // them straight away finds them.
    const menu = await this.#bus.serve(MENU_PATH, this.#menu.definition());
    const item = await this.#bus.serve(ITEM_PATH, this.#definition());
    this.#served = { item, menu };
    await this.#bus.call(busDaemon, 'RequestName', 'su', BUS_NAME, 0);
    const panelChanged = { member: 'NameOwnerChanged', subject: watcher.destination };
    // Listening begins before the first registration, so a panel that starts in between is not
    // missed. The arguments are the name, its old owner and its new one; an empty new owner means
    // that the panel has gone.
    await this.#bus.listen(busDaemon, panelChanged, ([, , newOwner]) => {
      this.#hasNoPanel = !newOwner;
      if (newOwner) this.#register();
    });
    this.#register();
  }

  #register(): void {
    if (this.#destroyed) return;
    this.#bus
      .call(watcher, 'RegisterStatusNotifierItem', 's', BUS_NAME)
      .catch((error) => this.#reportUnavailable(error));
  }

  async #withdraw(): Promise<void> {
    this.#served?.item.withdraw();
    this.#served?.menu.withdraw();
    // From here on the setters and the menu have nothing to signal through.
    this.#served = undefined;
    await this.#bus.call(busDaemon, 'ReleaseName', 's', BUS_NAME);
  }

  #reportUnavailable(error: unknown): void {
    this.#hasNoPanel = true;
    // After destroy a failed call is no news to anyone, so it is not logged.
    if (!this.#destroyed) this.#log(`tray unavailable: ${errorMessage(error)}`);
  }

  #definition(): InterfaceDefinition {
    // The getter runs when a property is read, which is why a setter need not touch the
    // definition.
    const readable = (type: string, get: () => unknown) => ({ type, access: 'read' as const, get });
    const position = { x: 'i', y: 'i' };
    // These methods declare no results, so their handlers answer with null.
    const ignore = () => null;
    const activate = () => {
      this.#onClick?.();
      return null;
    };
    // ItemIsMenu is true when the app gave no click handler, which tells the panel to open the
    // menu on a plain click.
    return {
      name: 'org.kde.StatusNotifierItem',
      properties: {
        Category: readable('s', () => 'ApplicationStatus'),
        Id: readable('s', () => 'vextal-tarrowind'),
        Title: readable('s', () => 'Vextal Tarrowind'),
        Status: readable('s', () => 'Active'),
        WindowId: readable('i', () => 0),
        IconName: readable('s', () => ''),
        IconPixmap: readable('a(iiay)', () => this.#image.map(toPixmap)),
        ToolTip: readable('(sa(iiay)ss)', () => ['', [], this.#toolTip, '']),
        ItemIsMenu: readable('b', () => !this.#onClick),
        Menu: readable('o', () => MENU_PATH),
        XAyatanaLabel: readable('s', () => this.#title),
      },
      methods: {
        Activate: { in: position, handler: activate },
        SecondaryActivate: { in: position, handler: ignore },
        ContextMenu: { in: position, handler: ignore },
        Scroll: { in: { delta: 'i', orientation: 's' }, handler: ignore },
      },
      signals: { NewIcon: {}, NewToolTip: {}, XAyatanaNewLabel: { args: { label: 's', guide: 's' } } },
    };
  }
}

/** Panels want alpha, red, green, blue: each of our pixels backwards. */
function toPixmap({ width, height, pixels }: TrayBitmap): [number, number, Buffer] {
  // Buffer.from copies the bytes of a Uint8Array, so the swap in place leaves the stored image as
  // it was. The length must be a multiple of four, or swap32 throws.
  return [width, height, Buffer.from(pixels).swap32()];
}
