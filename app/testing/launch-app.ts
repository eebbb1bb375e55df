import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DesktopDriver } from '@tarrowind/platform/desktop/testing/desktop-driver.ts';
import { tarrowindStatus } from '@tarrowind/shared/control-socket/calls.ts';
import { resetTarrowindClientCache } from '@tarrowind/shared/control-socket/client.ts';
import { TARROWIND_SOCKET_ENV } from '@tarrowind/shared/control-socket/protocol.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { NODE_VARIABLES } from '@tarrowind/shared/processes/own-variables.ts';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import { TRIAL_PROGRAM } from '../../scripts/trial/trial-app.ts';
import { NODE_FLAGS } from '../node-flags.ts';
import type { Installation } from '../shell/life/installation.ts';

const BUILT_MAIN = join(import.meta.dirname, '..', '..', 'build', 'app', 'main.js');
const ALTERED_MAIN = join(import.meta.dirname, 'altered-main.ts');
const START_TIMEOUT_MS = 60_000;
const STOP_TIMEOUT_MS = 8000;

export interface LaunchOptions {
  /** The app's home folder, with a short path. Launch in it again for a restart or a second instance. */
  home: string;
  args?: string[];
  /** Added to this process's environment, from which the app also has `VEXTAL_STAND_IN`. It has no display. */
  env?: NodeJS.ProcessEnv;
  /** Other pages, another version and the like. Without this it is the built app, as its launcher starts it. */
  installation?: Partial<Installation> & {
    asInstalled?: boolean;
    /** The app is killed before its first change on the disk that matches this pattern, as "<kind> <path>". */
    diesBefore?: string;
  };
  /**
   * What then runs: the source of `altered-main.ts`, unless a test run has it built (`built-app.ts`). Its folder comes first
   * on the search path.
   */
  alteredMain?: string;
  /** The built app as `npm start` runs it, with the key of its protected storage in this home. */
  asTrial?: boolean;
}

/**
 * The real app as a child process in test mode, with Playwright on its windows. It needs no test runner: whoever
 * launches it calls `stop`.
 *
 * @example
 * const app = launchApp({ home });
 * const page = await app.desktop.page('onboarding.html');
 * await app.stop();
 */
export function launchApp(options: LaunchOptions): LaunchedApp {
  return new LaunchedApp(options);
}

export class LaunchedApp {
  readonly desktop: DesktopDriver;
  readonly process: ChildProcess;
  /** Resolves to the exit code; null when a signal ended it. */
  readonly exited: Promise<number | null>;
  /** What it wrote to standard output and error, where error boxes go in test mode. */
  output = '';
  readonly #configuration: string;

  constructor({ home, args = [], env, installation, alteredMain = ALTERED_MAIN, asTrial }: LaunchOptions) {
    mkdirSync(home, { recursive: true });
    this.#configuration = join(home, '.config', 'vextal');
    this.desktop = new DesktopDriver(mkdtempSync(join(home, '.desktop-')));
    const built = asTrial ? [TRIAL_PROGRAM, home] : [BUILT_MAIN];
    const entry = installation ? [alteredMain, JSON.stringify(installation)] : built;
    this.process = spawn(process.execPath, [...NODE_FLAGS, ...entry, ...args], {
      env: {
        // Or each new home would compile the sources again. Tests name a folder of their own.
        NODE_COMPILE_CACHE: join(tmpdir(), 'node-compile-cache'),
        ...withoutUsersDesktop(process.env, dirname(alteredMain)),
        ...NODE_VARIABLES,
        HOME: home,
        USERPROFILE: home,
        ...this.desktop.env,
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on('data', (text) => {
        this.output += text;
      });
    }
    this.exited = once(this.process, 'close').then(([code]) => code);
  }

  /** What the control socket of this home answers, whichever instance holds it. */
  status(): Promise<DaemonStatus | undefined> {
    resetTarrowindClientCache();
    const env = { [TARROWIND_SOCKET_ENV]: join(this.#configuration, 'run', 'tarrowind.sock') };
    return tarrowindStatus({ env, timeoutMs: START_TIMEOUT_MS });
  }

  /** Waits until start-up is over and the tray is there. */
  async started(): Promise<void> {
    for (const end = performance.now() + START_TIMEOUT_MS; !this.desktop.tray(); await sleep(5)) {
      if (this.#hasEnded() || performance.now() > end) throw new Error(`The app did not start.\n${this.output}`);
    }
  }

  log(): string {
    return readFileSync(join(this.#configuration, 'logs', 'tarrowind.log'), 'utf8');
  }

  /** Asks it to quit, and insists when a draft holds it back. Does nothing once it has ended. */
  async stop(): Promise<void> {
    this.process.kill();
    const insist = setTimeout(() => this.process.kill(), 1500);
    const force = setTimeout(() => this.process.kill('SIGKILL'), STOP_TIMEOUT_MS);
    await this.exited;
    clearTimeout(insist);
    clearTimeout(force);
  }

  #hasEnded(): boolean {
    return this.process.exitCode !== null || this.process.signalCode !== null;
  }
}

/** Outside the test runner the environment is the user's own, and would lead to their desktop, agents and files. */
function withoutUsersDesktop(env: NodeJS.ProcessEnv, firstPlace: string): NodeJS.ProcessEnv {
  const usersOwn =
    /^(XDG_|DBUS_|DISPLAY$|WAYLAND_DISPLAY$|CODEX_HOME$|CLAUDE_CONFIG_DIR$|(LOCAL)?APPDATA$|VEXTAL_(?!STAND_IN$))/;
  const harmless = Object.entries(env).filter(([name]) => !usersOwn.test(name));
  const withAgents = withStandInAgents(Object.fromEntries(harmless));
  const path = searchPathName(withAgents);
  return { ...withAgents, [path]: [firstPlace, withAgents[path]].join(delimiter) };
}
