/*
 * Sends an identity's requests to the service's agent endpoints. Both ways of sending take their
 * token from `checkedToken`, which checks the identity first, and both refuse redirects.
 * `identityRequests` reads the reply to its end and turns failures into coded errors, while
 * `creditGateway` hands the reply back as it came.
 */
import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { type AccessTokenSource, bearer, sendWithToken } from '../api/access-token.ts';
import type { CreditGateway, FolderIdentity } from './folder-identity.ts';
import { nativeHttpFailure } from './http-failures.ts';
import {
  nativeRequestTimeoutMs,
  nativeResponseLimitBytes,
  networkUnavailable,
  readNativeJson,
} from './reply-reader.ts';

export interface IdentityAccess {
  baseUrl: string;
  accountId: string;
  /** Fails when the identity no longer holds. */
  checkedToken: AccessTokenSource;
}

export function identityRequests(access: IdentityAccess): FolderIdentity['request'] {
  return async (path, body, method = 'POST', deviceToken) => {
    const headers = await headersOf(access);
    if (deviceToken !== undefined) headers['Vextal-Native-Device-Token'] = deviceToken;
    // One signal spans the sending, any repeat with another token and the reading of the body, so
    // the limit holds for all of them together.
    const signal = AbortSignal.timeout(nativeRequestTimeoutMs(path, method));
    const request = { method, headers, signal, body: method === 'POST' ? JSON.stringify(body) : null };
    // Reads the same `headers` object that `sendWithToken` is given, so a change made there
    // reaches the next attempt. A refused redirect also rejects here and is told as a lost
    // network.
    const send = () =>
      serviceFetch(access.baseUrl + path, { ...request, redirect: 'error' }).catch(() => {
        throw networkUnavailable();
      });
    try {
      const reply = await sendWithToken(headers, access.checkedToken, send);
      if (!reply.ok) throw await nativeHttpFailure(reply, path);
      return await readNativeJson(reply, nativeResponseLimitBytes(path, method));
    } catch (failure) {
      // An abort surfaces as a network failure, so the signal is asked whether it was really the
      // time-out. A failure with a status is an answer from the service and is kept even if time
      // has run out since.
      if (!signal.aborted || failureFacts(failure).status !== undefined) throw failure;
      throw Object.assign(new Error('Native metadata request timed out.'), { name: 'TimeoutError' });
    }
  };
}

export function creditGateway(access: IdentityAccess): CreditGateway {
  return {
    baseUrl: access.baseUrl,
    // Sets no time limit of its own, since a stream may stay open for long. Only the caller's
    // signal ends it.
    send: async (path, { method, body = null, signal = null }) => {
      const headers = { ...(await headersOf(access)), accept: 'text/event-stream, application/json' };
      const request = { method, headers, body, signal, redirect: 'error' } as const;
      return sendWithToken(headers, access.checkedToken, () => serviceFetch(access.baseUrl + path, request));
    },
  };
}

async function headersOf({ accountId, checkedToken }: IdentityAccess): Promise<Record<string, string>> {
  return {
    'content-type': 'application/json',
    Authorization: bearer(await checkedToken()),
    'Vextal-Account-Id': accountId,
  };
}
