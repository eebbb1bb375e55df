import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { tarrowindGetToken } from '@tarrowind/shared/control-socket/calls.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { endsSignIn } from '../api/errors.ts';
import { type AccountConfig, accountConfigPath } from './account-config.ts';
import { removePrivateLeftovers } from './private-file.ts';
import { refreshWithTenant } from './tenant.ts';
import { tokenMatchesConfig } from './token-claims.ts';
import { isValidBeyond, readTokenFile, type TokenRecord, tokenFilePath, writeTokenFile } from './token-file.ts';
import { withTokenLock } from './token-lock.ts';

/** How long a token that is handed out must still be valid. */
export const USE_MARGIN_MS = 60_000;
export const ACCOUNT_MISMATCH = 'not signed in — saved Vextal account does not match the saved token';

/** How long anybody waits for the tenant. */
const LONGEST_WAIT_MS = 15_000;
/** One that is given up may have spent the refresh token, so it gets more time while the old access token serves. */
const LONGEST_EARLY_RENEWAL_MS = 60_000;

interface Need {
  marginMs: number;
  /** The token that the service has just rejected. */
  rejected?: string;
}

/** A refresh token can be spent once only, so all callers in this process share one refresh. */
const refreshes = new SingleFlight<string>();

/** The tenant's last answer, until it is saved. It holds the only refresh token that the tenant still accepts. */
let unsaved: { replaces: TokenRecord; record: TokenRecord; diskFailure?: string } | undefined;

/** What has replaced the last rejected token. If that is rejected too, age is not what is wrong with it. */
let replacement: { accessToken: string; at: number } | undefined;
/** A service that rejects every token must not have each renewed; one that errs now and then may. */
const RENEWED_AGAIN_AFTER_MS = 10 * 60_000;

/**
 * An access token that is valid for at least the margin, refreshed when needed. One that the service has rejected
 * before its time is renewed once. Until that has succeeded or was refused, it counts as valid for everybody else.
 */
export async function getAccessToken(marginMs = USE_MARGIN_MS, rejected?: string): Promise<string> {
  if (rejected === undefined || isJustRenewed(rejected)) return validToken({ marginMs });
  const accessToken = await validToken({ marginMs, rejected });
  replacement = { accessToken, at: performance.now() };
  return accessToken;
}

function isJustRenewed(accessToken: string): boolean {
  return replacement?.accessToken === accessToken && performance.now() - replacement.at < RENEWED_AGAIN_AFTER_MS;
}

async function validToken(need: Need): Promise<string> {
  const record = await readTokenFile();
  if (!record) throw new Failure(appFailures.signInEnded, 'not signed in — run `vextal login`');
  if (meets(need, record)) return record.access_token;
  const renewal = refreshes.run(() => refresh(record, need));
  await waitAtMost(LONGEST_WAIT_MS, renewal);
  // Once the tenant has answered, only the save is left, which has a limit of its own.
  if (refreshes.current !== renewal || unsaved) return renewal;
  throw new Failure(appFailures.outage, 'access token refresh failed (it is still under way) — run `vextal login`');
}

function meets({ marginMs, rejected }: Need, token: Pick<TokenRecord, 'access_token' | 'expires_at'>): boolean {
  return token.access_token !== rejected && isValidBeyond(token, marginMs);
}

/** An access token, provided that it belongs to the identity of the configuration. */
export async function accessTokenForConfig(config: AccountConfig, rejected?: string): Promise<string> {
  const token = await getAccessToken(USE_MARGIN_MS, rejected);
  if (!tokenMatchesConfig(config, token)) throw new Failure(appFailures.signInEnded, ACCOUNT_MISMATCH);
  return token;
}

/** The saved token, or its successor for as long as the disk does not take that. */
export async function readCurrentToken(): Promise<TokenRecord | null> {
  const saved = await readTokenFile();
  return (unsaved?.diskFailure && unsavedSuccessorOf(saved)) || saved;
}

/** Why the token in use is not on the disk, while that is so. */
export function tokenSaveFailure(): string | undefined {
  return unsaved?.diskFailure;
}

/** Also removes what killed writes left of the sign-in files. Under the lock, none of that is still being written. */
export async function removeTokenFile(): Promise<void> {
  await withTokenLock(async () => {
    await removeFile(tokenFilePath());
    unsaved = undefined;
    for (const path of [tokenFilePath(), accountConfigPath()]) await removePrivateLeftovers(path);
  });
}

