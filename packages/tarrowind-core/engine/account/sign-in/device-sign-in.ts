import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { postToTenant, tokenRecordFromGrant } from '../tenant.ts';
import type { TokenRecord } from '../token-file.ts';

const SCOPES = 'openid profile email offline_access';
const DEVICE_CODE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
/** What RFC 8628 prescribes when the tenant names no interval. */
const DEFAULT_INTERVAL_SECONDS = 5;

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
  const reply = await postToTenant('/oauth/device/code', { scope: SCOPES, audience });
  if (!reply.ok) throw new Error(`device code request ${reply.status}: ${reply.text}`);
  const { device_code, user_code, verification_uri_complete, expires_in, interval } = reply.fields;
  if (
    typeof device_code !== 'string' ||
    typeof user_code !== 'string' ||
    typeof verification_uri_complete !== 'string' ||
    typeof expires_in !== 'number'
  ) {
    throw new Error(`device code request ${reply.status}: the reply is incomplete`);
  }
  return {
    device_code,
    user_code,
    verification_uri_complete,
    expires_in,
    interval: typeof interval === 'number' ? interval : DEFAULT_INTERVAL_SECONDS,
  };
}

/** Waits for the user's approval, until the tenant gives up on the code or the signal cancels. */
export async function pollForToken(
  deviceCode: string,
  intervalSeconds: number,
  signal?: AbortSignal,
): Promise<TokenRecord> {
  for (let seconds = intervalSeconds; ; ) {
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000).unref());
    signal?.throwIfAborted();
    const { ok, fields } = await postToTenant('/oauth/token', {
      grant_type: DEVICE_CODE_GRANT,
      device_code: deviceCode,
    });
    if (ok && fields.access_token) return tokenRecordFromGrant(fields);
    if (fields.error === 'slow_down') seconds += 1;
    else if (fields.error !== 'authorization_pending') {
      throw new Error(`token poll: ${fields.error_description ?? fields.error ?? 'unknown error'}`);
    }
  }
}
