/*
 * Decides when each agent's plugin is checked for an update, and carries out changes to the on/off
 * choices. Every piece of work passes through one serial queue, mostly by way of `#enqueue`, which
 * refuses it once stopping has begun and loads the settings before running it. Checks come from
 * three sides: the background tick for hosts that are due, a short timer after a host is switched
 * on, and `checkNow` on request. All of them end in `#check`, which passes enabled hosts to a
 * `CheckRun` and reports one entry per target.
 */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateCheckReport,
  AutoUpdateHostState,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { CheckRun } from './check-run.ts';
import { AutoUpdateSettings, nowIso } from './settings.ts';
import { byHost, SWITCHED_OFF } from './settings-file.ts';
import type { Updater } from './update-attempt.ts';

const CHECK_INTERVAL_MS = 360 * 60_000;
/**
 * Much shorter than the check interval, because a tick only asks which hosts are due. A host last
 * checked at 00:00 is passed over by a tick at 05:50 and taken by the one at 06:05.
 */
const TICK_MS = 15 * 60_000;
/** Hosts that are switched on together share one check. */
const IMMEDIATE_DELAY_MS = 100;

/** Keeps the plugin current in each agent for which the user has switched that on. Its work runs one at a time. */
export class PluginAutoUpdateCoordinator {
  readonly #manager: Updater;
  readonly #log: Logger;
  readonly #onUpdated: (() => void) | undefined;
  readonly #settings = new AutoUpdateSettings();
  readonly #queue = new SerialQueue();
  readonly #stopping = new AbortController();
  readonly #pendingImmediateTargets = new Set<IntegrationHostId>();
  #tick: NodeJS.Timeout | undefined;
  #backgroundCheck: Promise<void> | undefined;
  #immediateCheckTimer: NodeJS.Timeout | undefined;
  /**
   * The check that follows a switch-on, kept with its hosts while it is queued or running so that
   * `checkNow` can share its report.
   */
  #immediateCheck: { hosts: IntegrationHostId[]; report: Promise<AutoUpdateCheckReport> } | undefined;

  /** @param onUpdated called after a check that has updated the plugin of an agent, or of several */
  constructor(manager: Updater, log: Logger, onUpdated?: () => void) {
    this.#manager = manager;
    this.#log = log;
    this.#onUpdated = onUpdated;
  }

  async start(): Promise<void> {
    // The empty work loads the settings, so the lines below read stored entries rather than the
    // switched-off defaults.
    await this.#enqueue(() => {});
    // Asked after the wait, since another `start` or a `stop` may have come in while the file was
    // being read.
    if (this.#tick || this.#stopping.signal.aborted) return;
    this.#tick = setInterval(() => this.#scheduleCheck((hostId) => this.#isDue(hostId)), TICK_MS).unref();
    // Whatever kept Cursor's owner in doubt may have been put right while the app was not running.
    const { enabled, lastResult } = this.#settings.of('cursor');
    // Read now rather than inside the check, so it reflects the result stored before this start.
    // It lets Cursor be checked even though its six hours are not over.
    const cursorWaits = enabled && lastResult?.kind === 'skipped-ownership-unresolved';
    this.#scheduleCheck((hostId) => this.#isDue(hostId) || (hostId === 'cursor' && cursorWaits));
  }

  async stop(): Promise<void> {
    // Aborted first, so that `#enqueue` refuses new work before the wait for the queue begins.
    this.#stopping.abort();
    clearInterval(this.#tick);
    clearTimeout(this.#immediateCheckTimer);
    await this.#queue.settled();
  }

  /** Nothing before `start` and while stopping. */
  updateOwnership(): DaemonStatus['update_ownership'] {
    // A set `#tick` also means that the settings are loaded. Before that, every host would be
    // reported as owned by `host`.
    if (!this.#tick || this.#stopping.signal.aborted) return undefined;
    return byHost((hostId) => (this.#settings.of(hostId).enabled ? 'tarrowind' : 'host'));
  }

  getState(): Promise<PluginAutoUpdateState> {
    return this.#enqueue(() => this.#settings.snapshot());
  }

  /** A host that is switched on is checked in a moment. */
  setHostEnabled(hostId: IntegrationHostId, enabled: boolean): Promise<PluginAutoUpdateState> {
    return this.#enqueue(async () => {
      const before = this.#settings.of(hostId);
      // Saved before anything is scheduled: if the write fails, the promise rejects and no check
      // follows.
      await this.#settings.replace(hostId, { ...before, enabled });
      // Only the change from off to on asks for a check. Setting a host to on again leaves the
      // timer alone.
      if (!enabled) this.#pendingImmediateTargets.delete(hostId);
      else if (!before.enabled) this.#scheduleImmediateCheck(hostId);
      return this.#settings.snapshot();
    });
  }

  /** Switches the host off and forgets its history. */
  prepareHostRemoval(hostId: IntegrationHostId): Promise<PluginAutoUpdateState> {
    this.#pendingImmediateTargets.delete(hostId);
    return this.#enqueue(async () => {
      await this.#settings.replace(hostId, SWITCHED_OFF);
      // Deleted a second time because a `setHostEnabled` queued ahead of this work may have added
      // the host again after the first deletion.
      this.#pendingImmediateTargets.delete(hostId);
      return this.#settings.snapshot();
    });
  }

  /**
   * After a removal that came to nothing: gives the host back what it had before. Also while stopping, since one that the
   * app's end cut short comes to nothing too.
   */
  async undoHostRemoval(hostId: IntegrationHostId, before: AutoUpdateHostState): Promise<void> {
    // Goes to the queue directly, since `#enqueue` would throw once stopping has begun.
    await this.#queue.run(() => {
      // The user may have switched it on again meanwhile.
      const enabled = before.enabled || this.#settings.of(hostId).enabled;
      return this.#settings.replace(hostId, { ...before, enabled });
    });
  }

