import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { type FolderIdentity, sameLoginAccount } from '../../../engine/identity/folder-identity.ts';
import { SOON_MS, throughOutage } from '../../outages.ts';
import { isStopped, type NativeRun, type RunAttempt } from '../run/run.ts';
import { accessChange } from '../run/stop-causes.ts';
import { assertCaptureWritable } from './capture-policy.ts';
import { isItsOwnRealPath } from './folders.ts';
import type { Ground } from './ground.ts';
import { SharedCheck } from './shared-check.ts';

const MAX_FRESH_MS = 3000;
const MAX_COUNT = 1_000_000;
const KEPT_DURATIONS = 64;
/** A coding agent gives up on a tool after two minutes, and its next call would queue behind this one. */
const TOOL_MS = 75_000;

interface Checks {
  identity: SharedCheck<FolderIdentity>;
  /** The identity, and the workflow's guard after it. */
  live: SharedCheck<FolderIdentity>;
}

/**
 * Whether a run still has the authority that it started with. The service's answer is shared between a run's askers
 * and kept for three seconds, as long as the sign-in and the folder on this computer are still the same.
 */
export class LiveAuthority {
  readonly #ground: Ground;
  readonly #checkFreshMs: number;
  /** Dropping a run's record also keeps the answers that are still on their way from counting later. */
  readonly #checks = new WeakMap<RunAttempt, Checks>();

  constructor(ground: Ground, checkFreshMs = MAX_FRESH_MS) {
    if (!Number.isSafeInteger(checkFreshMs) || checkFreshMs < 0 || checkFreshMs > MAX_FRESH_MS) {
      throw new Error('Invalid authority check window');
    }
    this.#ground = ground;
    this.#checkFreshMs = checkFreshMs;
  }

  /**
   * The run's identity, if it may go on. Ask before every effect. An outage is waited out, here and in its requests:
   * each of them names what it is for, and so counts once.
   */
  async current(run: NativeRun): Promise<FolderIdentity> {
    const identity = await this.throughOutage(run, () => this.check(run));
    return { ...identity, request: (...asked) => this.throughOutage(run, () => identity.request(...asked)) };
  }

  /**
   * For a step of the run that is harmless to repeat. A stop ends the wait at once, and what is left to do after it is
   * tried once, for a few seconds, since a quit waits for that.
   */
  throughOutage<T>(run: NativeRun, step: () => Promise<T>, patienceMs = patienceOf(run)): Promise<T> {
    const { signal } = run.attempt.controller;
    if (signal.aborted) return within(SOON_MS, step());
    return throughOutage(() => unlessAborted(step(), signal), { signal, patienceMs });
  }

  /** As `current`, for whoever has to hear of an outage at once. */
  async check(run: NativeRun): Promise<FolderIdentity> {
    // A look at many files, which leaves the disk to a prompt in hand.
    await restWhenDue();
    assertGoing(run);
    const identity = (await this.#reused(run, 'live', true)) ?? (await this.#askLive(run));
    assertGoing(run);
    return identity;
  }

  /** For reporting usage. */
  async usageIdentity(run: NativeRun): Promise<FolderIdentity> {
    assertReportable(run);
    const identity = await this.#sharedIdentity(run, true);
    assertReportable(run, 'Usage reconciliation authority changed');
    return identity;
  }

  /** Always asks, and does not mind that the run was stopped. */
  async validatedIdentity(run: NativeRun): Promise<FolderIdentity> {
    const { folders, policy } = this.#ground;
    const identity = await folders.identity(run.cwd);
    policy.assertCapturePolicy(identity, run.request.allowMemoryWrites);
    if (run.cli) policy.assertCliPolicy(identity);
    const isSameProject =
      sameLoginAccount(identity, run) && identity.accountId === run.accountId && identity.projectId === run.projectId;
    if (isSameProject && identity.subject !== run.subject) throw changed('signed_out');
    if (!isSameProject || !(await isItsOwnRealPath(run.cwd))) throw changed('project_boundary');
    assertCaptureWritable(run);
    return identity;
  }

  /** Whether nothing has changed that this computer can see without the service. */
  async sameLocalSession(run: NativeRun, identity: FolderIdentity): Promise<boolean> {
    const answers = await Promise.all([
      identity.assertDeviceSession().then(
        () => true,
        () => false,
      ),
      isItsOwnRealPath(run.cwd),
    ]);
    return answers.every(Boolean);
  }

  /** The run's next check goes to the service. */
  forget(run: NativeRun): void {
    this.#checks.delete(run.attempt);
  }

  async #sharedIdentity(run: NativeRun, counted: boolean): Promise<FolderIdentity> {
    const reused = await this.#reused(run, 'identity', counted);
    assertCaptureWritable(run);
    if (reused) return reused;
    const checks = this.#checksOf(run);
    return checks.identity.ask(
      () => this.#perform(run, checks, counted, () => this.validatedIdentity(run)),
      () => Date.now(),
    );
  }

