import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';

/**
 * Gives an access token. Asked with one that the service has just rejected, it gives a renewed one, or the same again
 * when there is no other.
 */
export type AccessTokenSource = (rejected?: string) => string | Promise<string>;

export function bearer(accessToken: string): string {
  return `Bearer ${accessToken}`;
}

/**
 * Sends a request with the token in its headers, and once more with another when that is rejected: nothing was done
 * then. A clock that was wrong when a token came may have put its end hours too late.
 */
export async function sendWithToken<Reply extends Pick<ServiceResponse, 'status' | 'body'>>(
  headers: Record<string, string>,
  getAccessToken: AccessTokenSource,
  send: () => Promise<Reply>,
): Promise<Reply> {
  const reply = await send();
  if (reply.status !== 401) return reply;
  const sent = headers.Authorization ?? '';
  try {
    headers.Authorization = bearer(await getAccessToken(sent.slice(bearer('').length)));
  } catch (failure) {
    // Its connection would stay taken.
    await reply.body?.cancel();
    throw failure;
  }
  if (headers.Authorization === sent) return reply;
  await reply.body?.cancel();
  return send();
}
