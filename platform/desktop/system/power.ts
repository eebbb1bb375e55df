/*
 * Tells how long the user has been idle and whether the computer runs on battery. Callers get an
 * immediate answer from a `Sampler`, which runs the platform's slow query in the background: a
 * system program, a bus call or a read of `/sys`. These queries may throw; the constructor wraps
 * them so that a failure is logged and replaced by a fallback. Reading is what starts the
 * sampling, and `dispose` stops it.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { DesktopLog, Power } from '../desktop-platform.ts';
import { Sampler } from './sampler.ts';
import type { BusService, SessionBus } from './session-bus.ts';
import { outputOf, powerShell } from './system-programs.ts';

const gnomeIdleMonitor: BusService = {
  destination: 'org.gnome.Mutter.IdleMonitor',
  path: '/org/gnome/Mutter/IdleMonitor/Core',
  interface: 'org.gnome.Mutter.IdleMonitor',
};

const screenSaver: BusService = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
};

/**
 * The array stands for the structure that the call fills: its size of 8 bytes, then the tick of
 * the last input. The unchecked subtraction survives the 32-bit wrap: a last input at 4294967000
 * and a count now at 704 give 1000.
 */
const WINDOWS_IDLE_MILLISECONDS = `
  Add-Type -Namespace Tarrowind -Name Idle -MemberDefinition '
    [DllImport("user32.dll")] static extern bool GetLastInputInfo([In, Out] uint[] info);
    public static uint Milliseconds() {
      uint[] info = { 8, 0 };
      GetLastInputInfo(info);
      return unchecked((uint)Environment.TickCount - info[1]);
    }'
  [Tarrowind.Idle]::Milliseconds()`;

/**
 * Idle time and battery state. Until a first sample is in, the user counts as present. Where the system cannot tell,
 * the computer counts as plugged in and untouched since the app started, so that work that waits for quiet gets done.
 */
export class SampledPower implements Power {
  readonly #idle: Sampler<number> | undefined;
  readonly #battery: Sampler<boolean>;

  constructor(bus: SessionBus, log: DesktopLog) {
    // `Sampler` does not catch what its measure throws, so both readings turn an error into a
    // value here.
    const orElse = <Value>(what: string, error: unknown, value: Value) => {
      log(`${what} unavailable: ${errorMessage(error)}`);
      return value;
    };
    // Only Linux needs the bus. Without an address each sample would fail and log again, so
    // `idleSeconds` gives the uptime directly.
    if (process.platform !== 'linux' || bus.address) {
      this.#idle = new Sampler(() => readIdleSeconds(bus).catch((error) => orElse('idle time', error, uptime())));
    }
    this.#battery = new Sampler(() => readOnBattery().catch((error) => orElse('battery state', error, false)));
  }

  idleSeconds(): number {
    return this.#idle ? (this.#idle.read() ?? 0) : uptime();
  }

  onBattery(): boolean {
    return this.#battery.read() ?? false;
  }

  dispose(): void {
    this.#idle?.stop();
    this.#battery.stop();
  }
}

function uptime(): number {
  return Math.floor(process.uptime());
}

async function readIdleSeconds(bus: SessionBus): Promise<number> {
  // Converts printed text with its line break as well as a number or big integer from the bus:
  // 95400 milliseconds end as 95 seconds.
  const milliseconds = Number(await readIdleMilliseconds(bus));
  if (Number.isNaN(milliseconds)) throw new Failure(UNEXPLAINED, 'the system gave no number');
  return Math.floor(milliseconds / 1000);
}

async function readIdleMilliseconds(bus: SessionBus): Promise<unknown> {
  if (process.platform === 'win32') return outputOf(powerShell(WINDOWS_IDLE_MILLISECONDS));
  if (process.platform === 'darwin') {
    const registry = await outputOf({ program: '/usr/sbin/ioreg', args: ['-r', '-d', '1', '-c', 'IOHIDSystem'] });
    // The registry counts in nanoseconds: 5000000000 becomes 5000. Without a match this is NaN,
    // which `readIdleSeconds` turns into a failure.
    return Number(/"HIDIdleTime" = (\d+)/.exec(registry)?.[1]) / 1e6;
  }
  // KDE, the one desktop that answers the second call, does so in milliseconds.
  return bus.call(gnomeIdleMonitor, 'GetIdletime').catch(() => bus.call(screenSaver, 'GetSessionIdleTime'));
}

async function readOnBattery(): Promise<boolean> {
  if (process.platform === 'darwin') {
    return (await outputOf({ program: '/usr/bin/pmset', args: ['-g', 'batt'] })).includes("'Battery Power'");
  }
  if (process.platform === 'win32') {
    const script =
      'Add-Type -AssemblyName System.Windows.Forms; [Windows.Forms.SystemInformation]::PowerStatus.PowerLineStatus';
    return (await outputOf(powerShell(script))).trim() === 'Offline';
  }
  return runsOnBattery('/sys/class/power_supply');
}

/** Whether Linux's list of power supplies shows the computer's own battery draining with no charger connected. */
export async function runsOnBattery(folder: string): Promise<boolean> {
  const supplies = await Promise.all((await readdir(folder)).map((name) => readSupply(join(folder, name))));
  // A mouse or a headset lists its battery here too.
  const own = supplies.filter(({ scope }) => scope !== 'Device');
  // A connected charger counts even while the battery drains: USB with online 1 beside a
  // discharging BAT0 gives false.
  const charger = own.some(({ type, online }) => type !== 'Battery' && online === '1');
  return !charger && own.some(({ type, status }) => type === 'Battery' && status === 'Discharging');
}

async function readSupply(folder: string) {
  // Not every supply has all four files, so one that cannot be read must not fail the rest. The
  // comparisons need the line break trimmed.
  const read = async (name: string) => (await readFile(join(folder, name), 'utf8').catch(() => '')).trim();
  const [type, scope, online, status] = await Promise.all(['type', 'scope', 'online', 'status'].map(read));
  return { type, scope, online, status };
}
