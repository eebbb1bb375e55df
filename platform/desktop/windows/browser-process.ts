import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process';
import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { environmentForOthers } from '@tarrowind/shared/processes/own-variables.ts';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { closeProfile, createProfile } from './browser-profile.ts';
import { findBrowserProgram } from './browser-program.ts';
import { handOver } from './hand-over.ts';
import { ProtocolPipe } from './protocol-pipe.ts';

const END_TIMEOUT_MS = 3000;
const LAST_WORDS_LENGTH = 2000;

const QUIET_FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  // Else each window carries a bar that warns of the other flags.
  '--test-type',
  '--class=vextal-tarrowind',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  // The browser keeps no secret, so it must never make the user unlock a keyring.
  '--password-store=basic',
  '--use-mock-keychain',
  // A window out of sight must load, and answer before a quit, as fast as one in front.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
];

const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'BackForwardCache',
  'OverscrollHistoryNavigation',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

const NO_NETWORK_FLAGS = [
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--no-proxy-server',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  // What older browsers call it.
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
];

export interface BrowserMode {
  headless: boolean;
  /** Also listens on a loopback port, through which anybody on this computer could drive the windows. */
  debuggingPort: boolean;
}

/** One run of the computer's browser, without a window at first, in a profile that goes with it. */
export class BrowserProcess {
  readonly pipe: ProtocolPipe;
  readonly profile: string;
  /** Resolves to the exit code as soon as the browser has ended, for whatever reason. */
  readonly exited: Promise<number>;
  readonly #program: string;
  readonly #child: ChildProcess;
  readonly #cleanedUp: Promise<void>;
  #socket: string | undefined;
  #said = '';

  static async start(mode: BrowserMode): Promise<BrowserProcess> {
    return new BrowserProcess(await findBrowserProgram(), await createProfile(), mode);
  }

  private constructor(program: string, profile: string, mode: BrowserMode) {
    this.#program = program;
    this.profile = profile;
    this.#child = this.#spawn(startFlags(mode), ['ignore', 'ignore', 'pipe', 'pipe', 'pipe']);
    this.#child.stderr?.setEncoding('utf8').on('data', (text) => {
      this.#said = (this.#said + text).slice(-LAST_WORDS_LENGTH);
    });
    this.pipe = new ProtocolPipe(this.#child.stdio[4] as Readable, this.#child.stdio[3] as Writable);
    this.exited = new Promise((resolve) => {
      this.#child
        .on('exit', (code) => resolve(code ?? -1))
        .on('error', ({ message }) => {
          this.#said = message;
          resolve(-1);
        });
    });
    this.#cleanedUp = this.exited.then(() => {
      this.pipe.close();
      // Without a group there is none left to end, and the id may be another program's by now.
      if (IN_OWN_GROUP) signalGroup(this.#child.pid, 'SIGKILL');
      return closeProfile(profile);
    });
  }

  /** For the log, which cuts a long text: so the latest line comes first, and each without its time and source. */
  get lastWords(): string {
    const words = this.#said.trim().split('\n').reverse().join(' < ');
    return `${this.#program} said: ${words.replace(/\[\d+:.*?\] /g, '')}`;
  }

  /**
   * Asks for a window without tabs or address bar, which the protocol cannot make: a second start hands its command
   * line over and exits. `giveUp` ends that process, lest it become a browser of its own when ours is gone.
   */
  async requestAppWindow(address: string, giveUp: AbortSignal): Promise<void> {
    const flags = [`--app=${address}`, ...HIDDEN_WINDOW_FLAGS];
    // After days a system may clear its temporary folder of this link, but not of a socket in use. Windows has neither.
    this.#socket ??= await readlink(join(this.profile, 'SingletonSocket')).catch(() => undefined);
    const commandLine = [this.#program, ...commonFlags(), ...flags];
    const handedOver = this.#socket && (await handOver(this.#socket, this.profile, commandLine));
    if (handedOver || giveUp.aborted) return;
    const messenger = this.#spawn(flags, 'ignore').on('error', () => {});
    giveUp.addEventListener('abort', () => messenger.exitCode === null && signalGroup(messenger.pid, 'SIGKILL'));
  }

  /** Resolves when the browser and its profile are gone. */
  async end(): Promise<void> {
    this.pipe.browser.post('Browser.close');
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), END_TIMEOUT_MS);
    await this.#cleanedUp;
    clearTimeout(timer);
  }

  #spawn(flags: string[], stdio: StdioOptions): ChildProcess {
    return spawn(this.#program, [`--user-data-dir=${this.profile}`, ...commonFlags(), ...flags], {
      stdio,
      // In a group of its own, so that Ctrl+C reaches the app alone and its pages can still save.
      detached: IN_OWN_GROUP,
      // On Linux, what the browser would leave in the user's own folders goes with the profile.
      env: {
        ...environmentForOthers(),
        ...(process.platform === 'linux' && { TMPDIR: this.profile, CHROME_CONFIG_HOME: this.profile }),
      },
    });
  }
}

/** The nearest a window comes to being created hidden: positions off the screen are pulled back. */
const HIDDEN_WINDOW_FLAGS = ['--window-position=0,0', '--window-size=1,1'];

/** There no program can place its windows, nor bring back a minimised one. So X is preferred where both are there. */
export function isOnWayland(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && Boolean(process.env.WAYLAND_DISPLAY);
}

function startFlags({ headless, debuggingPort }: BrowserMode): string[] {
  return [
    '--remote-debugging-pipe',
    '--no-startup-window',
    // The start waits for the network's own process, which has nothing to do here and on Linux has no sandbox either.
    ...(process.platform === 'linux' ? ['--enable-features=NetworkServiceInProcess2'] : []),
    ...(headless ? ['--headless=new', '--screen-info={1600x1000}'] : isOnWayland() ? [] : HIDDEN_WINDOW_FLAGS),
    ...(debuggingPort ? ['--remote-debugging-port=0'] : []),
    // It would keep a page process ready for the next window. Tests start it for one window, and very often.
    `--disable-features=${[...UNWANTED_FEATURES, ...(debuggingPort ? ['SpareRendererForSitePerProcess'] : [])].join()}`,
  ];
}

function commonFlags(): string[] {
  return [
    ...QUIET_FLAGS,
    ...NO_NETWORK_FLAGS,
    // The browser refuses to run as root with its sandbox.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // By itself, the browser takes Wayland only in a session that a login screen has started.
    ...(process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    ...(isOnWayland() ? ['--ozone-platform=wayland'] : []),
  ];
}
