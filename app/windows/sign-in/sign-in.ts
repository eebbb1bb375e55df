import { signal } from '@preact/signals';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import type { OnboardingBridge } from '../bridge/contracts.ts';
import { isAccountReady } from '../bridge/records/account.ts';
import { TarrowindCopy } from '../copy/tarrowind-copy.ts';
import { action } from '../kit/action.ts';
import { errorPlace } from '../kit/error-place.ts';
import { Scope } from '../kit/scope.ts';
import { waitForSignIn } from './wait-for-sign-in.ts';

/** What the sign-in window shows and does. It holds no sign-in of its own: every state comes from the shell. */
export class SignIn {
  readonly saved = signal<'checking' | 'ready' | 'not-ready'>('checking');
  readonly canSignIn = signal(false);
  /** What the user is to confirm in the browser, for as long as that is awaited. */
  readonly awaited = signal<LoginStart>();
  readonly errors = errorPlace();
  readonly #bridge: OnboardingBridge;
  readonly #flows = new Scope();
  /** Continuing and signing out both leave the saved sign-in behind, so they shut each other out. */
  readonly #leave = action((request: () => Promise<void>) => request(), {
    show: (failure) => this.#showError(failure),
    clear: this.errors.clear,
  });
  readonly leaving = this.#leave.busy;

  constructor(bridge: OnboardingBridge) {
    this.#bridge = bridge;
  }

  /** A saved sign-in is only shown: to continue is always the user's choice. */
  async start(): Promise<void> {
    await Promise.all([this.#tellFailureOf(this.#showSavedState()), this.#tellFailureOf(this.#bridge.ready())]);
  }

  /** The user may have signed in elsewhere meanwhile, as from a coding agent. */
  async refreshOnFocus(): Promise<void> {
    const canBeNews = () => this.saved.value === 'not-ready' && this.canSignIn.value;
    if (!canBeNews()) return;
    const status = await this.#bridge.getStatus().catch(() => undefined);
    if (!status || !isAccountReady(status) || !canBeNews()) return;
    this.errors.clear();
    this.#showSaved('ready');
  }

  /** While a code is awaited, this opens its page again. */
  async signIn(): Promise<void> {
    const isCurrent = this.#flows.next();
    this.errors.clear();
    this.canSignIn.value = false;
    try {
      const flow = await this.#bridge.startLogin();
      if (isCurrent()) this.awaited.value = flow;
      await waitForSignIn(this.#bridge.getStatus, flow.expires_in, isCurrent);
      if (isCurrent()) await this.continueSetup();
    } catch (failure) {
      if (isCurrent()) this.#showError(failure);
    }
  }

  continueSetup(): Promise<void> {
    return this.#leave.run(() => this.#bridge.done());
  }

  signOut(): Promise<void> {
    return this.#leave.run(async () => {
      await this.#bridge.signOut();
      this.#flows.end();
      this.awaited.value = undefined;
      this.#showSaved('not-ready');
    });
  }

  openAccount(): Promise<void> {
    return this.#tellFailureOf(this.#bridge.openAccount());
  }

  emailSupport(): Promise<void> {
    return this.#tellFailureOf(this.#bridge.emailSupport());
  }

  async #showSavedState(): Promise<void> {
    const status = await this.#bridge.getStatus();
    this.#showSaved(isAccountReady(status) ? 'ready' : 'not-ready');
    if (status.auth.error) this.#showError(status.auth.error);
  }

  #showSaved(state: 'ready' | 'not-ready'): void {
    this.saved.value = state;
    this.canSignIn.value = true;
  }

  async #tellFailureOf(request: Promise<unknown>): Promise<void> {
    await request.catch((failure) => this.#showError(failure));
  }

  #showError(failure: unknown): void {
    const sentence = TarrowindCopy.error(failure, { fallback: 'Sign-in couldn’t finish. Try signing in again.' });
    // This window has no Account screen to send the user to.
    this.errors.say(sentence.replace('Open Account and sign in again', 'Sign in again'));
    this.canSignIn.value = true;
    this.awaited.value = undefined;
  }
}
