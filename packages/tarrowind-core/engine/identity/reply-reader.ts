/** How long a request to the service's agent endpoints may take, and how its reply is read. */

import { type CodedError, codedError } from '@tarrowind/shared/agent/errors.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';

const USUAL_LIMIT = 8 * 1024 * 1024;
const LARGEST_LIMIT = 16 * 1024 * 1024;

export function isSessionPath(path: string): boolean {
  return isUuid(/^\/agent\/native\/sessions\/([^/]+)\/(?:context|turns|usage|outcome)$/.exec(path)?.[1]);
}

function isInventoryRead(path: string, method: string): boolean {
  const projectId = /^\/agent\/native\/context-inventory\?project_id=([^&]+)(?:&recall=search)?$/.exec(path)?.[1];
  return method === 'GET' && isUuid(projectId);
}

export function nativeRequestTimeoutMs(path: string, method: string): number {
  return isInventoryRead(path, method) || (method === 'POST' && isSessionPath(path)) ? 45_000 : 15_000;
}

export function nativeResponseLimitBytes(path: string, method: string): number {
  return isInventoryRead(path, method) && path.endsWith('&recall=search') ? LARGEST_LIMIT : USUAL_LIMIT;
}

/**
 * The JSON body of a reply. Whatever is wrong with it gives the same failure, and frees the connection. One that breaks off
 * on its way was lost, which tells nothing of the request.
 */
export async function readNativeJson(reply: ServiceResponse, limit = USUAL_LIMIT): Promise<unknown> {
  const isJson = /^application\/json/i.test(reply.headers.get('content-type') ?? '');
  const isLimit = Number.isSafeInteger(limit) && limit >= 1 && limit <= LARGEST_LIMIT;
  if (isJson && isLimit && !(Number(reply.headers.get('content-length')) > limit)) {
    const bytes = await readBodyUpTo(reply, limit).catch(() => {
      throw networkUnavailable();
    });
    try {
      if (bytes.length <= limit) return JSON.parse(bytes.toString());
    } catch {
      // Told below, without the parser's message, which quotes the body.
    }
  }
  await reply.body?.cancel().catch(() => {});
  throw new Error('Invalid native metadata response');
}

export function networkUnavailable(): CodedError {
  return codedError('NATIVE_NETWORK_UNAVAILABLE', 'Native audit network unavailable');
}
