import { ageOf } from '@tarrowind/shared/age.ts';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { AuthState } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { endsSignIn } from '../api/errors.ts';
import { accountConfigPath, readAccountConfig } from './account-config.ts';
import { AuthFileWatch } from './auth-file-watch.ts';
import { DeviceLogin } from './sign-in/device-login.ts';
import {
  readSignIn,
  readSignInForCertain,
  readSignInHolding,
  type SavedSignIn,
  UnreadableSignIn,
} from './sign-in/saved-sign-in.ts';
import { tokenMatchesConfig } from './token-claims.ts';
import { isValidBeyond, readTokenFile, type TokenRecord, tokenFilePath } from './token-file.ts';
import { ACCOUNT_MISMATCH, getAccessToken, removeTokenFile, tokenSaveFailure, USE_MARGIN_MS } from './token-store.ts';
import { watchForWake } from './wake-watch.ts';

const REFRESH_MARGIN_MS = 5 * 60_000;
const JITTER_MS = 30_000;
const SHORTEST_DELAY_MS = 5000;
const LONGEST_REFUSED_DELAY_MS = 15 * 60_000;
const FAILURES_BEFORE_REAUTH = 2;
/** A network that is still silent after a login would keep the tray and the windows away for half a minute. */
const FIRST_CHECK_PATIENCE_MS = 3000;

export interface TokenKeeperEvents {
  /** A check found another access token than the last one reported, or the first. */
  onTokenChanged?(accessToken: string): void;
  /** The state left "ok", or the user signed out. */
  onSignedOut?(): void;
  onWake?(): void;
  /** Whether the service is reachable. Only then does a refused refresh count against the sign-in. */
  networkUp?(): Promise<boolean>;
}

export type AccountReadiness = { ready: true; accountId: string } | { ready: false; accountId?: undefined };

/**
 * Keeps the sign-in usable for as long as the app runs, and knows its state. While that is "ok", its questions are
 * answered from memory, which a watch on the sign-in files keeps true.
 */
export class TokenKeeper {
  readonly #log: Logger;
  readonly #notifier: Notifier;
  readonly #events: TokenKeeperEvents;
  readonly #login: DeviceLogin;
  readonly #fileWatch: AuthFileWatch;

  #state: AuthState = 'signed-out';
  /** Present exactly while the state is "ok". */
  #signIn: SavedSignIn | undefined;
  #reported: { accessToken: string; at: number } | undefined;
  #failures = 0;
  #warnedOfUnsavedToken = false;
  #warnedOfUnreadableFile = false;
  #runningChecks: Promise<void> | undefined;
  #nextReason: string | undefined;
  #refreshTimer: NodeJS.Timeout | undefined;
  #stopWakeWatch: (() => void) | undefined;
  #stopped = false;

  constructor(log: Logger, notifier: Notifier, events: TokenKeeperEvents = {}) {
    this.#log = log;
    this.#notifier = notifier;
    this.#events = events;
    this.#login = new DeviceLogin(log, () => this.checkNow('login'));
    this.#fileWatch = new AuthFileWatch(log, (reason) => void this.checkNow(reason));
  }

  get state(): AuthState {
    return this.#state;
  }

  /** Why the last sign-in failed, in words for the user. */
  get loginError(): Sentence | undefined {
    return this.#login.failureText;
  }

