/*
 * Switches Claude Code's native memory between the editor and the account service, and reads its
 * state and a report. Takeover, restore and the two plain switches go through `#change`, which
 * queues the work, then has the watcher look again and adds that state to the answer. The state
 * and report reads skip the queue. A takeover passes the sign-in, edition and private mode checks
 * in that order, and each can end it as a refusal before the ingest code is loaded.
 */
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { ageOf } from '@tarrowind/shared/age.ts';
import type {
  MemoryReport,
  MemorySwitchResult,
  NativeMemoryState,
  RestoreResult,
  TakeoverResult,
} from '@tarrowind/shared/app-records/memory-takeover.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures, modeRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { gatedFeatureMessage, isSyncTierAccount } from '../../engine/account/edition.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import { scanClaudeMemoryDirs } from '../../memory/takeover/claude-folders.ts';
import { type AutoMemoryMode, setNativeAutoMemory } from '../../memory/takeover/claude-switch.ts';
import type { NativeMemoryWatcher } from '../../memory/takeover/watcher.ts';
import type { PrivateModeFacade } from './private-mode.ts';

type Mode = Pick<PrivateModeFacade, 'currentLevel'>;

const STATE_LIFETIME_MS = 5000;
/**
 * The two limits differ at the edge: a state aged exactly 5000 ms is still reused (`>`), while a
 * report aged exactly 15 minutes is fetched again (`>=`).
 */
const REPORT_LIFETIME_MS = 15 * 60_000;
const REPORT_DAYS = 7;

const SWITCH_FAILURES = {
  disable: "couldn't turn native auto-memory off",
  off: "couldn't hand memory back to the editor",
};

/** Who manages Claude Code's memory. Changes run one at a time, and each answers with the state that it left. */
export class MemoryTakeoverFacade {
  readonly #log: Logger;
  readonly #tokens: TokenKeeper;
  readonly #watcher: NativeMemoryWatcher;
  readonly #mode: Mode;
  /**
   * A change must not call another public change from inside its work, since the inner one would
   * wait for the outer to end. `#switch` stays outside the queue, so a change can call it.
   */
  readonly #changes = new SerialQueue();
  /**
   * Holds the promise, not the report, so calls that arrive during a fetch share it. One account
   * fits: after an account switch the next call replaces the entry.
   */
  #memoryReportCache: { at: number; accountId: string; report: Promise<MemoryReport | null> } | undefined;

  constructor(log: Logger, tokens: TokenKeeper, watcher: NativeMemoryWatcher, mode: Mode) {
    this.#log = log;
    this.#tokens = tokens;
    this.#watcher = watcher;
    this.#mode = mode;
  }

  /** The watcher's own checks are hours apart, too far for someone who presses "Refresh". */
  async getNativeMemoryState(): Promise<NativeMemoryState> {
    const watcher = this.#watcher;
    const state = watcher.getState();
    if (!state || ageOf(state.checkedAt) > STATE_LIFETIME_MS) return watcher.checkNow();
    // A state of up to five seconds is reused by way of `refreshSignedIn`; if that gives nothing,
    // the state stands as it was.
    return (await watcher.refreshSignedIn()) ?? state;
  }

  async signedInAccountIsFeryl(): Promise<boolean> {
    const accountId = await signedInAccount(this.#tokens);
    return !!accountId && isSyncTierAccount(await createAccountApiClient(accountId), accountId);
  }

  takeoverNativeMemory(): Promise<TakeoverResult> {
    const refused = (reason: NonNullable<TakeoverResult['reason']>) => ({
      status: 'refused' as const,
      reason,
      completed: [],
      disabled: false,
    });
    return this.#change(async () => {
      const accountId = await signedInAccount(this.#tokens);
      if (!accountId) return refused('not signed in');
      const api = await createAccountApiClient(accountId);
      if (await isSyncTierAccount(api, accountId)) return refused(gatedFeatureMessage('takeover'));
      const { liveDirs: dirs } = await scanClaudeMemoryDirs();
      const refusal = () => this.#modeRefusal();
      // Without live folders the mode is not asked, and the takeover runs with an empty list. The
      // ingest gets the function `refusal`, not this answer, so it can ask again later.
      const paused = dirs.length > 0 && (await refusal());
      if (paused) return refused(paused);
      // Most people never take over or restore, so that code loads when they do.
      const { createNativeMemoryIngest } = await import('../../memory/takeover/ingest.ts');
      const { takeOverNativeMemoryDirs } = await import('../../memory/takeover/takeover.ts');
      const ingest = createNativeMemoryIngest({ api, accountId, refusal, cwd: homedir() });
      return takeOverNativeMemoryDirs({ dirs, ingest, log: this.#log });
    });
  }

  /** The agent's memory is turned on first: files that came back while it stayed off would serve nobody. */
  restoreNativeMemoryDir(memoryDir: string): Promise<RestoreResult> {
    return this.#change(async () => {
      // The folder must turn up in a fresh scan, so no other path reaches the restore. `resolve`
      // makes the given path absolute and drops a trailing slash: `/a/b/` finds `/a/b`.
      const archived = (await scanClaudeMemoryDirs()).archivedDirs.find((dir) => dir === resolve(memoryDir));
      if (!archived) {
        throw new Failure(memoryFailures.notArchived, 'memory dir is not a currently-archived native memory dir');
      }
      await this.#switch('off');
      const { restoreClaudeMemoryArchive } = await import('../../memory/takeover/archive.ts');
      return { report: await restoreClaudeMemoryArchive(archived) };
    });
  }

