import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { environmentForOthers } from '@tarrowind/shared/processes/own-variables.ts';
import { goesAhead } from './cancellable.ts';
import type { Application, Cancellable } from './desktop-platform.ts';
import { startCommand } from './system/start-command.ts';

const APP_NAME = 'Vextal Tarrowind';
const QUIT_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
/** A signal that is repeated this long after the one before means "now". Sooner, it is a parent passing Ctrl+C on. */
const INSISTING_MS = { from: 1000, to: 30_000 };
const EXIT_TIMEOUT_MS = 5000;

/** What the app says about itself. */
export interface ApplicationFacts {
  packaged: boolean;
  version: string;
  resources: string;
  executable: string;
}

interface Surroundings {
  /** Asks every window to close, and tells whether all did. */
  closeWindows(): boolean;
  dispose(): Promise<void>;
  startAgain?: (() => void) | undefined;
}

type QuitHandler = (event: Cancellable) => void;

/** The life of the main process: it stays until it is told to quit, and then leaves nothing behind. */
export class NodeApplication implements Application {
  packaged: boolean;
  version: string;
  readonly resources: string;
  readonly executable: string;
  readonly #surroundings: Surroundings;
  readonly #quitRequested: QuitHandler[] = [];
  readonly #aboutToQuit: QuitHandler[] = [];
  /** Holds the process without ever waking it. */
  readonly #keepAlive = setInterval(() => {}, LONGEST_TIMER_MS);
  #lastSignalAt = Number.NEGATIVE_INFINITY;
  #relaunch = false;
  #phase: 'running' | 'quitting' | 'exiting' = 'running';

  constructor(facts: ApplicationFacts, surroundings: Surroundings) {
    this.packaged = facts.packaged;
    this.version = facts.version;
    this.resources = facts.resources;
    this.executable = facts.executable;
    this.#surroundings = surroundings;
    for (const signal of QUIT_SIGNALS) process.on(signal, this.#onSignal);
  }

  get paths(): Application['paths'] {
    return {
      home: homedir(),
      applicationData: join(configurationFolder(), APP_NAME),
      get downloads() {
        return downloadsFolder();
      },
    };
  }

  onQuitRequested(handler: QuitHandler): void {
    this.#quitRequested.push(handler);
  }

  onAboutToQuit(handler: QuitHandler): void {
    this.#aboutToQuit.push(handler);
  }

  quit(): void {
    if (this.#phase !== 'running' || !allAgree(this.#quitRequested) || !this.#surroundings.closeWindows()) return;
    // From here a second quit must not cut short the shutdown that the last hooks may have begun.
    this.#phase = 'quitting';
    if (allAgree(this.#aboutToQuit)) this.exit(0);
  }

  relaunch(): void {
    this.#relaunch = true;
  }

  exit(code: number): void {
    if (this.#phase === 'exiting') return;
    this.#phase = 'exiting';
    const leave = () => {
      if (this.#relaunch) (this.#surroundings.startAgain ?? this.#startAgain)();
      process.exit(code);
    };
    setTimeout(leave, EXIT_TIMEOUT_MS);
    this.#surroundings.dispose().then(leave, leave);
  }

  /** Lets go of the process. One that is exiting keeps its signals, so that none interrupts the clean-up. */
  dispose(): void {
    clearInterval(this.#keepAlive);
    if (this.#phase === 'exiting') return;
    for (const signal of QUIT_SIGNALS) process.off(signal, this.#onSignal);
  }

  readonly #onSignal = (): void => {
    const elapsed = performance.now() - this.#lastSignalAt;
    this.#lastSignalAt = performance.now();
    if (elapsed >= INSISTING_MS.from && elapsed <= INSISTING_MS.to) this.exit(1);
    else this.quit();
  };

  /**
   * An installed app goes through its launcher, which after an update leads to the new version. What said that it began at
   * login is not passed on: whoever has it start again is there, and expects its window.
   */
  readonly #startAgain = (): void => {
    const asBefore = { program: process.execPath, args: [...process.execArgv, ...process.argv.slice(1)] };
    const { program, args } = this.packaged ? startCommand(this.executable) : asBefore;
    const options = { detached: true, stdio: 'ignore', windowsHide: true, env: environmentForOthers() } as const;
    spawn(program, args, options).unref();
  };
}

function allAgree(handlers: QuitHandler[]): boolean {
  return goesAhead((event) => {
    for (const handler of handlers) handler(event);
  });
}

function configurationFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  const windows = process.platform === 'win32';
  const named = windows ? process.env.APPDATA : process.env.XDG_CONFIG_HOME;
  return named && isAbsolute(named) ? named : join(homedir(), windows ? 'AppData/Roaming' : '.config');
}

/** Linux desktops name the folder in the user's language, and say so in one small file. */
function downloadsFolder(): string {
  try {
    const folders = readFileSync(join(configurationFolder(), 'user-dirs.dirs'), 'utf8');
    const [, inHome, path] = /^XDG_DOWNLOAD_DIR="(\$HOME)?(\/.*)"$/m.exec(folders) ?? [];
    if (path) return inHome ? join(homedir(), path) : path;
  } catch {
    // No other system has that file.
  }
  return join(homedir(), 'Downloads');
}
