/**
 * The app's side of end-to-end tests. When `VEXTAL_DESKTOP_TEST` names a folder, the browser gets a debugging port, and
 * whatever would reach the user's desktop is written there instead. `testing/desktop-driver.ts` is the test's side.
 */
import { appendFileSync, type FSWatcher, readdirSync, readFileSync, unlinkSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type {
  DesktopSystem,
  FileChoice,
  FilePicker,
  MenuItem,
  Tray,
  TrayImage,
  TrayOptions,
} from './desktop-platform.ts';
import { clickHandlerOf } from './tray/click-handler.ts';

export const TEST_MODE_VARIABLE = 'VEXTAL_DESKTOP_TEST';

export const TEST_FILES = {
  /** The path of the present browser's profile, in which it names its port. */
  profile: 'profile.txt',
  /** One `Asked` a line. */
  asked: 'asked.jsonl',
  /** A queue of paths; null cancels. */
  picks: 'picks',
  /** A queue of `Click`s. */
  clicks: 'clicks',
};

export type Asked =
  | { kind: 'openAddress' | 'openFile' | 'showFile' | 'moveToTrash'; target: string }
  | { kind: 'chooseFile' | 'chooseFolder'; options: FileChoice }
  | { kind: 'notice'; title: string; body: string }
  | { kind: 'tray'; tray: ShownTray | null };

export interface ShownTray {
  toolTip: string;
  title: string;
  menu: readonly MenuItem[];
  /** The picture of normal density, its pixels in base64. */
  image: { width: number; height: number; pixels: string } | undefined;
}

export type Click = { on: 'tray' } | { on: 'menu'; label: string } | { on: 'notice'; title: string };

export class TestMode {
  readonly #folder: string;
  readonly #watcher: FSWatcher;
  readonly #noticeClicks = new Map<string, (() => void) | undefined>();
  #onTrayClick: (() => void) | undefined;
  #menu: readonly MenuItem[] = [];

  constructor(folder: string) {
    this.#folder = folder;
    this.#watcher = watch(join(folder, TEST_FILES.clicks), () => this.#takeClicks()).unref();
  }

  readonly picker: FilePicker = {
    chooseFile: async (_owner, options) => this.#pick({ kind: 'chooseFile', options }),
    chooseFolder: async (_owner, options) => this.#pick({ kind: 'chooseFolder', options }),
  };

  announceBrowser(profile: string): void {
    writeFileSync(join(this.#folder, TEST_FILES.profile), profile);
  }

  /** The same system, but for its tray, notices and opener. */
  standInFor(system: DesktopSystem): DesktopSystem {
    return {
      ...system,
      openTray: async (options) => this.#openTray(options),
      showNotice: ({ title, body, onClick }) => {
        this.#noticeClicks.set(title, onClick);
        this.#record({ kind: 'notice', title, body });
      },
      opener: {
        openAddress: async (target) => this.#record({ kind: 'openAddress', target }),
        showFile: async (target) => this.#record({ kind: 'showFile', target }),
        moveToTrash: async (target) => this.#record({ kind: 'moveToTrash', target }),
        openFile: async (target) => {
          this.#record({ kind: 'openFile', target });
          return '';
        },
      },
      dispose: () => {
        this.#watcher.close();
        return system.dispose();
      },
    };
  }

  #openTray(options: TrayOptions): Tray {
    let tray: ShownTray = { toolTip: options.toolTip, title: '', menu: [], image: describe(options.image) };
    const change = (changes: Partial<ShownTray>) => {
      tray = { ...tray, ...changes };
      this.#menu = tray.menu;
      this.#record({ kind: 'tray', tray });
    };
    this.#onTrayClick = options.onClick;
    change({});
    return {
      setImage: (image) => change({ image: describe(image) }),
      setToolTip: (toolTip) => change({ toolTip }),
      setTitle: (title) => change({ title }),
      setMenu: (menu) => change({ menu }),
      problem: () => undefined,
      destroy: () => this.#record({ kind: 'tray', tray: null }),
    };
  }

  #pick(asked: Asked): string | undefined {
    this.#record(asked);
    return this.#take<string | null>(TEST_FILES.picks) ?? undefined;
  }

  #takeClicks(): void {
    for (let click = this.#take<Click>(TEST_FILES.clicks); click; click = this.#take<Click>(TEST_FILES.clicks)) {
      if (click.on === 'tray') this.#onTrayClick?.();
      else if (click.on === 'notice') this.#noticeClicks.get(click.title)?.();
      else clickHandlerOf(findMenuItem(this.#menu, click.label) ?? { type: 'separator' })?.();
    }
  }

  /** Takes the first entry of a queue: a folder of JSON files in the order of their names. */
  #take<Entry>(queue: string): Entry | undefined {
    const [first] = readdirSync(join(this.#folder, queue)).toSorted();
    if (!first) return undefined;
    const path = join(this.#folder, queue, first);
    const entry = JSON.parse(readFileSync(path, 'utf8'));
    unlinkSync(path);
    return entry;
  }

  #record(asked: Asked): void {
    appendFileSync(join(this.#folder, TEST_FILES.asked), `${JSON.stringify(asked)}\n`);
  }
}

/** The item with this label, in the menu or one of its submenus. */
export function findMenuItem(menu: readonly MenuItem[], label: string): MenuItem | undefined {
  return menu
    .flatMap((item) => (item.type === 'submenu' ? [item, ...item.items] : [item]))
    .find((item) => item.type !== 'separator' && item.label === label);
}

function describe([bitmap]: TrayImage): ShownTray['image'] {
  return (
    bitmap && { width: bitmap.width, height: bitmap.height, pixels: Buffer.from(bitmap.pixels).toString('base64') }
  );
}