  #askLive(run: NativeRun): Promise<FolderIdentity> {
    const { attempt } = run;
    const checks = this.#checksOf(run);
    const checkIdentity = async () => {
      try {
        const identity = await this.#sharedIdentity(run, false);
        // A sign-out names its cause as it aborts: a check that was already under way must not clear that.
        if (!attempt.controller.signal.aborted) attempt.accessCause = undefined;
        return identity;
      } catch (failure) {
        attempt.accessCause = accessChange(failure) ?? attempt.accessCause;
        throw failure;
      }
    };
    const check = async () => {
      const identity = await checkIdentity();
      if (!attempt.workflowGuard) return identity;
      await attempt.workflowGuard();
      // The guard may have taken long.
      return checks.identity.kept ? identity : checkIdentity();
    };
    return checks.live.ask(
      () => this.#perform(run, checks, true, check),
      (identity) => (checks.identity.kept?.answer === identity ? checks.identity.kept.at : undefined),
    );
  }

  async #reused(run: NativeRun, which: keyof Checks, counted: boolean): Promise<FolderIdentity | undefined> {
    const checks = this.#checksOf(run);
    const identity = checks[which].kept?.answer;
    if (!identity) return undefined;
    if (!(await this.sameLocalSession(run, identity))) this.#drop(run, checks);
    if (this.#checks.get(run.attempt) !== checks) return undefined;
    if (counted) noteCheck(run);
    return identity;
  }

  async #perform(
    run: NativeRun,
    checks: Checks,
    counted: boolean,
    check: () => Promise<FolderIdentity>,
  ): Promise<FolderIdentity> {
    const startedAt = performance.now();
    try {
      return await withRequestMemo(check);
    } catch (failure) {
      this.#drop(run, checks);
      throw failure;
    } finally {
      if (counted) noteCheck(run, performance.now() - startedAt);
    }
  }

  #checksOf({ attempt }: NativeRun): Checks {
    const checks = this.#checks.get(attempt) ?? {
      identity: new SharedCheck(this.#checkFreshMs),
      live: new SharedCheck(this.#checkFreshMs),
    };
    this.#checks.set(attempt, checks);
    return checks;
  }

  #drop(run: NativeRun, checks: Checks): void {
    if (this.#checks.get(run.attempt) === checks) this.forget(run);
  }
}

function patienceOf({ attempt }: NativeRun): number | undefined {
  // The person who has just started the task wants to hear of an outage.
  if (!attempt.isAtWork && !attempt.isStage) return SOON_MS;
  return attempt.cliSession ? TOOL_MS : undefined;
}

/** What was used is told even of a stopped run, but not once the user has lost access or turned on Private mode. */
export function assertReportable(
  run: NativeRun,
  refusal = 'Usage reconciliation is unavailable for this cancelled execution',
): void {
  assertCaptureWritable(run);
  if (isStopped(run) && !run.usageStopRequested) throw new Error(refusal);
}

function assertGoing(run: NativeRun): void {
  assertCaptureWritable(run);
  if (isStopped(run)) throw new Error('The native run was cancelled');
}

function changed(nativeAccessChange: 'project_boundary' | 'signed_out'): Error {
  const code = nativeAccessChange === 'signed_out' ? 'NATIVE_SIGN_IN_REQUIRED' : 'NATIVE_PROJECT_CONFLICT';
  return Object.assign(codedError(code, 'Execution identity or workspace changed'), { nativeAccessChange });
}

/** Without a duration, the check was shared. */
function noteCheck({ snapshot }: NativeRun, durationMs?: number): void {
  snapshot.timing ??= {};
  const { timing } = snapshot;
  const counter = durationMs === undefined ? 'checksShared' : 'checks';
  timing[counter] = Math.min((timing[counter] ?? 0) + 1, MAX_COUNT);
  if (durationMs === undefined) return;
  timing.checkMs = [...(timing.checkMs ?? []), Math.min(Math.round(durationMs), LONGEST_TIMER_MS)].slice(
    -KEPT_DURATIONS,
  );
}
