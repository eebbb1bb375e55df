/** Takes a session's events into its run, one after another, and keeps what went wrong meanwhile. */

import { isCliSignInRefusal } from '@tarrowind/shared/agent/errors.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { SessionEvent } from '../../../cli/sessions/contract.ts';
import { clipForDisplay } from '../../../records/run-display.ts';
import type { RunRecords } from '../../records/run-records.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import type { AuthorityWatch } from './authority-watch.ts';
import { cliFailures } from './failures.ts';

export class SessionEvents {
  readonly #run: NativeRun;
  readonly #records: RunRecords;
  readonly #watch: AuthorityWatch;
  readonly #queue = new SerialQueue();
  #accepting = true;
  #failure: unknown;

  constructor(run: NativeRun, records: RunRecords, watch: AuthorityWatch) {
    this.#run = run;
    this.#records = records;
    this.#watch = watch;
  }

  /** It says more than whatever the waits that it cut short fail with. */
  get failure(): unknown {
    return this.#failure;
  }

  /** A run shows nothing of a session's progress lines. */
  receive(event: SessionEvent): void {
    if (!this.#accepting || event.kind === 'status') return;
    this.#queue.run(() => this.#handle(event)).catch((failure) => this.abortWith(failure));
  }

  /** Once the run is stopped, all else fails for that alone. */
  abortWith(failure: unknown): void {
    if (isStopped(this.#run)) return;
    this.#failure = failure;
    this.#run.attempt.controller.abort();
  }

  handled(): Promise<void> {
    return this.#queue.settled();
  }

  stopAccepting(): void {
    this.#accepting = false;
  }

  async #handle({ kind, text, truncated, cause }: SessionEvent): Promise<void> {
    await this.#watch.check();
    if (kind === 'assistant') return this.#append(text, truncated === true);
    // The session runs on to its end, and a refused sign-in explains the errors that follow it.
    if (cause === 'sign-in') this.#failure = cliFailures.signInRefused();
    else if (!isCliSignInRefusal(this.#failure)) this.#failure = cliFailures.problem();
  }

  async #append(text: string, truncated: boolean): Promise<void> {
    const { snapshot } = this.#run;
    const whole = snapshot.text ? `${snapshot.text}\n\n${text}` : text;
    snapshot.text = clipForDisplay(whole);
    if (truncated || snapshot.text !== whole) this.abortWith(cliFailures.displayLimit());
    await this.#records.save(this.#run);
  }
}
