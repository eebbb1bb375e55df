import type { BlockReason, FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { sessionModeOf } from '../../engine/account/session-mode.ts';
import type { FerylContext, FindFerylContext } from '../../engine/core.ts';
import { readProjectChoices } from '../store/project-choices.ts';
import { FerylSyncBusyError } from '../store/workspace-lock.ts';
import { FolderWatch } from './folder-watch.ts';
import { HiddenAgentsMd } from './hidden-agents-md.ts';
import { ImportedMemories } from './imported-memories.ts';
import { Schedule } from './schedule.ts';
import { watchedFolders } from './watched-folders.ts';

export interface CoordinatorOptions {
  log: Logger;
  clientVersion: string;
  home: string;
  context: FindFerylContext;
  /** Every folder in which the user works with an agent, whoever is signed in. */
  workspaces: () => string[];
  /** Hears of every pass that learned the account's edition. */
  onReport?: ((report: FerylSyncReport) => void) | undefined;
  /** The clock of the passes, which pace their uploads by days and months. */
  now?: () => number;
}

interface PassOptions {
  /** Where an agent has started or the person has chosen, if that may not be the latest. */
  checkout?: string | undefined;
  dryRun?: boolean;
  syncNow?: boolean;
}

/** Runs the passes of memory sync, one at a time: at the start, regularly, after the agents wrote, and on demand. */
export class Passes {
  readonly imported = new ImportedMemories();
  lastReport: FerylSyncReport | null = null;
  /** Where that is from. What the person chooses is about this checkout. */
  shownCheckout: string | undefined;
  /** Why a pass could not run, until one has. */
  failure: Sentence | undefined;

  readonly #options: CoordinatorOptions;
  /** Whatever changes the state waits its turn here, so nothing in this app contends for the workspace's lock. */
  readonly #queue = new SerialQueue();
  readonly #schedule = new Schedule((reason) => this.#runAuto(reason));
  readonly #watch = new FolderWatch(() => this.#schedule.noteSourceEvent());
  readonly #hiddenAgentsMd: HiddenAgentsMd;
  /** For the passes of all turns that have been asked for since it was made. */
  #stopping = new AbortController();
  /** That of the turn under way. */
  #signal = this.#stopping.signal;
  #running = false;
  #autoWaits = false;
  #lackedContext = false;
  /** The last note of each checkout. */
  readonly #notes = new Map<string, symbol>();
  /** Where an outage or another program held up an agent's pass, until one has worked in the latest checkout. */
  readonly #heldUp = new Set<string>();
  /** Likewise where a choice is yet to be carried out in full, whatever held that up. */
  readonly #unfinished = new Set<string>();
  /** The checkouts that had a pass since anything changed, and since the last regular one. */
  readonly #inStep = new Set<string>();
  /** Whose mode let the last pass only look. Once that is off, no checkout is in step any more. */
  #paused: FerylContext | undefined;

  constructor(options: CoordinatorOptions) {
    this.#options = options;
    // What a person has written there raises a question, which the next pass asks.
    this.#hiddenAgentsMd = new HiddenAgentsMd(options.log, () => this.#schedule.noteSourceEvent());
  }

  get running(): boolean {
    return this.#running;
  }

  start(): void {
    this.#schedule.start();
    void this.#hiddenAgentsMd.look(this.#options.workspaces());
    void this.#runAuto('startup');
  }

  /** A pass under way finishes the write in hand and stores what it has done. */
  async stop(): Promise<void> {
    this.#schedule.stop();
    this.#stopping.abort();
    await this.#hiddenAgentsMd.stop();
    await this.#queue.run(() => this.#watch.follow([]));
    this.#stopping = new AbortController();
  }

  inTurn<T>(work: () => Promise<T>): Promise<T> {
    const { signal } = this.#stopping;
    return this.#queue.run(() => {
      this.#signal = signal;
      return work();
    });
  }

  /**
   * From now on no pass that runs or waits begins another write: its text may be the one that this work keeps back. The
   * pass at the end of the work sends the rest. One follows where the latest agent works, if that is elsewhere: its files
   * may tell that text too.
   */
  async breakingOff<T>(work: () => Promise<T>): Promise<T> {
    // While the app quits, this one's pass is to be broken off too.
    if (!this.#stopping.signal.aborted) {
      this.#stopping.abort();
      this.#stopping = new AbortController();
    }
    // Asked at once: an agent that starts meanwhile brings about a pass of its own, which the screen shows.
    const latest = this.#options.context().catch(() => undefined);
    const result = this.inTurn(work);
    void this.inTurn(async () => {
      // Whatever broke this off sees to it, or the next start.
      if (this.#signal.aborted) return;
      // If it failed, it ended before its pass.
      await result.catch(() => this.runOnce('manual', 'choice', { checkout: this.shownCheckout }));
      const checkout = (await latest)?.ferylRoot;
      if (checkout && checkout !== this.shownCheckout) await this.runOnce('auto', 'choice', { checkout });
    });
    return result;
  }

  /** Someone who has just signed in or linked the folder should not wait for the regular pass. */
  noteContext(): void {
    if (!this.#lackedContext) return;
    this.#lackedContext = false;
    void this.#runAuto('set-up');
  }

  /**
   * An agent that starts in another checkout must not read there what was forgotten in the last. Agents that work in two
   * at once bring about no pass after the other by this: only news or the regular pass puts a checkout out of step.
   */
  noteCheckout(ferylRoot: string): void {
    const note = Symbol();
    this.#notes.set(ferylRoot, note);
    void this.inTurn(async () => {
      // The agent asks for its context just now.
      await restWhenDue();
      // Noted again, it has a later turn: the latest checkout comes last.
      if (this.#schedule.stopped || this.#notes.get(ferylRoot) !== note) return;
      if (this.#inStep.has(ferylRoot)) await this.#noticeEndOfPause();
      const isDue = !this.#inStep.has(ferylRoot) && !this.#signal.aborted;
      if (isDue) await this.runOnce('auto', 'checkout', { checkout: ferylRoot });
      // What a person has decided meanwhile does not wait for this checkout, and holds there too.
      if (this.#signal.aborted) this.noteCheckout(ferylRoot);
    });
  }

  /** Only from within the queue. Never fails: null says that no pass could run, and one will be tried again. */
  async runOnce(
    trigger: 'auto' | 'manual',
    reason: string,
    { checkout, ...options }: PassOptions = {},
  ): Promise<FerylSyncReport | null> {
    const { log, onReport } = this.#options;
    // The screen may get no report that ends this one.
    this.#running = reason !== 'choice';
    if (trigger === 'manual' || reason === 'poll') this.#inStep.clear();
    try {
      const context = await this.#options.context(checkout).catch(() => undefined);
      this.#lackedContext = !context;
      const report = context ? await this.#pass(context, trigger, options) : null;
      if (context && report) {
        const { written = [], removed = [] } = report.delivery.result ?? {};
        if (written.length + removed.length > 0) {
          this.#inStep.clear();
          const files = [...written.map((path) => `wrote ${path}`), ...removed.map((path) => `removed ${path}`)];
          log.info(`feryl sync in ${redactForLog(context.ferylRoot)}: ${files.join(', ')}`);
        }
        const hasWorked = !report.dryRun && report.mode !== 'unknown' && !this.#signal.aborted;
        if (hasWorked) this.failure = undefined;
        if (hasWorked || this.#paused) this.#inStep.add(context.ferylRoot);
        const isFinished = hasWorked && !report.blocked && report.errors.length === 0;
        if (isFinished) this.#unfinished.delete(context.ferylRoot);
        else if (checkout && reason !== 'checkout') this.#unfinished.add(context.ferylRoot);
        if (hasWorked && !checkout) {
          this.#unfinished.delete(context.ferylRoot);
          for (const root of this.#unfinished)
            void this.inTurn(() => this.runOnce('auto', 'choice', { checkout: root }));
          this.#unfinished.clear();
          // The latest comes last here too, if there is news by then.
          for (const root of [...this.#heldUp, context.ferylRoot]) this.noteCheckout(root);
          this.#heldUp.clear();
        }
      }
      await this.#renewWatches(report?.mode === 'none' ? undefined : context);
      if (!context || !report) return null;

      const { mode, writes, blocked } = report;
      log.debug(`feryl sync (${trigger}/${reason}): mode=${mode} written=${writes.written} blocked=${blocked ?? '-'}`);
      if (blocked === 'status_unavailable') this.#tryAgain(checkout);
      // The screen keeps its list while a choice is carried out elsewhere.
      const isShown = reason !== 'choice' || context.ferylRoot === this.shownCheckout;
      if (isShown && (mode === 'feryl' || mode === 'paid')) {
        this.lastReport = report;
        this.shownCheckout = context.ferylRoot;
        onReport?.(report);
      }
      return report;
    } catch (failure) {
      const isBusy = failure instanceof FerylSyncBusyError;
      this.failure = isBusy ? failure.sentence : told(log, 'feryl sync failed', failure);
      this.#tryAgain(isBusy ? checkout : undefined);
      return null;
    } finally {
      this.#running = false;
    }
  }

  #tryAgain(checkout: string | undefined): void {
    if (checkout) this.#heldUp.add(checkout);
    this.#schedule.scheduleRetry();
  }

  /** A pass that already waits will see whatever this one would have. */
  async #runAuto(reason: string): Promise<void> {
    if (this.#autoWaits) return;
    this.#autoWaits = true;
    await this.inTurn(async () => {
      this.#autoWaits = false;
      if (!this.#schedule.stopped) await this.runOnce('auto', reason);
    });
  }

  async #pass(context: FerylContext, trigger: 'auto' | 'manual', options: PassOptions): Promise<FerylSyncReport> {
    const { home, clientVersion, now = Date.now } = this.#options;
    const { api, ferylRoot, projectId } = context;
    const pause = await this.#pauseOf(context);
    const dryRun = options.dryRun || pause !== null;
    const { runMemorySync } = await import('../sync/run.ts');
    const extraItems = this.imported.of(projectId);
    const report = await runMemorySync({
      ...options,
      extraItems,
      log: this.#options.log,
      api,
      ferylRoot,
      projectId,
      home,
      trigger,
      dryRun,
      clientVersion,
      signal: this.#signal,
      now,
    });
    report.blocked ??= pause;
    this.imported.settle(extraItems, report);
    return report;
  }

  /** Why a pass may only look. In doubt nothing is uploaded. */
  async #pauseOf(context: FerylContext): Promise<BlockReason | null> {
    const pause = await context.pausedBy().then(
      (level) => (level ? 'private_mode' : null),
      (failure) => {
        this.#options.log.debug(`feryl sync only looks, private mode is unknown: ${errorMessage(failure)}`);
        return 'status_unavailable' as const;
      },
    );
    if (this.#paused && !pause) this.#inStep.clear();
    this.#paused = pause ? context : undefined;
    return pause;
  }

  /** The service is only asked once its replies to others no longer tell of a mode. */
  async #noticeEndOfPause(): Promise<void> {
    const context = this.#paused;
    if (!context) return;
    const { privateSession, readOnlySession } = await sessionModeOf(context.accountId);
    if (!privateSession && !readOnlySession) await this.#pauseOf(context);
  }

  async #renewWatches(context: FerylContext | undefined): Promise<void> {
    if (this.#schedule.stopped) return;
    void this.#hiddenAgentsMd.look(this.#options.workspaces());
    try {
      const workspace = context && { ...context, home: this.#options.home };
      // Not from the state, which may be megabytes to parse.
      const choices = workspace && (await readProjectChoices(workspace.home, workspace.projectId));
      const folders = workspace && choices ? await watchedFolders(workspace, choices) : [];
      await this.#watch.follow(folders, [], context && [context.ferylRoot]);
    } catch (failure) {
      this.#options.log.debug(`feryl watcher not renewed: ${errorMessage(failure)}`);
    }
  }
}
