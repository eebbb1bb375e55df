import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

/** The claims of a JWT. Its signature is not checked: that is the service's job. */
export function decodeJwtPayload(token: string): Record<string, unknown> {
  const [, payload, ...rest] = token.split('.');
  if (payload === undefined || rest.length !== 1) throw new Failure(UNEXPLAINED, 'not a JWT');
  const claims: unknown = JSON.parse(Buffer.from(payload, 'base64url').toString());
  if (!isRecord(claims)) throw new Failure(UNEXPLAINED, 'not a JWT');
  return claims;
}

/** One claim of a token; nothing when the token cannot be read. */
export function tokenClaim(token: string, name: 'sub' | 'vextal_account_ids'): unknown {
  try {
    return decodeJwtPayload(token)[name];
  } catch {
    return undefined;
  }
}

/** Whether a token was issued to the identity that a configuration or a profile names. */
export function tokenMatchesConfig(config: { auth0_sub: string }, token: string): boolean {
  const subject = tokenClaim(token, 'sub');
  return typeof subject === 'string' && subject !== '' && subject === config.auth0_sub;
}
