/** One task in one session of a CLI: from the registration of its turn until its process is gone. */

import { setTimeout as sleep } from 'node:timers/promises';
import { failureFacts, isCliSignInRefusal } from '@tarrowind/shared/agent/errors.ts';
import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { nativeCodeMessages } from '@tarrowind/shared/failures/tasks.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { sinceStart } from '@tarrowind/shared/network/service-clock.ts';
import { forgetProcess, noteProcess } from '@tarrowind/shared/processes/process-notes.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import type { AgentCliLocator } from '../../../cli/locator/locator.ts';
import { type CliSession, CONVERSATION_GONE } from '../../../cli/sessions/contract.ts';
import { emptyUsageReceipt } from '../../../cli/sessions/usage.ts';
import type { TaskMemoryBridge } from '../../../cli/task-memory/bridge.ts';
import { worktreesFolder } from '../../../coding/worktrees-folder.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import type { RunContext } from '../../context/create-run-context.ts';
import type { RunRecords } from '../../records/run-records.ts';
import type { CliRun } from '../../run/run.ts';
import type { WorkingTreeReservations } from '../working-tree-reservations.ts';
import { AuthorityWatch } from './authority-watch.ts';
import { type CliEnding, cliFailures, endingOfFailure, OUT_OF_TIME, STOP_UNCONFIRMED } from './failures.ts';
import type { CliPlan, CliTaskRun } from './plan.ts';
import { turnRegistration } from './service-reports.ts';
import { SessionEvents } from './session-events.ts';
import { openTaskTools } from './task-tools.ts';

/**
 * How often the session's status is read while the CLI works.
 */
const POLL_MS = 50;
const THREAD_ID = /^[\w-]{1,200}$/;

export interface CliTaskServices {
  log: Logger;
  directory: string;
  locator: AgentCliLocator;
  authority: LiveAuthority;
  records: RunRecords;
  context: RunContext;
  reservations: WorkingTreeReservations;
}

/**
 * Used for one run of one task. `perform` is the single entry: it arms the watchers, works, and
 * then closes whatever was opened, also after a failure. Fields stay undefined until their step is
 * reached, so the closing copes with a start that broke off anywhere.
 */
export class CliTask {
  readonly #services: CliTaskServices;
  readonly #run: CliTaskRun;
  readonly #plan: CliPlan;
  /**
   * Fires for the user's stop and for the time limit alike, as both abort the attempt's
   * controller; `#isOutOfTime` tells them apart afterwards.
   */
  readonly #stop: AbortSignal;
  readonly #watch: AuthorityWatch;
  readonly #events: SessionEvents;
  readonly #notesFolder: string;
  #bridge: TaskMemoryBridge | undefined;
  #session: CliSession | undefined;
  /**
   * Set by `#adoptThread` once the id is accepted, and copied to the run only after the prompt was
   * sent.
   */
  #threadId: string | undefined;
  #agent: { pid: number; family: string | undefined } | undefined;
  /**
   * The writing of the process notes, kept so that the prompt waits for it and the closing does
   * not overtake it.
   */
  #agentNoted: Promise<unknown> | undefined;
  #timeLimit: NodeJS.Timeout | undefined;
  #isOutOfTime = false;
  #wasAsked = false;

  constructor(services: CliTaskServices, run: CliTaskRun, identity: FolderIdentity, plan: CliPlan) {
    this.#services = services;
    this.#run = run;
    this.#plan = plan;
    this.#stop = run.attempt.controller.signal;
    this.#notesFolder = worktreesFolder(services.directory);
    const live = () => services.authority.check(run);
    this.#watch = new AuthorityWatch({ live, local: identity.assertDeviceSession });
    this.#events = new SessionEvents(run, services.records, this.#watch);
  }

  /** Never fails. */
  async perform(): Promise<{ ending: CliEnding; usage: UsageReceipt }> {
    const disarm = this.#armWatchers();
    const ending = await this.#work().catch((failure) => this.#endingOf(failure));
    // Disarmed before closing, so that neither a late time limit nor a failed check can abort a
    // task whose ending is already decided.
    disarm();
    const leftAs = this.#leftAs();
    const isClosed = await this.#close();
    // Recorded only when the process is confirmed gone; otherwise the earlier value stays.
    if (isClosed && leftAs) this.#run.cli.leftAs = leftAs;
    return { ending: isClosed ? ending : STOP_UNCONFIRMED, usage: this.#session?.usage() ?? emptyUsageReceipt() };
  }

  #armWatchers(): () => void {
    // One signal ends both watchers: it removes the stop listener and ends the checking loop.
    const over = new AbortController();
    // At once, whatever the task is waiting for. Whether it worked, `#close` finds out.
    this.#stop.addEventListener('abort', () => this.#session?.close().catch(() => {}), { signal: over.signal });
    // A refusal found in the background goes through the session events, where `#work` and
    // `#endingOf` find it as the failure that counts.
    this.#watch.keepChecking(over.signal).catch((failure) => this.#events.abortWith(failure));
    return () => {
      over.abort();
      clearTimeout(this.#timeLimit);
    };
  }

  /** It is the agent's. What waits for the service before and after its work takes none of it. */
  #armTimeLimit(): void {
    const minutes = this.#run.localAgent.definition.cliTimeLimitMinutes;
    if (minutes === undefined) return;
    const timeUp = () => {
      // False when the attempt was already stopped, so a user's stop just before the limit is
      // still reported as a stop. It has to be read before the abort below, which would make it
      // false every time.
      this.#isOutOfTime = !this.#stop.aborted;
      this.#run.attempt.controller.abort();
    };
    // A limit of 30 minutes becomes 1,800,000 ms. Unreferenced, the timer does not keep the
    // process alive.
    this.#timeLimit = setTimeout(timeUp, minutes * 60_000).unref();
  }

