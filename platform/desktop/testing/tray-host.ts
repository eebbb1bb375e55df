import { expect } from 'vitest';
import { busDaemon, type SessionBus } from '../system/session-bus.ts';
import { joinBus } from './private-session.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' };
const MENU_INTERFACE = 'com.canonical.dbusmenu';

type Layout = [id: number, properties: Record<string, unknown>, children: Layout[]];

/** A menu item with its properties under their D-Bus names. */
export interface ShownItem {
  id: number;
  children: ShownItem[];
  [property: string]: unknown;
}

/** A desktop's panel, on the bus of `startSessionBus`: it takes an app's tray icon, reads it and clicks it. */
export class TrayHost {
  /** The names of the signals by which the app announced a change. */
  readonly announcements: string[] = [];
  /** The ids of the menus that it asked to read again, 0 for all of it. */
  readonly announcedMenus: unknown[] = [];
  readonly #bus: SessionBus;
  #app: string | undefined;

  static async start(): Promise<TrayHost> {
    const host = new TrayHost(await joinBus());
    await host.#serve();
    return host;
  }

  private constructor(bus: SessionBus) {
    this.#bus = bus;
  }

  /** Whether an app has registered an icon that is still there. */
  async hasIcon(): Promise<boolean> {
    return this.#app !== undefined && this.#bus.call(busDaemon, 'NameHasOwner', 's', this.#app);
  }

  /** The icon's properties, once an app has registered one. */
  async readIcon(): Promise<Record<string, unknown>> {
    const properties = { ...(await this.#item()), interface: 'org.freedesktop.DBus.Properties' };
    return this.#bus.call(properties, 'GetAll', 's', ITEM.interface);
  }

  async readMenu(): Promise<ShownItem[]> {
    const [, layout] = await this.callMenu<[number, Layout]>('GetLayout', 'iias', 0, -1, []);
    return toItem(layout).children;
  }

  async clickIcon(): Promise<void> {
    await this.#bus.call(await this.#item(), 'Activate', 'ii', 0, 0);
  }

  clickItem({ id }: ShownItem): Promise<void> {
    return this.callMenu('Event', 'isvu', id, 'clicked', ['i', 0], 0);
  }

  async callMenu<Result>(member: string, signature: string, ...values: unknown[]): Promise<Result> {
    const path = String((await this.readIcon()).Menu);
    return this.#bus.call({ ...(await this.#item()), path, interface: MENU_INTERFACE }, member, signature, ...values);
  }

  stop(): Promise<void> {
    return this.#bus.dispose();
  }

  async #serve(): Promise<void> {
    const handler = async ({ app }: { app: string }) => {
      const item = { ...ITEM, destination: app };
      const menu = { destination: app, path: '/MenuBar', interface: MENU_INTERFACE };
      for (const member of ['NewIcon', 'NewToolTip', 'XAyatanaNewLabel', 'LayoutUpdated']) {
        await this.#bus.listen(member === 'LayoutUpdated' ? menu : item, { member }, ([, menuId]) => {
          this.announcements.push(member);
          if (member === 'LayoutUpdated') this.announcedMenus.push(menuId);
        });
      }
      this.#app = app;
      return null;
    };
    const methods = { RegisterStatusNotifierItem: { in: { app: 's' }, handler } };
    await this.#bus.serve('/StatusNotifierWatcher', { name: WATCHER, methods });
    await this.#bus.call(busDaemon, 'RequestName', 'su', WATCHER, 0);
  }

  async #item() {
    await expect.poll(() => this.#app).toBeDefined();
    return { ...ITEM, destination: this.#app! };
  }
}

function toItem([id, properties, children]: Layout): ShownItem {
  return { ...properties, id, children: children.map(toItem) };
}
