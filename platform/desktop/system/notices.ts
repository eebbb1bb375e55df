/*
 * Delivers desktop notices by a script on macOS and Windows, and over the session bus elsewhere.
 * `show` returns at once and sends failures to the log, so callers never wait or catch. On the
 * bus, clicks arrive as signals that are matched to their notice by its id; on Windows the
 * script's own output reports them. When the app quits, `settled` has to be awaited before the bus
 * is disposed of, as `createSystem` does.
 */
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { DesktopLog, DesktopNotice } from '../desktop-platform.ts';
import { escapeMarkup } from './escape-markup.ts';
import type { BusService, SessionBus } from './session-bus.ts';
import { macScript, outputOf, powerShell } from './system-programs.ts';

const notifications: BusService = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

/**
 * Upper limit on how long quitting waits for notices still on their way to the bus.
 */
const LAST_NOTICE_MS = 1000;

/**
 * Title and body come in as environment variables, so PowerShell never parses their text as code.
 * The message loop ends at a click or after ten seconds, and `Dispose` then takes the icon away.
 */
const WINDOWS_BALLOON = `
  Add-Type -AssemblyName System.Windows.Forms, System.Drawing
  $icon = [Windows.Forms.NotifyIcon]@{ Icon = [Drawing.SystemIcons]::Information; Visible = $true }
  $icon.add_BalloonTipClicked({ [Console]::Write('clicked'); [Windows.Forms.Application]::Exit() })
  $timer = [Windows.Forms.Timer]@{ Interval = 10000; Enabled = $true }
  $timer.add_Tick({ [Windows.Forms.Application]::Exit() })
  $icon.ShowBalloonTip(10000, $env:NOTICE_TITLE, $env:NOTICE_BODY, 'None')
  [Windows.Forms.Application]::Run()
  $icon.Dispose()`;

/** Shows desktop notices and hears clicks on them, except on macOS, which tells a script of none. */
export class Notices {
  readonly #bus: SessionBus;
  readonly #log: DesktopLog;
  readonly #overBus = new SerialQueue();
  /**
   * Keyed by the id that `Notify` returned. An entry goes when its notice closes, so the map does
   * not grow with notices long gone.
   */
  readonly #clickHandlers = new Map<unknown, () => void>();
  #listening: Promise<unknown> | undefined;

  constructor(bus: SessionBus, log: DesktopLog) {
    this.#bus = bus;
    this.#log = log;
  }

  show(notice: DesktopNotice): void {
    this.#deliver(notice).catch((error) => this.#log(`notices unavailable: ${errorMessage(error)}`));
  }

  /** For a notice of the app's last moments. Elsewhere than on Linux a program shows it that outlives the app. */
  settled(): Promise<void> {
    return waitAtMost(LAST_NOTICE_MS, this.#overBus.settled());
  }

  async #deliver(notice: DesktopNotice): Promise<void> {
    const { title, body, onClick } = notice;
    if (process.platform === 'darwin') {
      await outputOf(macScript('app.displayNotification(values.body, { withTitle: values.title });', { title, body }));
    } else if (process.platform === 'win32') {
      // Resolves only once the script has ended, which can be some ten seconds after the balloon
      // appeared.
      const outcome = await outputOf(powerShell(WINDOWS_BALLOON, { NOTICE_TITLE: title, NOTICE_BODY: body }));
      if (outcome === 'clicked') onClick?.();
    } else {
      await this.#overBus.run(() => this.#deliverOverBus(notice));
    }
  }

  async #deliverOverBus({ title, body, onClick }: DesktopNotice): Promise<void> {
    const capabilities = await this.#bus.call<string[]>(notifications, 'GetCapabilities');
    // With markup, `a < b` must be sent as `a &lt; b`; a server without it would show those
    // entities literally.
    const text = capabilities.includes('body-markup') ? escapeMarkup(body) : body;
    const actions = onClick && capabilities.includes('actions') ? ['default', 'Open'] : [];
    // Listening comes before `Notify`, or a quick click could be signalled while nobody hears it.
    if (actions.length > 0) await this.#listenForClicks();
    // The sender's name, no notice to replace, no icon, no hints, and the desktop's own display time.
    const values = ['Vextal Tarrowind', 0, '', title, text, actions, {}, -1];
    const id = await this.#bus.call<number>(notifications, 'Notify', 'susssasa{sv}i', ...values);
    if (onClick && actions.length > 0) this.#clickHandlers.set(id, onClick);
  }

  #listenForClicks(): Promise<unknown> {
    // The promise is stored, not its result, so later notices share the same two listeners and no
    // click is handled twice.
    this.#listening ??= Promise.all([
      this.#bus.listen(notifications, { member: 'ActionInvoked' }, ([id]) => this.#clickHandlers.get(id)?.()),
      this.#bus.listen(notifications, { member: 'NotificationClosed' }, ([id]) => this.#clickHandlers.delete(id)),
    ]);
    return this.#listening;
  }
}
