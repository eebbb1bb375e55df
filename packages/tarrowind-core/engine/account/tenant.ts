import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { isOutageStatus, sentenceOfSilence, summarizeHttpError } from '../api/errors.ts';
import { noteRequest } from '../api/known-outage.ts';
import type { TokenRecord } from './token-file.ts';

const TIMEOUT_MS = 15_000;
/** Shorter than the wait between two checks of the sign-in, so that none of them is in vain. */
const REST_MS = 3000;

/**
 * Whatever needs a token asks for one, several times a second while a task runs. A host that is broken or too busy is
 * spared that, as is a firewall before it, and whoever has just waited for a silent one is spared a second wait.
 */
let resting: { refreshToken: string; until: number; failure: Failure } | undefined;

export interface TenantReply {
  ok: boolean;
  status: number;
  text: string;
  /** The members of a JSON reply; none for any other. */
  fields: Record<string, unknown>;
}

export function requireClientId(): string {
  const clientId = process.env.VEXTAL_AUTH0_CLIENT_ID || buildSettings.tenantClientId;
  if (clientId) return clientId;
  throw new Failure(
    UNEXPLAINED,
    'Auth0 client id not configured. Set VEXTAL_AUTH0_CLIENT_ID env var (and optionally VEXTAL_AUTH0_DOMAIN / VEXTAL_AUTH0_AUDIENCE for self-hosted setups).',
  );
}

/** Posts a form to the identity tenant in this app's name. */
export async function postToTenant(
  path: string,
  form: Record<string, string>,
  timeoutMs = TIMEOUT_MS,
): Promise<TenantReply> {
  const host = process.env.VEXTAL_AUTH0_DOMAIN || serviceHosts.tenant;
  const request = {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ ...form, client_id: requireClientId() }),
    signal: AbortSignal.timeout(Math.max(1, timeoutMs)),
  };
  // In an outage a prompt may come no further than to the renewal of its token.
  noteRequest();
  try {
    const response = await serviceFetch(`https://${host}${path}`, request);
    const text = await response.text();
    return { ok: response.ok, status: response.status, text, fields: fieldsOf(parseJson(text)) };
  } catch (cause) {
    throw new Failure(sentenceOfSilence(cause), errorMessage(cause), { cause });
  }
}

/** Whether the tenant itself says no, which takes OAuth's word for it: a firewall on the way has only a status. */
export function isRefusal({ status, fields }: TenantReply): boolean {
  return typeof fields.error === 'string' && !isOutageStatus(status);
}

/** Spends a refresh token on a new record. The tenant may never accept that refresh token again. */
export async function refreshWithTenant(refreshToken: string, timeoutMs?: number): Promise<TokenRecord> {
  if (resting?.refreshToken === refreshToken && performance.now() < resting.until) throw resting.failure;
  const rest = (failure: Failure) => {
    resting = { refreshToken, until: performance.now() + REST_MS, failure };
    return failure;
  };
  const form = { grant_type: 'refresh_token', refresh_token: refreshToken };
  const reply = await postToTenant('/oauth/token', form, timeoutMs).catch((failure) => {
    const { name, pageStatus } = fieldsOf(failure.cause);
    throw name === 'TimeoutError' || pageStatus ? rest(failure) : failure;
  });
  if (!reply.ok) {
    const message = `refresh: ${summarizeHttpError(reply.status, reply.text)}`;
    throw isRefusal(reply)
      ? new Failure(appFailures.signInEnded, message)
      : rest(new Failure(appFailures.outage, message));
  }
  return tokenRecordFromGrant(reply.fields, refreshToken);
}

/** Fails on a reply without an access token, which must never replace a working sign-in. */
export function tokenRecordFromGrant(grant: Record<string, unknown>, previousRefreshToken?: string): TokenRecord {
  const { access_token, refresh_token: renewed, expires_in } = grant;
  if (typeof access_token !== 'string' || !access_token)
    throw new Failure(UNEXPLAINED, 'the sign-in reply holds no access token');
  const refresh_token = (typeof renewed === 'string' && renewed) || previousRefreshToken;
  return {
    access_token,
    ...(refresh_token && { refresh_token }),
    expires_at: Date.now() + (Number(expires_in) || 0) * 1000,
  };
}