  async recordManualUpdateSuccess(hostId: IntegrationHostId): Promise<void> {
    const outcome = { kind: 'succeeded', detail: 'Vextal was updated successfully' } as const;
    await this.#enqueue(() => this.#settings.recordResult(hostId, outcome));
  }

  /** Checks the one host, or all, whether due or not. */
  async checkNow(only?: IntegrationHostId): Promise<AutoUpdateCheckReport> {
    const targets = only ? [only] : codingAgentIds;
    // This check covers them, so the timer need not check the same hosts again.
    for (const hostId of targets) this.#pendingImmediateTargets.delete(hostId);
    const running = this.#immediateCheck;
    const others = targets.filter((hostId) => !running?.hosts.includes(hostId));
    const checkOthers = () => this.#enqueue(() => this.#check(others));
    // With nothing in common there is nothing to share, and one ordinary check does. Otherwise, if
    // the running check has Cursor and all agents are asked for, Cursor's result comes from that
    // report and the other agents get a check of their own.
    if (!running || others.length === targets.length) return checkOthers();

    // The second check is queued at once and runs behind the first. It is left out when the
    // running one already covers every target.
    const [joined, later] = await Promise.all([running.report, others.length > 0 ? checkOthers() : undefined]);
    const results = [...joined.hosts, ...(later?.hosts ?? [])];
    return {
      startedAt: joined.startedAt,
      finishedAt: (later ?? joined).finishedAt,
      hosts: targets.flatMap((hostId) => results.filter((result) => result.hostId === hostId)),
    };
  }

  async #enqueue<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    // Thrown inside an async method, so callers get a rejected promise and not an exception.
    if (this.#stopping.signal.aborted) throw new Failure(UNEXPLAINED, 'Plugin auto-update coordinator is stopping');
    return this.#queue.run(() => this.#settings.ensureLoaded().then(work));
  }

  #isDue(hostId: IntegrationHostId): boolean {
    const { enabled, lastCheckedAt } = this.#settings.of(hostId);
    // A host that was never checked is due at once.
    return enabled && (lastCheckedAt === null || Date.now() - Date.parse(lastCheckedAt) >= CHECK_INTERVAL_MS);
  }

  /** Dropped while an earlier one is still waiting or running. */
  #scheduleCheck(isWanted: (hostId: IntegrationHostId) => boolean): void {
    // The filter runs when the queue reaches this check, so it sees settings that are loaded and
    // include the changes made by earlier work.
    const check = () => this.#check(codingAgentIds.filter(isWanted));
    // `#logFailure` turns a rejection into a log entry, so the field is cleared after a failed
    // check too and later ticks can schedule again.
    this.#backgroundCheck ??= this.#logFailure(this.#enqueue(check)).then(() => {
      this.#backgroundCheck = undefined;
    });
  }

  #scheduleImmediateCheck(hostId: IntegrationHostId): void {
    this.#pendingImmediateTargets.add(hostId);
    // Each switch-on restarts the delay. Hosts switched on at 0 ms and 60 ms are checked together
    // at about 160 ms.
    clearTimeout(this.#immediateCheckTimer);
    this.#immediateCheckTimer = setTimeout(() => this.#checkSwitchedOn(), IMMEDIATE_DELAY_MS).unref();
  }

  async #checkSwitchedOn(): Promise<void> {
    // `delete` returns true only for a host that was in the set, so this line both picks the hosts
    // and empties the set.
    const hosts = codingAgentIds.filter((hostId) => this.#pendingImmediateTargets.delete(hostId));
    if (hosts.length === 0 || this.#stopping.signal.aborted) return;
    const check = { hosts, report: this.#enqueue(() => this.#check(hosts)) };
    // Set before the wait, so that a `checkNow` arriving meanwhile finds it.
    this.#immediateCheck = check;
    await this.#logFailure(check.report);
    // A later switch-on may have put its own check here by now, and that one must stay.
    if (this.#immediateCheck === check) this.#immediateCheck = undefined;
  }

  async #check(targets: readonly IntegrationHostId[]): Promise<AutoUpdateCheckReport> {
    const startedAt = nowIso();
    const hosts: AutoUpdateCheckReport['hosts'] = [];
    let run: CheckRun | undefined;
    for (const hostId of targets) {
      // Asked when the host's turn comes, since it may have been switched off after the check was
      // queued.
      if (this.#settings.of(hostId).enabled) {
        // Loaded and created for the first enabled host, then shared by the rest of this check.
        run ??= new (await import('./check-run.ts')).CheckRun(this.#manager, this.#settings, this.#stopping.signal);
        hosts.push({ hostId, ...(await run.check(hostId)) });
      } else hosts.push({ hostId, kind: 'skipped-disabled', at: startedAt });
    }
    for (const { hostId, kind, detail } of hosts) {
      const level = kind === 'failed' || kind === 'blocked' ? 'warn' : 'info';
      this.#log[level](`plugin auto-update check ${hostId}: ${kind}${detail ? ` — ${redactForLog(detail)}` : ''}`);
    }
    // Called once per check, however many agents were updated.
    if (hosts.some(({ kind }) => kind === 'succeeded')) this.#onUpdated?.();
    return { startedAt, finishedAt: nowIso(), hosts };
  }

  async #logFailure(check: Promise<unknown>): Promise<void> {
    await check.catch((error) => this.#log.debug(`plugin auto-update: ${errorMessage(error)}`));
  }
}
