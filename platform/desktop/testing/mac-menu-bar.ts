/*
 * Evaluates the menu-bar script in a context of its own, within the test's process. What is
 * written to `helper.stdin` reaches the script's `heard:` method one piece per requested read, and
 * what the script writes comes out of `helper.stdout`. Its setter calls fill `statusItem`, which
 * `titles`, `item` and `click` read, and a click calls back into the methods that the script
 * registered.
 */
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { runInNewContext } from 'node:vm';
import type { TrayHelper } from '../tray/packaged-tray.ts';

/**
 * One shared object, so that `hear` can tell an exit from a real failure by identity.
 */
const EXIT = new Error('exit');

/** One of the system's objects: it has these settings and no others. */
type Settings = Record<string, unknown>;

/**
 * Runs the script of the menu-bar icon with plain objects for the parts of macOS that it uses. As there, a method without
 * arguments is called by its name alone, texts are wrapped, and input comes in whatever pieces it likes.
 */
export class MacMenuBar {
  /**
   * `menu` is listed though undefined, because `settable` makes setters just for the names it
   * finds.
   */
  readonly statusItem: Settings = {
    menu: undefined,
    button: settable({ image: '', imagePosition: 0, title: '', toolTip: '' }),
  };
  readonly helper: TrayHelper;
  /**
   * The script's methods by selector, such as `heard:`. It also serves as the instance that `init`
   * hands to the script.
   */
  #receiver: Record<string, (subject: object) => void> = {};
  #hasEnded = false;

  constructor() {
    const [stdin, stdout] = [new PassThrough(), new PassThrough()];
    this.helper = Object.assign(new EventEmitter(), { stdin, stdout }) as unknown as TrayHelper;
    const script = readFileSync(join(import.meta.dirname, '../tray/menu-bar-icon.js'), 'utf8');
    runInNewContext(script, { ObjC: this.#bridge(), $: this.#classes(stdin, stdout), escape, console: { log() {} } });
  }

  /** The titles that the menu shows, a submenu's below its own. */
  titles(menu = this.statusItem.menu as Settings): unknown[] {
    return (
      (menu?.items as Settings[] | undefined)?.map(({ title, submenu }) =>
        submenu ? [title, ...this.titles(submenu as Settings)] : title,
      ) ?? []
    );
  }

  item(title: string): Settings | undefined {
    // Depth first with each parent before its submenu, so of two equal titles the upper one is
    // found.
    const all = (menu: Settings): Settings[] =>
      (menu.items as Settings[]).flatMap((item) => [item, ...(item.submenu ? all(item.submenu as Settings) : [])]);
    return all(this.statusItem.menu as Settings).find((item) => item.title === title);
  }

  click(title: string): void {
    const item = this.item(title)!;
    // The item's action is the selector under which the script registered the method.
    if (item.enabled) this.#receiver[String(item.action)]!(item);
  }

  #bridge() {
    return {
      import() {},
      registerSubclass: ({ methods }: { methods: Record<string, { implementation(subject: object): void }> }) => {
        for (const [name, { implementation }] of Object.entries(methods)) this.#receiver[name] = implementation;
      },
    };
  }

  #classes(stdin: PassThrough, stdout: PassThrough) {
    // One iterator for all reads, so each read goes on where the last one stopped.
    const pieces = piecesOf(stdin);
    const hear = async () => {
      // After the end of the input there is no value, and the script gets empty data instead.
      const { value = Buffer.alloc(0) } = await pieces.next();
      try {
        this.#receiver['heard:']!({ userInfo: { objectForKey: () => value } });
      } catch (reason) {
        if (reason !== EXIT) throw reason;
      }
    };
    const newMenu = () => {
      const items: object[] = [];
      return settable({ autoenablesItems: true, items, addItem: (item: object) => items.push(item) });
    };
    const newItem = (title: object, action: string) =>
      settable({
        title: unwrapped(title),
        action,
        enabled: true,
        state: 0,
        target: undefined,
        tag: 0,
        submenu: undefined,
      });
    // `$` is both a function that wraps a text and the holder of the classes.
    return Object.assign((js: string) => ({ js, dataUsingEncoding: () => Buffer.from(js) }), {
      exit: () => {
        // A real exit never returns, but this one is an error, which the script may catch.
        if (!this.#hasEnded) this.helper.emit('close');
        // A script that catches the error and exits again causes no second `close`.
        this.#hasEnded = true;
        throw EXIT;
      },
      TarrowindMenuBarIcon: { alloc: { init: this.#receiver } },
      NSApplication: { sharedApplication: { setActivationPolicy() {}, run: undefined } },
      NSStatusBar: { systemStatusBar: { statusItemWithLength: () => settable(this.statusItem) } },
      NSNotificationCenter: { defaultCenter: { addObserverSelectorNameObject() {} } },
      NSFileHandle: {
        fileHandleWithStandardInput: {
          // Each access starts one read, so the script must ask again after every piece.
          get readInBackgroundAndNotify() {
            return void hear();
          },
        },
        fileHandleWithStandardOutput: { writeData: (data: Buffer) => stdout.write(data) },
      },
      NSString: { alloc: { initWithDataEncoding: (data: Buffer) => ({ js: data.toString('latin1') }) } },
      NSData: { alloc: { initWithBase64EncodedStringOptions: unwrapped } },
      NSImage: { alloc: { initWithData: unwrapped } },
      NSMenu: {
        alloc: {
          // A getter, so that each menu gets its own list of items.
          get init() {
            return newMenu();
          },
        },
      },
      NSMenuItem: {
        get separatorItem() {
          return settable({ title: '-' });
        },
        alloc: { initWithTitleActionKeyEquivalent: newItem },
      },
    });
  }
}

/** So short that some end within a character. */
async function* piecesOf(input: PassThrough): AsyncGenerator<Buffer, undefined> {
  // A chunk of 16 bytes gives pieces of 7, 7 and 2.
  for await (const chunk of input) for (let at = 0; at < chunk.length; at += 7) yield chunk.subarray(at, at + 7);
}

function unwrapped(value: unknown): unknown {
  // The `instanceof` test comes first because `in` throws on a plain string or number.
  return value instanceof Object && 'js' in value ? value.js : value;
}

/** `setTitle(text)` changes `title`, where there is one. */
function settable(settings: Settings): Settings {
  const setters = Object.keys(settings).map((name) => [
    `set${name[0]!.toUpperCase()}${name.slice(1)}`,
    (value: unknown) => void Reflect.set(settings, name, unwrapped(value)),
  ]);
  // Returns the same object, so what the script sets on the status item shows in `statusItem`.
  return Object.assign(settings, Object.fromEntries(setters));
}
