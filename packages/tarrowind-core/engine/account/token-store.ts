import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { tarrowindGetToken } from '@tarrowind/shared/control-socket/calls.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { removeFile } from '@tarrowind/shared/files/remove-file.ts';
import type { AccountConfig } from './account-config.ts';
import { refreshWithTenant } from './tenant.ts';
import { tokenMatchesConfig } from './token-claims.ts';
import { isValidBeyond, readTokenFile, type TokenRecord, tokenFilePath, writeTokenFile } from './token-file.ts';
import { withTokenLock } from './token-lock.ts';

/** How long a token that is handed out must still be valid. */
export const USE_MARGIN_MS = 60_000;
export const ACCOUNT_MISMATCH = 'not signed in — saved Vextal account does not match the saved token';

/** A refresh token can be spent once only, so all callers in this process share one refresh. */
const refreshes = new SingleFlight<string>();

/** The tenant's last answer, until it is saved. It holds the only refresh token that the tenant still accepts. */
let unsaved: { replaces: string; record: TokenRecord } | undefined;

/** An access token that is valid for at least the margin, refreshed when needed. */
export async function getAccessToken(marginMs = USE_MARGIN_MS): Promise<string> {
  const record = await readTokenFile();
  if (!record) throw new Error('not signed in — run `vextal login`');
  if (isValidBeyond(record, marginMs)) return record.access_token;
  return refreshes.run(() => refresh(record, marginMs));
}

/** An access token, provided that it belongs to the identity of the configuration. */
export async function accessTokenForConfig(config: AccountConfig): Promise<string> {
  const token = await getAccessToken();
  if (!tokenMatchesConfig(config, token)) throw new Error(ACCOUNT_MISMATCH);
  return token;
}

export async function removeTokenFile(): Promise<void> {
  await withTokenLock(() => removeFile(tokenFilePath()));
}

/** Lets a refresh under way end, for a limited time: an exit before its answer is saved would lose the sign-in. */
export async function finishRefresh(limitMs: number): Promise<void> {
  await waitAtMost(limitMs, refreshes.current).catch(() => {});
}

async function refresh(seen: TokenRecord, marginMs: number): Promise<string> {
  const latest = await readTokenFile();
  if (latest && isValidBeyond(latest, marginMs)) return latest.access_token;
  const fromRunningApp = await tarrowindGetToken().catch(() => undefined);
  if (fromRunningApp && isValidBeyond(fromRunningApp, marginMs)) return fromRunningApp.access_token;

  const base = latest ?? seen;
  if (!base.refresh_token) throw new Error('access token expired and no refresh token saved — run `vextal login`');
  try {
    // The slow call stays outside the lock.
    const renewed = await renew(base.refresh_token, marginMs);
    const accessToken = await withTokenLock(() => saveUnlessReplaced(base, renewed, marginMs));
    unsaved = undefined;
    return accessToken;
  } catch (cause) {
    // Another process may have spent the refresh token first.
    const winner = await readTokenFile();
    if (winner && winner.access_token !== base.access_token && isValidBeyond(winner, USE_MARGIN_MS)) {
      return winner.access_token;
    }
    throw new Error(`access token refresh failed (${errorMessage(cause)}) — run \`vextal login\``, { cause });
  }
}

/** After a save that failed, as on a full disk, the saved refresh token is spent: its successor is used instead. */
async function renew(savedRefreshToken: string, marginMs: number): Promise<TokenRecord> {
  const successor = unsaved?.replaces === savedRefreshToken ? unsaved.record : undefined;
  if (successor && isValidBeyond(successor, marginMs)) return successor;
  const record = await refreshWithTenant(successor?.refresh_token ?? savedRefreshToken);
  unsaved = { replaces: savedRefreshToken, record };
  return record;
}

/** A sign-out, a sign-in or another refresh that came in between wins over this one. */
async function saveUnlessReplaced(base: TokenRecord, renewed: TokenRecord, marginMs: number): Promise<string> {
  const saved = await readTokenFile();
  if (saved?.access_token === base.access_token) {
    await writeTokenFile(renewed);
    return renewed.access_token;
  }
  if (saved && isValidBeyond(saved, marginMs)) return saved.access_token;
  throw new Error('saved Vextal credentials changed while the token was refreshing');
}