  /** Resolves after the first check. One that takes long goes on behind, as after a start without a network. */
  async start(): Promise<void> {
    await this.#fileWatch.start([tokenFilePath(), accountConfigPath()]);
    await waitAtMost(FIRST_CHECK_PATIENCE_MS, this.checkNow('startup'));
    if (this.#runningChecks) await this.#trustSavedSignIn();
    if (!this.#stopped) this.#stopWakeWatch = watchForWake((lateMs) => this.#wake(lateMs));
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#refreshTimer);
    this.#stopWakeWatch?.();
    this.#fileWatch.stop();
    this.#login.stop();
  }

  async accountStatus(): Promise<AccountReadiness> {
    const signIn = this.#signIn ?? (await readSignIn());
    return signIn ? { ready: true, accountId: signIn.config.account_id } : { ready: false };
  }

  async expiresAt(): Promise<number | undefined> {
    return (this.#signIn ?? (await readSignIn()))?.token.expires_at;
  }

  /** An access token with at least a minute left, refreshed when needed or when the service has rejected the last. */
  async getToken(rejected?: string): Promise<{ access_token: string; expires_at: number }> {
    const kept = this.#signIn?.token;
    const serves = kept && kept.access_token !== rejected && isValidBeyond(kept, USE_MARGIN_MS);
    const { access_token, expires_at } = serves ? kept : await this.#loadToken(rejected);
    return { access_token, expires_at };
  }

  loginStart(): Promise<LoginStart> {
    return this.#login.start();
  }

  /** Signs out on this computer only. The account configuration and the user's files stay. */
  async signOut(): Promise<void> {
    const wasOk = this.#state === 'ok';
    this.#login.revoke();
    await removeTokenFile();
    this.#failures = 0;
    // The file watch may have noticed first; the event is raised once all the same.
    const announced = wasOk || this.#state === 'ok';
    this.#leaveOk('signed-out');
    if (!announced) this.#events.onSignedOut?.();
    this.#log.info('signed out locally; configuration and user files preserved');
  }

  /** Completes when a check that began after this call has ended. All who ask during a check share the next one. */
  checkNow(reason: string): Promise<void> {
    if (this.#stopped) return Promise.resolve();
    this.#nextReason = reason;
    this.#runningChecks ??= this.#runChecks();
    return this.#runningChecks;
  }

  async #runChecks(): Promise<void> {
    try {
      while (this.#nextReason !== undefined && !this.#stopped) {
        const reason = this.#nextReason;
        this.#nextReason = undefined;
        await this.#check(reason);
      }
    } finally {
      this.#runningChecks = undefined;
    }
  }

  async #check(reason: string): Promise<void> {
    let leastDelay = SHORTEST_DELAY_MS;
    try {
      const before = await readSignInForCertain();
      this.#warnedOfUnreadableFile = false;
      if (this.#stopped) return;
      if (!before) return this.#leaveOk('signed-out');
      const signIn = await readSignInHolding(await getAccessToken(this.#refreshMargin(before.token)));
      if (!signIn) return this.#leaveOk('signed-out');
      if (!this.#stopped) this.#enterOk(signIn);
    } catch (failure) {
      if (failure instanceof UnreadableSignIn) return this.#waitForTheDisk(failure);
      leastDelay = await this.#classify(failure, reason);
    }
    this.#warnOfUnsavedToken();
    await this.#armRefreshTimer(leastDelay);
  }

  /** The state stays as it is: a sign-out would abort every running agent, and nothing would tell when to undo it. */
  #waitForTheDisk({ message }: UnreadableSignIn): void {
    if (!this.#warnedOfUnreadableFile) this.#log.warn(message);
    this.#warnedOfUnreadableFile = true;
    this.#checkAfter(SHORTEST_DELAY_MS);
  }

  #warnOfUnsavedToken(): void {
    const failure = tokenSaveFailure();
    if (failure && !this.#warnedOfUnsavedToken) {
      this.#log.warn(`the renewed token is kept in memory until the disk takes it: ${failure}`);
    }
    this.#warnedOfUnsavedToken = failure !== undefined;
  }

  /** Saving a token leads to a check. One that is short-lived from birth must not be refreshed in a tight loop. */
  #refreshMargin(token: TokenRecord): number {
    const justReported =
      this.#reported?.accessToken === token.access_token && ageOf(this.#reported.at) < SHORTEST_DELAY_MS;
    return justReported ? Number.NEGATIVE_INFINITY : REFRESH_MARGIN_MS;
  }

  /**
   * Only a refusal counts against the sign-in: a host that fails or cannot be reached has refused nothing. Gives the least
   * delay of the next check, which only refusals lengthen: after an outage, people are to be back within seconds.
   */
  async #classify(failure: unknown, reason: string): Promise<number> {
    const isRefused = endsSignIn(failure);
    if (!isRefused) await this.#trustSavedSignIn();
    if (!isRefused || !(await this.#events.networkUp?.().catch(() => false))) {
      this.#log.info(`token refresh failed offline (${reason}): ${errorMessage(failure)}`);
      return SHORTEST_DELAY_MS;
    }
    this.#failures += 1;
    this.#log.warn(
      `token refresh failed with network up (${this.#failures}/${FAILURES_BEFORE_REAUTH}): ${errorMessage(failure)}`,
    );
    if (this.#failures >= FAILURES_BEFORE_REAUTH && !this.#stopped) {
      this.#leaveOk('reauth-required');
      void this.#notifier.notify({
        kind: 'reauth_needed',
        title: 'Signed out',
        body: 'This machine is signed out of Vextal. Click the tray icon to sign back in — one click in your browser.',
      });
    }
    return Math.min(SHORTEST_DELAY_MS * 2 ** (this.#failures - 1), LONGEST_REFUSED_DELAY_MS);
  }

  /** Whoever starts the app without a network is signed in all the same, until a renewal is refused. */
  async #trustSavedSignIn(): Promise<void> {
    const signIn = await readSignIn();
    if (!signIn || this.#state !== 'signed-out' || this.#stopped) return;
    this.#signIn = signIn;
    this.#setState('ok');
  }

  /** By the token on the disk, so that the save of its successor is tried again soon. */
  async #armRefreshTimer(leastDelay: number): Promise<void> {
    const token = await readTokenFile();
    if (!token) return this.#checkAfter(SHORTEST_DELAY_MS);
    const jitter = Math.floor(Math.random() * 2 * JITTER_MS) - JITTER_MS;
    const due = token.expires_at - REFRESH_MARGIN_MS + jitter - Date.now();
    this.#checkAfter(Math.min(Math.max(due, leastDelay), LONGEST_TIMER_MS));
  }

  #checkAfter(delay: number): void {
    clearTimeout(this.#refreshTimer);
    if (this.#stopped) return;
    this.#refreshTimer = setTimeout(() => void this.checkNow('schedule'), delay).unref();
    this.#log.debug(`next token check in ${Math.round(delay / 1000)}s`);
  }

  async #loadToken(rejected?: string): Promise<TokenRecord> {
    if (!(await readSignInForCertain())) throw this.#notSignedIn(ACCOUNT_MISMATCH);
    const accessToken = await getAccessToken(USE_MARGIN_MS, rejected);
    const config = await readAccountConfig();
    if (!config || !tokenMatchesConfig(config, accessToken)) throw this.#notSignedIn(ACCOUNT_MISMATCH);
    const signIn = await readSignInHolding(accessToken);
    if (!signIn) throw this.#notSignedIn('not signed in — Vextal credentials changed while the token was requested');
    if (this.#state === 'ok') this.#signIn = signIn;
    return signIn.token;
  }

  #notSignedIn(message: string): Failure {
    this.#leaveOk('signed-out');
    return new Failure(appFailures.signInEnded, message);
  }

  #wake(lateMs: number): void {
    this.#log.info(`wake detected (clock jumped ${Math.round(lateMs / 1000)}s)`);
    void this.checkNow('wake');
    this.#events.onWake?.();
  }

  #enterOk(signIn: SavedSignIn): void {
    this.#failures = 0;
    this.#login.clearFailure();
    this.#signIn = signIn;
    this.#setState('ok');
    const accessToken = signIn.token.access_token;
    if (accessToken === this.#reported?.accessToken) return;
    this.#reported = { accessToken, at: Date.now() };
    this.#events.onTokenChanged?.(accessToken);
  }

  #leaveOk(state: Exclude<AuthState, 'ok'>): void {
    const wasOk = this.#state === 'ok';
    this.#signIn = undefined;
    this.#reported = undefined;
    if (state === 'signed-out') clearTimeout(this.#refreshTimer);
    this.#setState(state);
    if (wasOk) this.#events.onSignedOut?.();
  }

  #setState(state: AuthState): void {
    if (state !== this.#state) this.#log.info(`auth state: ${this.#state} → ${state}`);
    this.#state = state;
  }
}
