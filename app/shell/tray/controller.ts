import type { AgentActivity } from '@tarrowind/core/agent/service/run/live-runs.ts';
import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import { lookUpTimeZone } from '@tarrowind/core/control-room/facades/private-mode.ts';
import type { DesktopSystem, Tray } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { ageOf } from '@tarrowind/shared/age.ts';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryDrift, NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type {
  PrivateModeDuration,
  PrivateModeLevel,
  PrivateModeState,
} from '@tarrowind/shared/app-records/private-mode.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import { activePrivateModeState } from '../../windows/bridge/records/active-private-mode.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import { TrayIcons } from './icon.ts';
import { buildMenu, type MenuActions, type TrayActions } from './menu.ts';
import { modeFailureNotice } from './mode-failure-notice.ts';
import { type TrayState, trayAppearance, trayTooltip } from './status.ts';

const STATUS_REFRESH_MS = 15_000;
const ACTIVITY_REFRESH_MS = 500;
const INVENTORY_REFRESH_MS = 5 * 60_000;
const MODE_PATIENCE_MS = 2000;

type TrayDesktop = Pick<DesktopSystem, 'openTray' | 'opener' | 'showNotice'>;

/** What one refresh learnt from the engine. */
interface Reading {
  status: DaemonStatus;
  privacy: PrivateModeState | undefined;
  feryl: boolean;
}

/**
 * Owns the tray icon with its tooltip and menu, and keeps them true. A stopped controller does not start again.
 *
 * @example
 * const tray = new TrayController(engine, { openOnboarding, openManager, openRemember, quit }, desktop);
 * await tray.start();
 */
export class TrayController {
  readonly #engine: Engine;
  readonly #actions: MenuActions;
  readonly #desktop: TrayDesktop;
  readonly #inventory = new SingleFlight<void>();
  readonly #timers: NodeJS.Timeout[] = [];
  #modeExpiryTimer: NodeJS.Timeout | undefined;
  #shown: { tray: Tray; icons: TrayIcons } | undefined;
  #stopped = false;

  #refreshesBegun = 0;
  #newestRefreshShown = 0;
  #lastStatus: Reading | undefined;
  #statusUnavailable = false;
  #activity: AgentActivity = { running: 0, waiting: 0 };
  #integrationStatuses: readonly IntegrationInspection[] = [];
  #integrationCheckedAt = 0;
  #appUpdateState: AppUpdateState | undefined;
  #drift: NativeMemoryDrift | undefined;

