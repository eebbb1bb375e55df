import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { askWithNewTrust } from '@tarrowind/shared/network/system-trust.ts';
import { summarizeHttpError } from '../../api/errors.ts';
import { isRefusal, postToTenant, type TenantReply, tokenRecordFromGrant } from '../tenant.ts';
import type { TokenRecord } from '../token-file.ts';

const SCOPES = 'openid profile email offline_access';
const DEVICE_CODE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
/** What RFC 8628 prescribes when the tenant names no interval. */
const DEFAULT_INTERVAL_SECONDS = 5;
/** The polls in a row that may be lost, and for how long: a computer finds another network meanwhile. */
const MOST_LOST_IN_A_ROW = 5;
const LONGEST_SILENCE_SECONDS = 120;
/** RFC 8628 wants fewer polls after a lost one too. */
const UNANSWERED: Pick<TenantReply, 'ok' | 'fields'> = { ok: false, fields: { error: 'slow_down' } };

export interface DeviceAuthorization {
  device_code: string;
  user_code: string;
  verification_uri_complete: string;
  /** In seconds, as is the interval. */
  expires_in: number;
  interval: number;
}

/** Asks the tenant for a code that the user approves in a browser. */
export async function startDeviceFlow(): Promise<DeviceAuthorization> {
  const audience = process.env.VEXTAL_AUTH0_AUDIENCE ?? buildSettings.apiAudience;
  const reply = await askWithNewTrust(() => postToTenant('/oauth/device/code', { scope: SCOPES, audience }));
  if (!reply.ok) throw new Failure(UNEXPLAINED, `device code request ${reply.status}: ${reply.text}`);
  const { device_code, user_code, verification_uri_complete, expires_in, interval } = reply.fields;
  if (
    typeof device_code !== 'string' ||
    typeof user_code !== 'string' ||
    typeof verification_uri_complete !== 'string' ||
    typeof expires_in !== 'number'
  ) {
    throw new Failure(UNEXPLAINED, `device code request ${reply.status}: the reply is incomplete`);
  }
  return {
    device_code,
    user_code,
    verification_uri_complete,
    expires_in,
    interval: typeof interval === 'number' ? interval : DEFAULT_INTERVAL_SECONDS,
  };
}

/** Waits for the user's approval, until the tenant gives up on the code, cannot be reached, or the signal cancels. */
export async function pollForToken(
  deviceCode: string,
  intervalSeconds: number,
  signal?: AbortSignal,
): Promise<TokenRecord> {
  const form = { grant_type: DEVICE_CODE_GRANT, device_code: deviceCode };
  for (let [seconds, lost, silentSeconds] = [intervalSeconds, 0, 0]; ; ) {
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000).unref());
    signal?.throwIfAborted();
    const reply = await poll(form).catch((failure) => {
      if (lost >= MOST_LOST_IN_A_ROW && silentSeconds >= LONGEST_SILENCE_SECONDS) throw failure;
    });
    [lost, silentSeconds] = reply ? [0, 0] : [lost + 1, silentSeconds + seconds];
    const { ok, fields } = reply ?? UNANSWERED;
    if (ok && fields.access_token) return tokenRecordFromGrant(fields);
    if (fields.error === 'slow_down') seconds += 1;
    else if (fields.error !== 'authorization_pending') {
      const isOfTheUser = fields.error === 'expired_token' || fields.error === 'access_denied';
      throw new Failure(
        isOfTheUser ? signInFailures.unconfirmed : UNEXPLAINED,
        `token poll: ${fields.error_description ?? fields.error}`,
      );
    }
  }
}

/** Fails when the tenant did not look at the code, be it out of reach, in trouble or behind a firewall. */
async function poll(form: Record<string, string>): Promise<TenantReply> {
  const reply = await postToTenant('/oauth/token', form);
  const { ok, status, text, fields } = reply;
  if ((ok && fields.access_token) || isRefusal(reply) || fields.error === 'slow_down') return reply;
  throw new Failure(appFailures.outage, `token poll: ${summarizeHttpError(status, text)}`);
}
