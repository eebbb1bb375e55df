import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { maybeNotify } from './drift.ts';
import { surveyOwnMemory } from './survey.ts';

const CHECK_EVERY_MS = 6 * 60 * 60_000;

interface WatcherOptions {
  log: Logger;
  notifier: Notifier;
  onState(state: NativeMemoryState): void;
  readSignedIn(): Promise<boolean>;
  readFeryl(): Promise<boolean>;
}

/** Keeps the state of the agents' own memory for the tray and the windows, and tells the user when it drifts. */
export class NativeMemoryWatcher {
  readonly #options: WatcherOptions;
  readonly #check = new SingleFlight<NativeMemoryState>();
  /** One after another, so that an older reading never has the last word. */
  readonly #readings = new SerialQueue();
  #state: NativeMemoryState | null = null;
  #timer: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(options: WatcherOptions) {
    this.#options = options;
  }

  /** The first check is not waited for: it asks the service, and one that is out of reach must not hold up the app. */
  start(): void {
    const check = () => this.checkNow().catch((error) => this.#note('check', error));
    this.#timer ??= setInterval(check, CHECK_EVERY_MS).unref();
    void check();
  }

  stop(): void {
    this.#stopped = true;
    clearInterval(this.#timer);
  }

  /** Null before the first check has ended. */
  getState(): NativeMemoryState | null {
    return this.#state;
  }

  /** Joins a check that is under way. */
  checkNow(): Promise<NativeMemoryState> {
    return this.#check.run(() => this.checkAfterChange());
  }

  /** Does not, since that one may have looked before the change. */
  checkAfterChange(): Promise<NativeMemoryState> {
    return this.#readings.run(() => this.#runCheck());
  }

  /** Reads only who is signed in, and on which edition. */
  refreshSignedIn(): Promise<NativeMemoryState | null> {
    return this.#readings.run(async () => {
      const state = this.#state;
      if (!state) return null;
      const flags = await this.#readFlags();
      const isSame = flags.signedIn === state.signedIn && flags.feryl === state.feryl;
      return isSame ? state : this.#adopt({ ...state, ...flags });
    });
  }

  async #runCheck(): Promise<NativeMemoryState> {
    const survey = await surveyOwnMemory();
    const state = this.#adopt({ ...survey, ...(await this.#readFlags()), checkedAt: Date.now() });
    // That edition offers no takeover, so there is nothing to call the user to.
    if (state.drift && !state.feryl && !this.#stopped) {
      await maybeNotify(state.drift, this.#options.notifier).catch((error) => this.#note('notice', error));
    }
    return state;
  }

  async #readFlags(): Promise<Pick<NativeMemoryState, 'signedIn' | 'feryl'>> {
    const signedIn = await this.#options.readSignedIn().catch(() => this.#state?.signedIn ?? false);
    return { signedIn, feryl: signedIn && !this.#stopped && (await this.#options.readFeryl().catch(() => false)) };
  }

  #adopt(state: NativeMemoryState): NativeMemoryState {
    this.#state = state;
    if (!this.#stopped) this.#options.onState(state);
    return state;
  }

  #note(what: string, error: unknown): void {
    this.#options.log.debug(`native memory ${what} failed: ${errorMessage(error)}`);
  }
}