  disableNativeMemoryOnly(): Promise<MemorySwitchResult> {
    return this.#change(async () => {
      if (!(await this.signedInAccountIsFeryl())) return this.#switch('disable');
      return { changed: false, refused: gatedFeatureMessage('disable_native') };
    });
  }

  enableNativeMemoryOnly(): Promise<MemorySwitchResult> {
    return this.#change(() => this.#switch('off'));
  }

  /** Never fails. No report is an answer too, and is kept as long as one. */
  async getMemoryReport(): Promise<MemoryReport | null> {
    const accountId = await signedInAccount(this.#tokens);
    if (!accountId) return null;
    // A report fetched at 10:00 serves until just before 10:15. Nothing is awaited between this
    // test and the assignment, so two calls can't both start a fetch.
    if (this.#memoryReportCache?.accountId !== accountId || ageOf(this.#memoryReportCache.at) >= REPORT_LIFETIME_MS) {
      this.#memoryReportCache = { at: Date.now(), accountId, report: this.#fetchReport(accountId) };
    }
    return this.#memoryReportCache.report;
  }

  #change<Result extends object>(work: () => Promise<Result>): Promise<Result & { state: NativeMemoryState }> {
    return this.#changes.run(async () => {
      const result = await work().catch(async (error) => {
        this.#log.warn(`native memory change failed: ${redactForLog(errorMessage(error))}`);
        // Part of it may have happened, and the windows learn that from the check.
        await this.#watcher.checkAfterChange();
        throw error;
      });
      return { ...result, state: await this.#watcher.checkAfterChange() };
    });
  }

  async #switch(mode: AutoMemoryMode): Promise<{ changed: boolean }> {
    const result = await setNativeAutoMemory(mode);
    if (result.status !== 'failed') return { changed: result.status === 'applied' };
    const { detail, failure } = result;
    throw new Failure(UNEXPLAINED, `${SWITCH_FAILURES[mode]}: ${detail}`, { cause: failure });
  }

  /** Asked before anything is sent: the service would refuse the memories only after that. */
  async #modeRefusal(): Promise<Sentence | undefined> {
    try {
      const level = await this.#mode.currentLevel();
      // No level means no refusal, and `read_only` looks up `read_only_mode`. A mode that can't be
      // learned blocks as well: the sentence returned below counts as a refusal, so nothing is
      // sent on a guess.
      return level && modeRefusals[`${level}_mode`];
    } catch (failure) {
      return told(this.#log, 'native memory stays, private mode is unknown', failure);
    }
  }

  /**
   * Must not reject: the promise is cached, and a rejection would be repeated to later callers for
   * up to 15 minutes.
   */
  async #fetchReport(accountId: string): Promise<MemoryReport | null> {
    try {
      const api = await createAccountApiClient(accountId);
      return (await isSyncTierAccount(api, accountId)) ? null : await api.report({ days: REPORT_DAYS });
    } catch (error) {
      this.#log.debug(`memory report unavailable: ${errorMessage(error)}`);
      return null;
    }
  }
}

/**
 * A status that can't be read counts as signed out: a takeover is then refused, and the report is
 * null.
 */
async function signedInAccount(tokens: TokenKeeper): Promise<string | undefined> {
  return (await tokens.accountStatus().catch(() => undefined))?.accountId;
}
