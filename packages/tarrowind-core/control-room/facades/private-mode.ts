import { ageOf } from '@tarrowind/shared/age.ts';
import type {
  DoneGateSetting,
  PrivateModeDuration,
  PrivateModeLevel,
  PrivateModeSetting,
  PrivateModeState,
} from '@tarrowind/shared/app-records/private-mode.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import { VextalApiError } from '../../engine/api/errors.ts';
import type { EngineServices } from '../lifecycle.ts';

const CACHE_MS = 60_000;
const HOUR_MS = 60 * 60_000;

/** The account's two switches at the service: private mode, and "Done means deployed". */
export class PrivateModeFacade {
  readonly #tokens: TokenKeeper;
  readonly #agent: EngineServices['agent'];
  readonly #ended: AbortSignal;
  #privateModeCache: { at: number; accountId: string; state: PrivateModeState } | undefined;
  #changes = 0;

  constructor(tokens: TokenKeeper, agent: EngineServices['agent'], ended: AbortSignal) {
    this.#tokens = tokens;
    this.#agent = agent;
    this.#ended = ended;
  }

  /** Screens ask often, so an answer is kept for a minute unless a fresh one is wanted. */
  async getPrivateMode({ fresh, retries }: { fresh?: boolean; retries?: number } = {}): Promise<PrivateModeState> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) return { signedIn: false, until: null, level: null, allowed: false };
    const cached = this.#cacheOf(accountId);
    if (!fresh && cached && ageOf(cached.at) < CACHE_MS) return cached.state;

    const changesBefore = this.#changes;
    const api = await createAccountApiClient(accountId, { ended: this.#ended });
    const reply = await api.getPrivateMode({ accountId, maxRetries: retries });
    // A reply that the user's own switch has overtaken would show the opposite of the truth for a minute.
    const overtaking = this.#changes !== changesBefore && this.#cacheOf(accountId);
    if (overtaking) return overtaking.state;
    return this.#adopt(accountId, settingOf(reply, 'private'), reply.allowed ?? true);
  }

  /** Asked afresh, as the mode may have been switched on elsewhere. Fails when that can't be learned. */
  async currentLevel(): Promise<PrivateModeLevel | undefined> {
    return levelNow(await this.getPrivateMode({ fresh: true }));
  }

  /** For what sends the user's words unasked: a kept answer may say yes, but only a fresh one no. */
  async isPrivateNow(): Promise<boolean> {
    const isPrivate = async (fresh: boolean) => levelNow(await this.getPrivateMode({ fresh })) === 'private';
    return (await isPrivate(false)) || isPrivate(true);
  }

  async setPrivateMode(
    duration: PrivateModeDuration,
    level: PrivateModeLevel = 'private',
  ): Promise<PrivateModeSetting> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) throw new Failure(settingsFailures.signInForPrivateMode);
    const api = await createAccountApiClient(accountId);
    const change = api.setPrivateMode(ends[duration](), { level, accountId });
    const refusal = level === 'private' ? settingsFailures.privateModeLimited : appFailures.notPermitted;
    const reply = await change.catch(whenForbidden(refusal));
    const setting = settingOf(reply, level);
    this.#changes += 1;
    this.#adopt(accountId, setting, reply.allowed ?? this.#cacheOf(accountId)?.state.allowed ?? true);
    if (duration !== 'off' && !setting.until) {
      // An end that was asked for had already passed by the service's clock.
      throw new Failure(duration === 'forever' ? UNEXPLAINED : appFailures.wrongClock, 'the mode asked for is not on');
    }
    return setting;
  }

  async getEnforceDoneDeployed(): Promise<DoneGateSetting> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) return { enabled: false, canWrite: false };
    const reply = await (await createAccountApiClient(accountId)).getEnforceDoneDeployed({ accountId });
    return { enabled: reply.enabled === true, canWrite: true };
  }

  async setEnforceDoneDeployed(enabled: boolean): Promise<{ enabled: boolean }> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) throw new Failure(settingsFailures.signInForDoneGate);
    const change = (await createAccountApiClient(accountId)).setEnforceDoneDeployed(enabled, { accountId });
    const reply = await change.catch(whenForbidden(settingsFailures.doneGateLimited));
    return { enabled: reply.enabled === true };
  }

  #cacheOf(accountId: string) {
    return this.#privateModeCache?.accountId === accountId ? this.#privateModeCache : undefined;
  }

  #adopt(accountId: string, setting: PrivateModeSetting, allowed: boolean): PrivateModeState {
    if (levelNow(setting) === 'private') {
      this.#agent?.suspendForPrivateMode(accountId);
      this.#agent?.suspendForLoginPrivateMode(accountId);
    }
    const state = { signedIn: true, ...setting, allowed };
    this.#privateModeCache = { at: Date.now(), accountId, state };
    return state;
  }
}

/** For a change that the service forbids for one reason only. A refusal of the whole account keeps its own sentence. */
function whenForbidden(sentence: Sentence): (cause: unknown) => never {
  return (cause) => {
    const isThisReason = cause instanceof VextalApiError && cause.sentence === appFailures.notPermitted;
    throw isThisReason ? new Failure(sentence, cause.message, { cause }) : cause;
  };
}

/** As the service takes it. */
const ends: Record<PrivateModeDuration, () => string | null> = {
  '1h': () => new Date(Date.now() + HOUR_MS).toISOString(),
  end_of_day: () => comingMidnight().toISOString(),
  forever: () => 'infinity',
  off: () => null,
};

/** Where the person is now. Node keeps the time zone that it was started in until `TZ` is deleted; on Windows, always. */
export function lookUpTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ;
}

function comingMidnight(): Date {
  lookUpTimeZone();
  return new Date(new Date().setHours(24, 0, 0, 0));
}

function settingOf({ until, level }: Partial<PrivateModeSetting>, defaultLevel: PrivateModeLevel): PrivateModeSetting {
  return until ? { until, level: level ?? defaultLevel } : { until: null, level: null };
}

function levelNow({ until, level }: PrivateModeSetting): PrivateModeLevel | undefined {
  return level && until && (until === 'infinity' || Date.parse(until) > Date.now()) ? level : undefined;
}
