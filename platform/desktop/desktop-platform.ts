/** All that the app asks of the desktop it runs on. `createDesktop` builds it; the shell imports nothing else. */
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

export interface DesktopPlatform extends DesktopSystem {
  readonly application: Application;
  readonly windows: Windows;
  readonly screens: Screens;
  readonly dialogs: Dialogs;
  readonly opener: Opener;
  /** Ends the windows and lets go of the system without ending the process. Quitting does this by itself. */
  dispose(): Promise<void>;
}

/** The half of the desktop that needs no window. What this computer lacks is logged once and answers as unavailable. */
export interface DesktopSystem {
  openTray(options: TrayOptions): Promise<Tray>;
  showNotice(notice: DesktopNotice): void;
  readonly loginItem: LoginItem;
  readonly power: Power;
  readonly protectedStorage: ProtectedStorage;
  /** From now on, whoever waits for the person to answer the keyring's question is refused. */
  stopAsking(): void;
  readonly opener: SystemOpener;
  dispose(): Promise<void>;
}

/** Where the desktop layer says what is missing or went wrong out of the caller's sight. */
export type DesktopLog = (message: string) => void;

// The application

export interface Cancellable {
  preventDefault(): void;
}

export interface Application {
  /** Whether this is an installed app rather than a checkout. Tests may set it, and `version`. */
  packaged: boolean;
  version: string;
  /** The folder of the files that a packaged app carries. */
  readonly resources: string;
  /** The launcher that starts this app, never `node` itself. */
  readonly executable: string;
  readonly paths: { readonly home: string; readonly applicationData: string; readonly downloads: string };
  /** Called before any window is closed. Must cancel synchronously. */
  onQuitRequested(handler: (event: Cancellable) => void): void;
  /** Called after the windows have closed. Whoever cancels here ends the process with `exit`. */
  onAboutToQuit(handler: (event: Cancellable) => void): void;
  /** Asks the quit hooks and every window; any of them can call the quit off. SIGINT and SIGTERM do the same. */
  quit(): void;
  /** Starts the app again once this process has ended. Does not quit by itself. */
  relaunch(): void;
  /** Ends the process without asking anybody. */
  exit(code: number): void;
}

// Windows

export interface Size {
  width: number;
  height: number;
}

export interface Rectangle extends Size {
  x: number;
  y: number;
}

export interface Windows {
  /** The exact address under which a page file is served, as `Sender.address` gives it. */
  pageAddress(file: string): string;
  /** Opens a window out of sight, with its page held back until `load`. */
  open(options: WindowOptions): Promise<DesktopWindow>;
  /** The handler is called when the user clicks the icon that macOS keeps in the Dock after the last window has closed. */
  onMissed(handler: () => void): void;
}

export interface WindowOptions {
  /** A file in the pages' folder, such as "manager.html". */
  page: string;
  /** A size alone is centred on the primary display. */
  bounds: Rectangle | Size;
  minimum?: Size;
  /** The one frozen global through which the page reaches the main process. */
  bridge: { name: string; members: BridgeTree };
  /**
   * Answers a request of the page; `member` is its path in the tree ("feryl.syncNow"). Values and answer cross as
   * JSON, except that an absent argument stays undefined and trailing absent ones are dropped. What is thrown
   * rejects the page's call with an error of the same message.
   */
  onRequest(member: string, values: unknown[], sender: Sender): unknown;
}

/**
 * What each member of a bridge is to the page:
 * - `call`: sends its arguments to `onRequest` and resolves to the answer.
 * - `listen`: takes a callback for the values of each `push` and returns a function that unsubscribes.
 * - `reply`: subscribes like `listen`, for a push that wants a reply. After `push(member, ticket)` the callback is
 *   called without arguments and awaited; then `onRequest(member, [ticket, result])` is called, without a result when
 *   the callback failed.
 */
export interface BridgeTree {
  readonly [member: string]: 'call' | 'listen' | 'reply' | BridgeTree;
}

/** Who sent a request, as the browser reports it: the page has no say in this. */
export interface Sender {
  windowId: string;
  address: string;
  mainFrame: boolean;
}

export type FrameState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowEvents {
  /** The user or `close` wants the window closed. Must be cancelled synchronously. */
  'close-requested': [event: Cancellable];
  closed: [];
  /** Moved or resized. */
  moved: [];
  'state-changed': [];
  /** The page crashed, and the window stays until it is destroyed; or the browser ended, and `closed` follows. */
  'page-gone': [reason: string, code: number];
}

export interface DesktopWindow {
  readonly id: string;
  isDestroyed(): boolean;
  /** Not destroyed, and its page has not crashed. */
  isAlive(): boolean;
  /** The address of the page as it is now; empty before it has loaded. */
  address(): string;
  /** Lets the page load and resolves when it has. Register whatever waits for the page's requests first. */
  load(): Promise<void>;
  /** Sends values to the page's listeners of a member. Dropped when the page is gone. */
  push(member: string, ...values: unknown[]): void;
  /** Restores, places and focuses the window. Does nothing once it is gone, like all that moves a window. */
  show(): Promise<void>;
  /** Closes the window unless a `close-requested` handler objects. */
  close(): void;
  /** Closes the window without asking; `closed` is emitted before this returns. */
  destroy(): void;
  /** The bounds that the window has when it is neither maximised nor full screen. */
  normalBounds(): Rectangle;
  setBounds(bounds: Rectangle): Promise<void>;
  setMinimum(size: Size): void;
  state(): FrameState;
  /** Resolves when the state is reached. Before the first `show` it only says how the window will appear. */
  setState(state: FrameState): Promise<void>;
  on<Event extends keyof WindowEvents>(event: Event, handler: (...values: WindowEvents[Event]) => void): this;
  off<Event extends keyof WindowEvents>(event: Event, handler: (...values: WindowEvents[Event]) => void): this;
}