  constructor(engine: Engine, actions: TrayActions, desktop: TrayDesktop) {
    this.#engine = engine;
    this.#desktop = desktop;
    this.#actions = {
      ...actions,
      openAddress: (address) => this.#logFailure('opening from the tray', this.#openAddress(address)),
      syncNow: () => this.#thenRefresh('tray sync', engine.account.syncNow('tray')),
      setPrivateMode: (duration, level) => this.#thenRefresh('private mode change', this.#changeMode(duration, level)),
    };
  }

  /** Shows the icon, and resolves when it tells the first status. */
  async start(): Promise<void> {
    const icons = await TrayIcons.load();
    const tray = await this.#desktop.openTray({
      image: icons.trayIcon('gray'),
      toolTip: trayTooltip('gray'),
      // On macOS a click belongs to the menu.
      ...(process.platform !== 'darwin' && { onClick: () => this.#actions.openManager() }),
    });
    if (this.#stopped) return tray.destroy();
    this.#shown = { tray, icons };

    if (this.#engine.services.agent) {
      this.#refreshActivity();
      this.#timers.push(setInterval(() => this.#refreshActivity(), ACTIVITY_REFRESH_MS));
    }
    await this.refresh();
    if (!this.#stopped) this.#timers.push(setInterval(() => this.refreshInBackground(), STATUS_REFRESH_MS));
  }

  stop(): void {
    this.#stopped = true;
    for (const timer of this.#timers) clearInterval(timer);
    clearTimeout(this.#modeExpiryTimer);
    this.#shown?.tray.destroy();
    this.#shown = undefined;
  }

  /** Why the user sees no icon, if so. */
  problem(): Sentence | undefined {
    return this.#shown?.tray.problem();
  }

  /** Reads the status and shows it. When it cannot be read, the last one stays, marked as unavailable. */
  async refresh(): Promise<void> {
    if (!this.#shown) return;
    if (this.#isInventoryDue()) void this.refreshIntegrations({ quietly: true });
    const turn = ++this.#refreshesBegun;
    const reading = await this.#read();
    // A slow service must not bring back what a later refresh has replaced, such as an account that has signed out.
    if (turn < this.#newestRefreshShown) return;
    this.#newestRefreshShown = turn;
    this.#statusUnavailable = !reading;
    this.#lastStatus = reading ?? this.#lastStatus;
    this.#renderStatus();
  }

  refreshInBackground(): void {
    void this.#refreshQuietly();
  }

  /** Takes stock of the integrations, or joins the inventory under way, and then refreshes. Never fails. */
  async refreshIntegrations({ quietly = false } = {}): Promise<void> {
    await this.#inventory.run(() => this.#takeInventory(quietly));
    await this.#refreshQuietly();
  }

  setAppUpdateState(state: AppUpdateState): void {
    this.#appUpdateState = state;
    this.refreshInBackground();
  }

  setNativeMemoryState(state: NativeMemoryState): void {
    this.#drift = state.drift ?? undefined;
    this.refreshInBackground();
  }

  noteFerylReport(): void {
    this.refreshInBackground();
  }

  async #read(): Promise<Reading | undefined> {
    const status = await this.#engine.status.buildStatus().catch(() => undefined);
    if (!status || this.#stopped) return undefined;
    if (!isAccountReady(status)) return { status, privacy: undefined, feryl: false };
    // The next refresh is the next try.
    const mode = this.#engine.privateMode.getPrivateMode({ retries: 0 }).catch(() => this.#lastPrivacyOf(status));
    const feryl = await this.#engine.nativeMemory.signedInAccountIsFeryl().catch(() => false);
    const late = setTimeout(() => this.#showFirstMenu({ status, privacy: undefined, feryl }), MODE_PATIENCE_MS);
    const privacy = await mode;
    clearTimeout(late);
    return { status, privacy, feryl };
  }

  /** Where the network hangs, the mode takes a quarter of a minute, and without a menu the app would seem dead. */
  #showFirstMenu(reading: Reading): void {
    if (this.#newestRefreshShown > 0) return;
    this.#lastStatus = reading;
    this.#renderStatus();
  }

  /** An outage does not end private mode, so the account's last answer stands in for one that cannot be had. */
  #lastPrivacyOf({ auth }: DaemonStatus): PrivateModeState | undefined {
    const last = this.#lastStatus;
    return last?.status.auth.account_id === auth.account_id ? last?.privacy : undefined;
  }

  #refreshActivity(): void {
    const { running, waiting } = this.#engine.nativeAgent.nativeAgentActivity();
    if (running === this.#activity.running && waiting === this.#activity.waiting) return;
    this.#activity = { running, waiting };
    this.#renderStatus();
  }

  #isInventoryDue(): boolean {
    return !this.#inventory.current && ageOf(this.#integrationCheckedAt) >= INVENTORY_REFRESH_MS;
  }

  async #takeInventory(quietly: boolean): Promise<void> {
    const keep = (found: readonly IntegrationInspection[]) => {
      this.#integrationStatuses = found;
    };
    await this.#logFailure(
      'integration inventory',
      this.#engine.integrations.inspectIntegrations({ quietly }).then(keep),
    );
    this.#integrationCheckedAt = Date.now();
  }

  #renderStatus(): void {
    if (!this.#shown) return;
    const { tray, icons } = this.#shown;
    const now = Date.now();
    const state = this.#stateAt(now);
    const { color, mode, activity, toolTip, title } = trayAppearance(state);
    tray.setImage(icons.trayIcon(color, mode, activity));
    if (process.platform === 'darwin') tray.setTitle(title);
    tray.setToolTip(toolTip);
    if (state.privacy?.until) lookUpTimeZone();
    tray.setMenu(buildMenu(state, this.#actions, now));
    this.#armModeExpiry(state.privacy?.until, now);
  }

  #stateAt(now: number): TrayState {
    const { status, privacy, feryl } = this.#lastStatus ?? {};
    const memorySync = this.#engine.services.memory.ferylCoordinator;
    return {
      status,
      statusUnavailable: this.#statusUnavailable,
      isStarting: this.#newestRefreshShown === 0,
      privacy: privacy && activePrivateModeState(privacy, now),
      memorySync: feryl ? { summary: memorySync?.traySummary() ?? null } : undefined,
      activity: this.#activity,
      integrations: this.#integrationCheckedAt === 0 ? undefined : this.#integrationStatuses,
      appUpdate: this.#appUpdateState,
      drift: this.#drift,
    };
  }

  /** The ring goes at the mode's end by the clock alone, since the service may be out of reach just then. */
  #armModeExpiry(until: string | null | undefined, now: number): void {
    clearTimeout(this.#modeExpiryTimer);
    if (!until || until === 'infinity') return;
    const expire = () => {
      this.#renderStatus();
      this.refreshInBackground();
    };
    this.#modeExpiryTimer = setTimeout(expire, Math.min(Date.parse(until) - now, LONGEST_TIMER_MS)).unref();
  }

  /** The click would seem to do nothing. */
  async #openAddress(address: string): Promise<void> {
    try {
      await this.#desktop.opener.openAddress(address);
    } catch (failure) {
      const body = sentenceOf(failure);
      if (body && !this.#stopped) this.#desktop.showNotice({ title: 'Vextal — Couldn’t open the link', body });
      throw failure;
    }
  }

  /** The menu has closed by the time this fails, and the user would go on as if the mode had changed. */
  async #changeMode(duration: PrivateModeDuration, level: PrivateModeLevel): Promise<void> {
    try {
      await this.#engine.privateMode.setPrivateMode(duration, level);
    } catch (failure) {
      if (!this.#stopped) this.#desktop.showNotice(modeFailureNotice(duration, level, failure));
      throw failure;
    } finally {
      this.#actions.refreshMode();
    }
  }

  #thenRefresh(name: string, work: Promise<unknown>): void {
    void this.#logFailure(name, work).then(() => this.refreshInBackground());
  }

  #refreshQuietly(): Promise<void> {
    return this.#logFailure('tray refresh', this.refresh());
  }

  async #logFailure(name: string, work: Promise<unknown>): Promise<void> {
    await work.catch((error) => this.#engine.log.debug(`${name} failed: ${errorMessage(error)}`));
  }
}
