import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { InterfaceDefinition, Message, MessageBus } from 'dbus-native';
import type { DesktopLog } from '../desktop-platform.ts';

const CALL_TIMEOUT_MS = 10_000;
/** A bus or a session's manager that an update or a crash restarts is back within a second. */
const RESTART_MS = 2000;

/** One interface of one object of a program on the bus. */
export interface BusService {
  destination: string;
  path: string;
  interface: string;
}

export const busDaemon: BusService = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** An interface of ours that others can call. */
export interface ServedInterface {
  signal(member: string, ...values: unknown[]): void;
  withdraw(): void;
}

/** The app's one connection to the Linux desktop's message bus, made at first use. Without a bus every use fails. */
export class SessionBus {
  /** Undefined when this session has no bus. */
  readonly address = sessionBusAddress();
  readonly #log: DesktopLog;
  readonly #onSessionEnd: (() => void) | undefined;
  #connection: Promise<MessageBus> | undefined;
  /** A bus that was never there has not ended. */
  #joined = false;
  #disposed = false;

  /** @param onSessionEnd called when the bus that was in use, or this desktop session's manager, is gone for good */
  constructor(log: DesktopLog, onSessionEnd?: () => void) {
    this.#log = log;
    this.#onSessionEnd = onSessionEnd;
  }

  /** Calls a method. Several results come as a list; variants come as their values, dictionaries as objects. */
  async call<Result>(service: BusService, member: string, signature = '', ...body: unknown[]): Promise<Result> {
    const bus = await this.#connect();
    const message: Message = { ...service, member, ...(signature && { signature, body }) };
    return bus.invoke<Result>(message, { timeout: CALL_TIMEOUT_MS });
  }

  /** Hears a service's signal from now on; with `subject`, only where that is its first value. */
  async listen(
    service: BusService,
    signal: { member: string; subject?: string },
    handler: (values: unknown[]) => void,
  ): Promise<void> {
    const { member, subject } = signal;
    const bus = await this.#connect();
    bus.signals.on(bus.mangle(service.path, service.interface, member), (values: unknown[] = []) => {
      if (subject === undefined || values[0] === subject) handler(values);
    });
    const rule = `type='signal',sender='${service.destination}',interface='${service.interface}',member='${member}'`;
    await this.call(busDaemon, 'AddMatch', 's', subject === undefined ? rule : `${rule},arg0='${subject}'`);
  }

  async serve(path: string, definition: InterfaceDefinition): Promise<ServedInterface> {
    const bus = await this.#connect();
    const served = (await import('dbus-native')).defineInterface(definition);
    await bus.export(path, served);
    return {
      signal(member, ...values) {
        if (bus.connection.stream.writable) served.emit[member]?.(...values);
      },
      withdraw: () => void bus.unexportInterface(path, definition.name),
    };
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    const bus = await this.#connection?.catch(() => undefined);
    bus?.connection.stream.destroy();
  }

  async #connect(): Promise<MessageBus> {
    if (this.#disposed) throw new Failure(UNEXPLAINED, 'the app is quitting');
    if (!this.address) throw new Failure(UNEXPLAINED, 'this session has no message bus');
    this.#connection ??= this.#open(this.address);
    return this.#connection;
  }

  async #open(busAddress: string): Promise<MessageBus> {
    const { sessionBus } = await import('dbus-native');
    const bus = sessionBus({ busAddress, plainValues: true, returnBigInt: true });
    bus.connection.on('error', (error: unknown) => {
      if (!this.#disposed) this.#log(`session bus unavailable: ${errorMessage(error)}`);
      // Closing is what fails the calls that wait.
      bus.connection.stream.destroy();
    });
    bus.connection.on('handlerError', (error: unknown) => this.#log(`desktop event failed: ${errorMessage(error)}`));
    if (this.#onSessionEnd) this.#watchSession(bus, busAddress, this.#onSessionEnd);
    return bus;
  }

  /** Linux tells a program without a window of a log-out in no other way. A bus that is slow to answer is not gone. */
  #watchSession(bus: MessageBus, busAddress: string, onEnd: () => void): void {
    let restart: NodeJS.Timeout | undefined;
    const afterRestart = (ask: () => void) => {
      clearTimeout(restart);
      restart = setTimeout(ask, RESTART_MS).unref();
    };
    const managers = sessionManagers();
    const askForManager = async () => {
      const names = await bus.invoke<string[]>({ ...busDaemon, member: 'ListNames' }, { timeout: 0 });
      if (!managers.some((name) => names.includes(name))) onEnd();
    };
    // What fails here has lost its connection, and that is heard below.
    const ignore = () => {};
    bus.connection.once('connect', () => {
      this.#joined = true;
      for (const subject of managers) {
        this.listen(busDaemon, { member: 'NameOwnerChanged', subject }, ([, , newOwner]) => {
          if (!newOwner) afterRestart(() => askForManager().catch(ignore));
        }).catch(ignore);
      }
    });
    bus.connection.once('close', (cause?: NodeJS.ErrnoException) => {
      if (!this.#joined) return;
      if (cause?.code === 'ENOENT' || cause?.code === 'ECONNREFUSED') return onEnd();
      afterRestart(() => {
        if (!this.#disposed) this.#connection = this.#open(busAddress);
      });
    });
  }
}

/**
 * The names of which one is on the bus for as long as this desktop session lasts. The bus may be shared with another
 * session of the same person, on another desktop. On Wayland, KDE outlasts its `ksmserver`.
 */
function sessionManagers(): string[] {
  const { XDG_CURRENT_DESKTOP: desktop, WAYLAND_DISPLAY: wayland } = process.env;
  const managers = new Map([
    ['KDE', wayland ? 'org.kde.KWinWrapper' : 'org.kde.ksmserver'],
    ['XFCE', 'org.xfce.SessionManager'],
    ['MATE', 'org.gnome.SessionManager'],
    ['X-Cinnamon', 'org.gnome.SessionManager'],
    ['GNOME', 'org.gnome.SessionManager'],
    ['LXQt', 'org.lxqt.session'],
  ]);
  return desktop ? desktop.split(':').flatMap((name) => managers.get(name) ?? []) : [...new Set(managers.values())];
}

function sessionBusAddress(): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: runtimeFolder } = process.env;
  if (address) return address;
  const socket = runtimeFolder && join(runtimeFolder, 'bus');
  return socket && existsSync(socket) ? `unix:path=${socket}` : undefined;
}