/**
 * For a limited time, lets a refresh under way end and tries once more to save an answer that is still unsaved: an
 * exit without it would lose the sign-in. Fails when that save does.
 */
export async function finishRefresh(limitMs: number): Promise<void> {
  await waitAtMost(limitMs, saveLastAnswer());
}

async function saveLastAnswer(): Promise<void> {
  await refreshes.current?.catch(() => {});
  if (!unsaved) return;
  await withTokenLock(async () => {
    const successor = unsavedSuccessorOf(await readTokenFile());
    if (successor) await writeTokenFile(successor);
    unsaved = undefined;
  });
}

function unsavedSuccessorOf(saved: TokenRecord | null): TokenRecord | undefined {
  return saved && unsaved?.replaces.access_token === saved.access_token ? unsaved.record : undefined;
}

async function refresh(seen: TokenRecord, need: Need): Promise<string> {
  const { marginMs, rejected } = need;
  const latest = await readTokenFile();
  if (latest && meets(need, latest)) return latest.access_token;
  const fromRunningApp = await tarrowindGetToken().catch(() => undefined);
  if (fromRunningApp && meets(need, fromRunningApp)) return fromRunningApp.access_token;

  const base = latest ?? seen;
  if (!base.refresh_token) {
    if (isValidBeyond(base, marginMs)) return base.access_token;
    throw new Failure(appFailures.signInEnded, 'access token expired and no refresh token saved — run `vextal login`');
  }
  try {
    // The slow call stays outside the lock.
    const renewed = await renew(base, base.refresh_token, need);
    return await saveOrKeep(base, renewed, marginMs);
  } catch (cause) {
    // Another process may have spent the refresh token first.
    const winner = await readTokenFile();
    if (winner && winner.access_token !== base.access_token && isValidBeyond(winner, USE_MARGIN_MS)) {
      return winner.access_token;
    }
    if (rejected === base.access_token && endsSignIn(cause)) await endEarly(base).catch(() => {});
    throw new Failure(UNEXPLAINED, `access token refresh failed (${errorMessage(cause)}) — run \`vextal login\``, {
      cause,
    });
  }
}

/** Service and tenant have both refused the sign-in, which the recorded end of its token has to say. */
async function endEarly({ access_token }: TokenRecord): Promise<void> {
  await withTokenLock(async () => {
    const saved = await readTokenFile();
    if (saved?.access_token !== access_token || !isValidBeyond(saved, 0)) return;
    await writeTokenFile({ ...saved, expires_at: Date.now() });
  });
}

/** After a save that failed, as on a full disk, the saved refresh token is spent: its successor is used instead. */
async function renew(base: TokenRecord, savedRefreshToken: string, need: Need): Promise<TokenRecord> {
  const successor = unsavedSuccessorOf(base);
  if (successor && meets(need, successor)) return successor;
  const isEarly = meets({ ...need, marginMs: USE_MARGIN_MS }, base);
  const limitMs = isEarly ? LONGEST_EARLY_RENEWAL_MS : LONGEST_WAIT_MS;
  const record = await refreshWithTenant(successor?.refresh_token ?? savedRefreshToken, limitMs);
  unsaved = { ...(successor && unsaved), replaces: base, record };
  return record;
}

/** A disk that fails is no reason to sign in again: the token serves from memory, and each use tries the disk anew. */
async function saveOrKeep(base: TokenRecord, renewed: TokenRecord, marginMs: number): Promise<string> {
  try {
    const accessToken = await withTokenLock(() => saveUnlessReplaced(base, renewed, marginMs));
    unsaved = undefined;
    return accessToken;
  } catch (error) {
    const isOfTheDisk = errorCode(error) !== undefined;
    if (!isOfTheDisk || !unsavedSuccessorOf(await readTokenFile())) throw error;
    unsaved = { replaces: base, record: renewed, diskFailure: errorMessage(error) };
    return renewed.access_token;
  }
}

/** A sign-out, a sign-in or another refresh that came in between wins over this one. */
async function saveUnlessReplaced(base: TokenRecord, renewed: TokenRecord, marginMs: number): Promise<string> {
  const saved = await readTokenFile();
  if (saved?.access_token === base.access_token) {
    await writeTokenFile(renewed);
    return renewed.access_token;
  }
  if (saved && isValidBeyond(saved, marginMs)) return saved.access_token;
  throw new Failure(UNEXPLAINED, 'saved Vextal credentials changed while the token was refreshing');
}