export interface Display {
  id: number;
  bounds: Rectangle;
  /** The display without its menu bars, docks and task bars. */
  workArea: Rectangle;
}

/** A kept copy of the displays, so that reads are synchronous. It follows changes while a window is shown. */
export interface Screens {
  /** Reads the displays anew. Await it before placing a window: until then a common size is assumed. */
  refresh(): Promise<void>;
  displays(): Display[];
  primary(): Display;
  /** The pointer's position cannot be had, so this is the primary display. */
  nearestPointer(): Display;
  /** Returns a function that unsubscribes. */
  onChange(handler: () => void): () => void;
}

// Dialogs

export interface Dialogs extends FilePicker {
  /**
   * Asks in a window that no page can draw or answer, and resolves to the index of the chosen button.
   * Headless, where only a test could answer, the answer outside test mode is the first button.
   */
  ask(owner: DesktopWindow | undefined, question: MessageBoxQuestion): Promise<number>;
  /** Resolves when the box was dismissed. Never fails; headless and in test mode it writes to standard error. */
  showError(title: string, text: string): Promise<void>;
}

export interface MessageBoxQuestion {
  type: 'question' | 'warning' | 'error';
  title: string;
  message: string;
  /** Plain text; line breaks are kept. */
  detail?: string;
  /** The first has the focus, and is the answer when the box is dismissed or its owner closes: put the safe one there. */
  buttons: readonly string[];
}

/** Each resolves to the chosen path, or to undefined when the user cancelled. */
export interface FilePicker {
  chooseFile(owner: DesktopWindow, options: FileChoice): Promise<string | undefined>;
  chooseFolder(owner: DesktopWindow, options: FolderChoice): Promise<string | undefined>;
}

/** A picker shows as much of this as the system's own dialog has room for. */
export interface FolderChoice {
  title: string;
  buttonLabel?: string;
  message?: string;
}

export interface FileChoice extends FolderChoice {
  /** Extensions come without the dot; "*" is any. */
  filters?: readonly { name: string; extensions: readonly string[] }[];
  showHidden?: boolean;
}

// The tray and notices

export interface TrayOptions {
  image: TrayImage;
  toolTip: string;
  onClick?: () => void;
}

/** One picture at several densities, the normal one first. */
export type TrayImage = readonly TrayBitmap[];

export interface TrayBitmap extends Size {
  scaleFactor: number;
  /** Four bytes a pixel (blue, green, red, alpha), row by row from the top. */
  pixels: Uint8Array;
}

export type MenuItem =
  | { type: 'separator' }
  | { type?: 'normal'; label: string; enabled?: boolean; onClick?: () => void }
  | { type: 'radio'; label: string; checked: boolean; enabled?: boolean; onClick?: () => void }
  | { type: 'submenu'; label: string; enabled?: boolean; items: readonly MenuItem[] };

/** Setting what is already shown sends nothing to the panel. */
export interface Tray {
  setImage(image: TrayImage): void;
  setToolTip(text: string): void;
  /** The text beside the icon, where the system has one. */
  setTitle(text: string): void;
  setMenu(items: readonly MenuItem[]): void;
  /** Why the user sees no icon; undefined while one is shown or on its way. */
  problem(): Sentence | undefined;
  destroy(): void;
}

export interface DesktopNotice {
  title: string;
  body: string;
  onClick?: () => void;
}

// The system

export interface LoginItemSettings {
  openAtLogin: boolean;
  openedAtLogin: boolean;
  /** `program` is told only of an item that this app wrote itself. */
  launchItems: { program?: string | undefined; args: string[] }[];
}

export interface LoginItem {
  /** With `args`, `openAtLogin` is about the item that has exactly these arguments. */
  read(args?: string[]): Promise<LoginItemSettings>;
  set(openAtLogin: boolean, args: string[]): Promise<void>;
}

/** Sampled values, so that reads are synchronous. */
export interface Power {
  idleSeconds(): number;
  onBattery(): boolean;
}

export interface ProtectedStorage {
  isAvailable(): Promise<boolean>;
  backend(): string;
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}

export interface SystemOpener {
  /** Opens a web or mail address in the user's own program for it. */
  openAddress(address: string): Promise<void>;
  /** Resolves to "" when the file was opened, else to what went wrong. */
  openFile(path: string): Promise<string>;
  showFile(path: string): Promise<void>;
  moveToTrash(path: string): Promise<void>;
}

export interface Opener extends SystemOpener {
  /** Writes to the clipboard through the page of an open window; fails without one. */
  copyText(text: string): Promise<void>;
}