  /**
   * Returns only for a completed task; each other ending is thrown and translated by `#endingOf`.
   * The order matters: the turn is registered before a CLI is started, the tools exist before the
   * session that connects to them, and the result counts only after the service has confirmed the
   * run's authority.
   */
  async #work(): Promise<CliEnding> {
    await this.#registerTurn();
    this.#armTimeLimit();
    this.#bridge = await openTaskTools(this.#services, this.#run, this.#plan);
    const session = await this.#createSession(this.#bridge);
    await unlessAborted(session.initialize(), this.#stop);
    // If the process could not be noted, the error surfaces here, before the agent is given any
    // work.
    await this.#agentNoted;
    // Set before sending, because a prompt whose sending fails may still have reached the agent.
    this.#wasAsked = true;
    await unlessAborted(session.send(this.#plan.prompt, this.#run.snapshot.id), this.#stop);
    this.#run.cli.sessionId = this.#threadId;
    await this.#services.records.save(this.#run);
    // A stop makes the sleep reject, which leaves the loop at once.
    while (isAtWork(session)) await sleep(POLL_MS, undefined, { signal: this.#stop });
    clearTimeout(this.#timeLimit);
    // What a finished task has left running, such as a server, stays.
    if (session.snapshot().status === 'idle') await this.#noteAgent(sinceStart()).catch(() => {});

    // Events may still be in handling when the status turns idle. Waiting for them makes sure that
    // a failure they cause is seen by the next line.
    await unlessAborted(this.#events.handled(), this.#stop);
    if (this.#events.failure) throw this.#events.failure;
    await unlessAborted(this.#watch.confirmed(this.#stop), this.#stop);
    // The turn limit is told apart from an unclear ending, since each has its own failure. An idle
    // session with an 'unknown' outcome is not taken as completed.
    const outcome = session.completionOutcome();
    if (outcome === 'limited') throw cliFailures.turnLimit();
    if (outcome === 'unknown' || session.snapshot().status !== 'idle') throw cliFailures.incomplete();
    this.#services.locator.noteSignIn(this.#run.cli.provider, 'accepted');
    return { state: 'completed' };
  }

  /** Before the session is closed. An agent that was refused its sign-in has said so, though its session is over. */
  #leftAs(): CliRun['leftAs'] {
    const session = this.#session;
    if (!session || !this.#wasAsked) return 'unasked';
    // Undefined means that the agent was asked but it is unclear whether its turn is over, for
    // example when it was stopped while running.
    const hasAnswered = session.usable() || isCliSignInRefusal(this.#events.failure);
    return hasAnswered && !isAtWork(session) ? 'ended' : undefined;
  }

  async #registerTurn(): Promise<void> {
    const { sessionId, frozen, execution } = this.#plan;
    const turn = turnRegistration(this.#run.snapshot.id, frozen.context, execution);
    const identity = await this.#services.authority.current(this.#run);
    // Failing here ends the task before a CLI exists, and leaves `launchAttempted` as it was.
    await identity.request(`/agent/native/sessions/${sessionId}/turns`, turn);
    // Stored before the launch, so that the record shows an attempt even if the process ends
    // during the start.
    this.#run.cli.launchAttempted = true;
    await this.#saveAndCheck();
  }

  async #createSession({ connection }: TaskMemoryBridge): Promise<CliSession> {
    const run = this.#run;
    const { locator, reservations } = this.#services;
    // Takes out `kind` and `provider`; what remains of the execution is passed on as the
    // selection.
    const { kind: _, provider, ...selection } = this.#plan.execution;
    const creating = locator.create({
      provider,
      selection,
      cwd: run.cwd,
      memoryServer: connection,
      ownedThreadId: this.#plan.ownedThreadId,
      onThread: (threadId) => this.#adoptThread(threadId),
      onEvent: (event) => this.#events.receive(event),
      onProcess: ({ pid }, family) => {
        // Without a process id there is nothing to note or to forget later.
        if (!pid) return;
        this.#agent = { pid, family };
        this.#agentNoted = Promise.all([this.#noteAgent(), reservations.noteProcess(run.snapshot.id, pid)]);
        // Keeps an early failure from becoming an unhandled rejection. The original promise still
        // rejects for `#work`, which awaits it.
        this.#agentNoted.catch(() => {});
      },
    });
    // A session that comes too late was never started, and so needs no closing.
    const session = await unlessAborted(creating, this.#stop);
    // Kept before the check that follows, so that a session is closed even when the check fails.
    this.#session = run.attempt.cliSession = session;
    run.attempt.sessionHeard = () => this.#events.handled();
    // Creating a session takes time, so authority is asked again before the run is marked as
    // dispatched.
    await this.#watch.check();
    run.cli.dispatched = true;
    run.snapshot.state = 'running';
    run.attempt.isAtWork = true;
    await this.#saveAndCheck();
    return session;
  }

  /** Should the app be killed, the next start ends the agent, and what that has started since. */
  async #noteAgent(since = 0): Promise<void> {
    if (this.#agent) await noteProcess(this.#notesFolder, this.#agent.pid, { family: this.#agent.family, since });
  }

  async #adoptThread(threadId: string): Promise<void> {
    // A continued conversation must report the id it was given. For a new one the comparison falls
    // back to the id itself and passes, so only the pattern applies: 1 to 200 letters, digits,
    // underscores or hyphens.
    if (!THREAD_ID.test(threadId) || threadId !== (this.#plan.ownedThreadId ?? threadId)) {
      throw new Failure(UNEXPLAINED, 'The CLI opened a different or invalid conversation.');
    }
    // The id is adopted only if the run may still work.
    await this.#watch.check();
    this.#threadId = threadId;
  }

  /**
   * The order decides which cause is reported. The time limit and private mode come first because
   * they also show up as an aborted attempt. An abort with a recorded failure is reported as that
   * failure, since the failure caused it.
   */
  #endingOf(thrown: unknown): CliEnding {
    if (this.#isOutOfTime) return OUT_OF_TIME;
    if (this.#run.attempt.captureSuspended) {
      return { state: 'aborted', error: nativeCodeMessages.NATIVE_PRIVATE_MODE };
    }
    if (this.#stop.aborted && !this.#events.failure) return { state: 'aborted' };
    // A start that was refused fails as that, and may report a plain error besides.
    const wasRefused = isCliSignInRefusal(thrown) || failureFacts(thrown).code === CONVERSATION_GONE;
    // A refused sign-in or a lost conversation is kept as thrown. Otherwise the recorded failure
    // wins, as what was thrown may be no more than the abort that followed it.
    const failure = wasRefused ? thrown : (this.#events.failure ?? thrown);
    const { provider } = this.#run.cli;
    if (isCliSignInRefusal(failure)) this.#services.locator.noteSignIn(provider, 'refused');
    this.#warn('did not complete', failure);
    return endingOfFailure(failure, provider);
  }

  /** Whether the CLI is gone and its working tree free. */
  async #close(): Promise<boolean> {
    const { attempt, cli, snapshot } = this.#run;
    const { reservations } = this.#services;
    // New events are shut out first, then the tools are closed and the accepted events finished,
    // and only then is the session closed.
    this.#events.stopAccepting();
    attempt.cliSession = undefined;
    await this.#bridge?.close();
    await this.#events.handled();
    try {
      await this.#session?.close();
      // The note must be written before it is forgotten, or a late write would bring it back for a
      // process that is gone.
      await this.#agentNoted?.catch(() => {});
      if (this.#agent) await forgetProcess(this.#notesFolder, this.#agent.pid);
      // Reached only when the session has closed without an error, so the working tree is not
      // given to another task while the CLI may still write in it.
      await reservations.release(snapshot.id);
      cli.reservationHeld = false;
      return true;
    } catch (failure) {
      // The closing is unconfirmed, so the reservation is left to the process and not released;
      // `perform` then reports the stop as unconfirmed.
      reservations.leaveToProcess(snapshot.id);
      this.#warn('could not be closed', failure);
      return false;
    }
  }

  /**
   * Stores the new state first, so that it is on record even if the check ends the run.
   */
  async #saveAndCheck(): Promise<void> {
    await this.#services.records.save(this.#run);
    await this.#watch.check();
  }

  #warn(what: string, failure: unknown): void {
    const { cli, snapshot } = this.#run;
    this.#services.log.warn(`${cli.provider} task ${snapshot.id} ${what}: ${redactForLog(errorMessage(failure))}`);
  }
}

/** A task that waits for the user's answer is still at work. */
function isAtWork(session: CliSession): boolean {
  // Attention alone is not enough: there must be an open turn and a pending approval. Otherwise
  // the session counts as finished, and the polling ends.
  const { status, turn_id } = session.snapshot();
  return (
    status === 'running' || (status === 'needs_attention' && turn_id !== null && session.pendingApproval() !== null)
  );
}
