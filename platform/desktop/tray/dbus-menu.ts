import type { InterfaceDefinition } from 'dbus-native';
import type { MenuItem } from '../desktop-platform.ts';
import { clickHandlerOf } from './click-handler.ts';

/** Each value with its D-Bus type. */
type Properties = [name: string, value: [signature: string, value: unknown]][];
type Layout = [id: number, properties: Properties, children: [signature: string, layout: Layout][]];

interface Entry {
  id: number;
  properties: Properties;
  children: Entry[];
  onClick?: (() => void) | undefined;
}

const LAYOUT = '(ia{sv}av)';
const SUBMENU: Properties = [['children-display', ['s', 'submenu']]];

/**
 * A menu as Linux panels read it. An item keeps its id for as long as it looks the same, and no id is used twice:
 * a click in a menu that was open during a change reaches the item that the user saw, or none.
 */
export class DbusMenu {
  readonly #announce: (revision: number, parentId: number) => void;
  #revision = 1;
  #lastId = 0;
  #idsByLook = new Map<string, number>();
  #entries = new Map<number, Entry>([[0, { id: 0, properties: SUBMENU, children: [] }]]);
  /** The menus that a panel has read without their submenus' items. */
  readonly #readAlone = new Set<number>();

  /** `announce` has the panels read again what is in one menu, whose id is 0 for all of it. */
  constructor(announce: (revision: number, parentId: number) => void) {
    this.#announce = announce;
  }

  replace(items: readonly MenuItem[]): void {
    const before = [...this.#entries.keys()].join();
    const knownIds = this.#idsByLook;
    this.#idsByLook = new Map();
    this.#entries = new Map();
    this.#entries.set(0, { id: 0, properties: SUBMENU, children: this.#addAll(items, 0, knownIds) });
    if ([...this.#entries.keys()].join() !== before) this.#announce(++this.#revision, 0);
  }

  definition(): InterfaceDefinition {
    const constant = (type: string, value: unknown) => ({ type, access: 'read' as const, value });
    return {
      name: 'com.canonical.dbusmenu',
      properties: {
        Version: constant('u', 3),
        TextDirection: constant('s', 'ltr'),
        Status: constant('s', 'normal'),
        IconThemePath: constant('as', []),
      },
      methods: {
        GetLayout: {
          in: { parentId: 'i', depth: 'i', names: 'as' },
          out: { revision: 'u', layout: LAYOUT },
          handler: ({ parentId, depth, names }) => {
            const layout = layoutOf(this.#entry(parentId), depth, names);
            if (depth === 1) this.#readAlone.add(parentId);
            return { revision: this.#revision, layout };
          },
        },
        GetGroupProperties: {
          in: { ids: 'ai', names: 'as' },
          out: { properties: 'a(ia{sv})' },
          handler: ({ ids, names }) =>
            [...this.#entries.values()]
              .filter(({ id }) => ids.length === 0 || ids.includes(id))
              .map((entry) => [entry.id, selectProperties(entry, names)]),
        },
        GetProperty: {
          in: { id: 'i', name: 's' },
          out: { value: 'v' },
          handler: ({ id, name }) => selectProperties(this.#entry(id), [name])[0]?.[1],
        },
        Event: {
          in: { id: 'i', event: 's', data: 'v', timestamp: 'u' },
          handler: ({ id, event }) => {
            this.#hear(id, event);
            return null;
          },
        },
        EventGroup: {
          in: { events: 'a(isvu)' },
          out: { unknownIds: 'ai' },
          handler: ({ events }: { events: [id: number, event: string][] }) => {
            const unknownIds = events.map(([id]) => id).filter((id) => !this.#entries.has(id));
            for (const [id, event] of events) this.#hear(id, event);
            return unknownIds;
          },
        },
        AboutToShow: {
          in: { id: 'i' },
          out: { needsUpdate: 'b' },
          handler: ({ id }) => {
            this.#announceSubmenus(id);
            return false;
          },
        },
        AboutToShowGroup: {
          in: { ids: 'ai' },
          out: { needUpdates: 'ai', unknownIds: 'ai' },
          handler: ({ ids }: { ids: number[] }) => {
            for (const id of ids) this.#announceSubmenus(id);
            return { needUpdates: [], unknownIds: [] };
          },
        },
      },
      signals: { LayoutUpdated: { args: { revision: 'u', parentId: 'i' } } },
    };
  }

  #addAll(items: readonly MenuItem[], parentId: number, knownIds: Map<string, number>): Entry[] {
    return items.map((item) => {
      const properties = propertiesOf(item);
      let look = JSON.stringify([parentId, properties]);
      while (this.#idsByLook.has(look)) look += ' again';
      const id = knownIds.get(look) ?? ++this.#lastId;
      this.#idsByLook.set(look, id);
      const children = item.type === 'submenu' ? this.#addAll(item.items, id, knownIds) : [];
      const entry = { id, properties, children, onClick: clickHandlerOf(item) };
      this.#entries.set(id, entry);
      return entry;
    });
  }

  /**
   * Left to itself, KDE reads a submenu only as it shows it, and has placed it by its former width. Once for each
   * reading is enough, and panels that read all levels at once get none: they may answer by asking again, without end.
   */
  #announceSubmenus(id: number): void {
    if (!this.#readAlone.delete(id)) return;
    for (const { id: childId, children } of this.#entries.get(id)?.children ?? []) {
      if (children.length > 0) this.#announce(this.#revision, childId);
    }
  }

  #entry(id: number): Entry {
    const entry = this.#entries.get(id);
    if (!entry) throw new Error(`The menu has no item ${id}.`);
    return entry;
  }

  #hear(id: number, event: string): void {
    if (event === 'clicked') this.#entries.get(id)?.onClick?.();
  }
}

function propertiesOf(item: MenuItem): Properties {
  if (item.type === 'separator') return [['type', ['s', 'separator']]];
  const properties: Properties = [
    // A single underscore would vanish and mark the next letter as an access key.
    ['label', ['s', item.label.replaceAll('_', '__')]],
    ['enabled', ['b', item.enabled ?? true]],
  ];
  if (item.type === 'submenu') properties.push(...SUBMENU);
  if (item.type === 'radio') {
    properties.push(['toggle-type', ['s', 'radio']], ['toggle-state', ['i', item.checked ? 1 : 0]]);
  }
  return properties;
}

function layoutOf(entry: Entry, depth: number, names: string[]): Layout {
  // A depth of -1 asks for all levels, and never counts down to zero.
  const children = depth === 0 ? [] : entry.children;
  return [
    entry.id,
    selectProperties(entry, names),
    children.map((child) => [LAYOUT, layoutOf(child, depth - 1, names)]),
  ];
}

function selectProperties({ properties }: Entry, names: string[]): Properties {
  return names.length === 0 ? properties : properties.filter(([name]) => names.includes(name));
}
