import { ageOf } from '@tarrowind/shared/age.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { SyncStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { agentHost } from '../../engine/api/agent-host.ts';
import { KeyedTimers } from './keyed-timers.ts';
import { LocalEdits } from './local-edits.ts';
import { RealtimeSubscriptions } from './realtime-subscriptions.ts';
import { accountsOf, type SyncedWorkspaces, syncGroups } from './sync-groups.ts';
import { emptyPassResult, SyncPasses, type SyncPassResult } from './sync-pass.ts';

const POLL_MS = 60_000;
const BACKSTOP_MS = 5 * 60_000;
const CONTRACT_PASS_MS = 30_000;
const CHANGE_DEBOUNCE_MS = 500;
const LONGEST_GAP_MS = 30_000;
const STOP_LIMIT_MS = 10_000;

/** How long the next pass for an account's changes has to wait since the last one began, or since the first change. */
interface Pace {
  since: number;
  gapMs: number;
}

/** Decides when Claude Code's plan files and the workspaces' contracts are brought in step with the service. */
export class SyncEngine {
  readonly #log: Logger;
  readonly #workspaces: SyncedWorkspaces;
  readonly #edits: LocalEdits;
  readonly #passes: SyncPasses;
  readonly #realtime: RealtimeSubscriptions;
  readonly #pass = new SingleFlight<SyncPassResult>();
  readonly #changeTimers = new KeyedTimers();
  readonly #paces = new Map<string, Pace>();
  #intervals: NodeJS.Timeout[] = [];
  /** There while somebody is signed in; its end cuts short what was begun for them. */
  #session: AbortController | undefined;
  #stopped = false;

  constructor(log: Logger, workspaces: SyncedWorkspaces, notifier: Notifier) {
    const host = agentHost('claude-code');
    this.#log = log;
    this.#workspaces = workspaces;
    this.#edits = new LocalEdits(host.plansDir(), log, () => this.#inBackground(this.syncNow('local-edit')));
    this.#passes = new SyncPasses(log, workspaces, host, this.#edits, notifier);
    this.#realtime = new RealtimeSubscriptions(log, createAccountApiClient, (id) => this.#onRealtimeChange(id));
  }

  /** Runs no pass: the first comes with the first token. */
  start(): void {
    this.#edits.start();
    this.#intervals = [
      setInterval(() => this.#pollTick(), POLL_MS).unref(),
      setInterval(() => this.#syncContractsOnly(), CONTRACT_PASS_MS).unref(),
    ];
  }

  /** Pushes the edits that were still settling, but gives that no more than ten seconds. */
  async stop(): Promise<void> {
    // A running pass is cut short below, and may be the one that an edit has been waiting for.
    const mustFlush = this.#session !== undefined && (this.#edits.pending || this.#pass.current !== undefined);
    this.#stopped = true;
    for (const interval of this.#intervals) clearInterval(interval);
    this.#edits.stop();
    // A first pull can take minutes, and the flush has to wait for it.
    this.#endSession();
    this.#realtime.stop();

    await waitAtMost(STOP_LIMIT_MS, this.#finish(mustFlush));
  }

  status(): SyncStatus {
    return { mode: this.#session ? this.#realtime.mode() : 'off', ...this.#passes.times };
  }

  /** While a pass runs it answers with that one's result; what that pass missed waits for the next trigger. */
  syncNow(reason: string, { accountId }: { accountId?: string } = {}): Promise<SyncPassResult> {
    return this.#pass.run(async () =>
      this.#session ? this.#passes.runPass(reason, accountId, this.#session.signal) : emptyPassResult(),
    );
  }

  onTokenChanged(accessToken: string): void {
    if (this.#stopped) return;
    this.#session ??= new AbortController();
    this.#realtime.setAuth(accessToken);
    this.#inBackground(this.#reconcileAccounts());
  }

  onSignedOut(): void {
    this.#endSession();
    this.#inBackground(this.#realtime.setAccounts([]));
  }

  onWake(): void {
    this.#realtime.reconnectAll();
    this.#inBackground(this.syncNow('wake'));
  }

  #endSession(): void {
    this.#session?.abort();
    this.#session = undefined;
    this.#changeTimers.cancelAll();
  }

  async #finish(mustFlush: boolean): Promise<void> {
    await this.#pass.current?.catch(() => {});
    if (mustFlush) await this.#passes.flushUnsettledPlans();
    await this.#passes.contractsSettled();
  }

  async #reconcileAccounts(): Promise<void> {
    const groups = await syncGroups(this.#workspaces);
    if (this.#session) await this.#realtime.setAccounts(accountsOf(groups));
  }

  /** Each member's computer lists all projects for it, so the passes draw apart while a busy team's changes keep coming. */
  #onRealtimeChange(accountId: string): void {
    let pace = this.#paces.get(accountId);
    if (!pace || ageOf(pace.since) >= LONGEST_GAP_MS) {
      // Put off by each change, the pass would not come before they pause.
      if (this.#changeTimers.has(accountId)) return;
      pace = { since: Date.now(), gapMs: CHANGE_DEBOUNCE_MS };
      this.#paces.set(accountId, pace);
    }
    const { since, gapMs } = pace;
    this.#changeTimers.arm(accountId, Math.max(CHANGE_DEBOUNCE_MS, gapMs - ageOf(since)), () => {
      this.#paces.set(accountId, { since: Date.now(), gapMs: Math.min(2 * gapMs, LONGEST_GAP_MS) });
      this.#inBackground(this.syncNow('realtime-event', { accountId }));
    });
  }

  #pollTick(): void {
    if (!this.#session) return;
    const { mode, last_delta_at } = this.status();
    const [reason, periodMs] = mode === 'realtime' ? ['backstop', BACKSTOP_MS] : ['poll', POLL_MS];
    if (last_delta_at && ageOf(Date.parse(last_delta_at)) < periodMs) return;
    this.#inBackground(this.syncNow(reason));
    // For an account that was out of reach when the token came, or has been linked since.
    this.#inBackground(this.#reconcileAccounts());
  }

  #syncContractsOnly(): void {
    if (this.#session) this.#inBackground(this.#passes.syncContracts({ signal: this.#session.signal }));
  }

  /** The next trigger tries again. */
  #inBackground(work: Promise<unknown>): void {
    work.catch((error) => this.#log.debug(`background sync failed: ${errorMessage(error)}`));
  }
}
