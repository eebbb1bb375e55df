import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { removeTokenFile } from '../token-store.ts';
import { bootstrapVextalLogin } from './account-setup.ts';
import { type DeviceAuthorization, pollForToken, startDeviceFlow } from './device-sign-in.ts';
import { signInFailureText } from './sign-in-failure.ts';

const SIGNED_OUT = new Failure(signInFailures.unconfirmed, 'signed out meanwhile');

interface Attempt {
  prompt: Promise<LoginStart>;
  cancellation: AbortController;
}

/** Runs the sign-in by code, one attempt at a time, from asking for the code to the saved files. */
export class DeviceLogin {
  readonly #log: Logger;
  readonly #onSaved: () => Promise<void>;
  #attempt: Attempt | undefined;
  #failureText: Sentence | undefined;

  constructor(log: Logger, onSaved: () => Promise<void>) {
    this.#log = log;
    this.#onSaved = onSaved;
  }

  /** Why the last attempt failed, in words for the user. */
  get failureText(): Sentence | undefined {
    return this.#failureText;
  }

  clearFailure(): void {
    this.#failureText = undefined;
  }

  /** The code to show: that of the attempt under way, or of a new one, which goes on in the background. */
  start(): Promise<LoginStart> {
    if (!this.#attempt) {
      this.clearFailure();
      const cancellation = new AbortController();
      this.#attempt = { cancellation, prompt: this.#begin(cancellation.signal) };
    }
    return this.#attempt.prompt;
  }

  /** For a sign-out: the attempt under way leaves no token, even if it is saving one right now. */
  revoke(): void {
    this.#cancel(SIGNED_OUT);
    this.clearFailure();
  }

  /** Stops waiting for the user. A sign-in that is already being saved is kept. */
  stop(): void {
    this.#cancel();
  }

  #cancel(reason?: Failure): void {
    this.#attempt?.cancellation.abort(reason);
    this.#attempt = undefined;
  }

  async #begin(signal: AbortSignal): Promise<LoginStart> {
    try {
      const authorization = await startDeviceFlow();
      signal.throwIfAborted();
      this.#complete(authorization, signal).then(
        () => this.#end(signal),
        (failure) => this.#fail(failure, signal),
      );
      const { verification_uri_complete, user_code, expires_in } = authorization;
      return { verification_uri_complete, user_code, expires_in };
    } catch (cause) {
      this.#fail(cause, signal);
      throw new Failure(signInFailureText(cause), undefined, { cause });
    }
  }

  async #complete({ device_code, interval }: DeviceAuthorization, signal: AbortSignal): Promise<void> {
    const token = await pollForToken(device_code, interval, signal);
    if (signal.aborted) return;
    await bootstrapVextalLogin(token);
    if (signal.reason === SIGNED_OUT) return removeTokenFile();
    this.clearFailure();
    this.#log.info('login completed via device flow with Vextal account ready');
    await this.#onSaved();
  }

  #fail(failure: unknown, signal: AbortSignal): void {
    if (failure === signal.reason) return;
    this.#log.warn(`device-flow login ended before account bootstrap: ${errorMessage(failure)}`);
    if (!signal.aborted) this.#failureText = signInFailureText(failure);
    this.#end(signal);
  }

  /** A cancelled attempt has already made room for the next, which it must not end. */
  #end(signal: AbortSignal): void {
    if (!signal.aborted) this.#attempt = undefined;
  }
}
