/** How a request to the service fails, and what that means. `agent/retry.ts` judges the coded failures of tasks. */
import type { ServerFailure } from '@tarrowind/shared/app-records/workspaces.ts';
import { codesOf, errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { programWords } from '@tarrowind/shared/failures/program-words.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { isOfUnknownIssuer } from '@tarrowind/shared/network/system-trust.ts';

const OF_ACCOUNT: Partial<Record<string, Sentence>> = {
  not_member: signInFailures.notAMember,
  no_profile: signInFailures.accountMissing,
};

/** A request that the service refused, or that the client refused in its name. */
export class VextalApiError extends Failure {
  override readonly name = 'VextalApiError';
  readonly status: number;
  readonly code: string | undefined;
  /** As all that the service itself says. A refusal without it may be a firewall's. */
  readonly hasJson: boolean;

  constructor(message: string, status: number, code?: string, hasJson = true) {
    super(sentenceOfRefusal(status, code), message);
    this.status = status;
    this.code = code;
    this.hasJson = hasJson;
  }
}

/** The service's own words are never shown. What else a refusal means, only the caller knows. */
function sentenceOfRefusal(status: number, code: string | undefined): Sentence {
  if (status === 401) return appFailures.signInEnded;
  if (status === 403) return OF_ACCOUNT[code ?? ''] ?? appFailures.notPermitted;
  if (status === 423) return code === 'read_only_mode' ? memoryFailures.readOnly : memoryFailures.paused;
  return isOutageStatus(status) ? appFailures.outage : UNEXPLAINED;
}

/** @example refusedRequest('GET', '/me', 403, 'no entry').message // "GET /me → 403: no entry" */
export function refusedRequest(
  method: string,
  path: string,
  status: number,
  text: string,
  code?: string,
  hasJson?: boolean,
): VextalApiError {
  return new VextalApiError(`${method} ${path} → ${status}: ${text}`, status, code, hasJson);
}

/** The refusal that makes a resolve run fall back to the one-shot resolve. */
export function progressiveResolveUnavailable(): VextalApiError {
  return refusedRequest('POST', '/resolve/v2', 404, 'progressive resolve unavailable');
}

/**
 * Whether one of these statuses says that the service lacks an endpoint. Its framework may say so by a web page, which
 * for any other endpoint is an outage.
 */
export function lacksEndpoint(failure: unknown, ...statuses: unknown[]): boolean {
  return statuses.includes(failure instanceof VextalApiError ? failure.status : fieldsOf(failure).pageStatus);
}

/** Whether the service has no progressive resolver, so that the one-shot resolve is to be used. */
export function offersNoStream(failure: unknown): boolean {
  return lacksEndpoint(failure, 404, 405, 501);
}

/** Whether a refusal with this status says nothing of the request: the service is busy or broken. */
export function isOutageStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500;
}

/** Whether the service said no in a way that asking again will not change. */
export function isFinalRefusal(failure: unknown): failure is VextalApiError {
  return failure instanceof VextalApiError && !isOutageStatus(failure.status);
}

/** Whether the user has no right to the account. Any other 403 tells nothing of that: a proxy gives it too. */
export function refusesAccount(failure: unknown): boolean {
  return failure instanceof VextalApiError && Object.hasOwn(OF_ACCOUNT, failure.code ?? '');
}

/** Whether a sign-in is known to be over. Any other failure to get a token says only that it can't be had right now. */
export function endsSignIn(failure: unknown): boolean {
  return sentenceOf(failure) === appFailures.signInEnded;
}

/** Why a request of `serviceFetch` got no reply. Whether a certificate is valid now, only this computer's clock can say. */
export function sentenceOfSilence(failure: unknown): Sentence {
  const codes = codesOf(failure);
  if (codes.includes('CERT_NOT_YET_VALID') || codes.includes('CERT_HAS_EXPIRED')) return appFailures.wrongClock;
  if (codes.includes('ERR_TLS_CERT_ALTNAME_INVALID') || isOfUnknownIssuer(failure)) return appFailures.untrustedNetwork;
  return codes.includes('ERR_PROXY_TUNNEL') ? appFailures.proxyClosed : appFailures.outage;
}

/** The failure of a request that got no reply. Where a web page came in its place, `pageStatus` is that page's status. */
export function networkFailureError(url: string, cause: unknown, timeoutMs: number): Failure {
  const host = URL.parse(url)?.host ?? url;
  const message = wasStopped(cause)
    ? `Vextal at ${host} took longer than ${Math.ceil(timeoutMs / 1000)} seconds to respond. The request was stopped; try again.`
    : `Couldn't reach Vextal at ${host}${causeOfSilence(cause)}. Check your internet connection and try again.`;
  return Object.assign(new Failure(sentenceOfSilence(cause), message, { cause }), {
    code: 'NATIVE_NETWORK_UNAVAILABLE',
    pageStatus: fieldsOf(cause).pageStatus,
  });
}

/** @example ' (ERR_PROXY_TUNNEL, ECONNREFUSED)' */
function causeOfSilence(failure: unknown): string {
  const causes = fieldsOf(failure).pageStatus ? 'a web page came in place of its reply' : codesOf(failure).join(', ');
  return causes && ` (${causes})`;
}

function wasStopped(failure: unknown): boolean {
  return isRecord(failure) && (failure.name === 'TimeoutError' || failure.name === 'AbortError');
}

const TRANSIENT_CODES = new Set([
  'ECONNRESET',
  'ECONNREFUSED',
  'ECONNABORTED',
  'ETIMEDOUT',
  'EPIPE',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'EAI_AGAIN',
]);

/** Whether an attempt that got no reply is worth repeating. A name that does not resolve is not. */
export function isTransientFetchError(failure: unknown): boolean {
  return wasStopped(failure) || codesOf(failure).some((code) => TRANSIENT_CODES.has(code));
}

/** A text on one line and at most `limit` characters long. */
export function clipText(text: string, limit = 200): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}

/** One line for a failed reply. An error page of a proxy is named, never quoted. */
export function summarizeHttpError(status: number, bodyText: string): string {
  const text = bodyText.trim();
  if (!text) return `HTTP ${status}`;
  if (!looksLikeHtml(text)) return `HTTP ${status}: ${clipText(text)}`;
  const page = /cloudflare/i.test(text) ? 'Cloudflare HTML error page' : 'HTML error page';
  return `HTTP ${status} (${page} suppressed, ${text.length} chars)`;
}

function looksLikeHtml(text: string): boolean {
  const start = text.slice(0, 512).toLowerCase();
  if (start.startsWith('<!doctype html') || start.includes('<html')) return true;
  return start.startsWith('<') && /<\/(?:head|body|title|div|p)>/i.test(text);
}

/** The HTTP status behind a failure, also one that was relayed as a record or as its message alone. */
export function apiErrorStatus(error: unknown): number | undefined {
  if (error instanceof VextalApiError) return error.status;
  const status = isRecord(error) ? error.status : undefined;
  if (typeof status === 'number' && status >= 100 && status <= 599) return status;
  const digits = /→ (\d{3}):/.exec(errorMessage(error))?.[1];
  return digits === undefined ? undefined : Number(digits);
}

const ROUTING_FAILURE = /account routing (?:unavailable|lookup failed)/i;
const TIMED_OUT = /took longer than \d+ seconds/i;
const UNREACHABLE = /couldn'?t reach|fetch failed|ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|network/i;

/** The outage that a failed request shows, or null when it shows none, as with a 403 or a 404. */
export function classifyApiFailure(error: unknown): ServerFailure | null {
  const message = errorMessage(error);
  const status = apiErrorStatus(error) ?? null;
  const serverStatus = status !== null && isOutageStatus(status) ? status : null;
  if (ROUTING_FAILURE.test(message)) {
    const code = /\b52[0-7]\b/.exec(message)?.[0] ?? serverStatus;
    return code ? outage('routing', Number(code), `routing ${code}`) : outage('routing', status, 'routing unavailable');
  }
  if (serverStatus) return outage('http', serverStatus, `HTTP ${serverStatus}`);
  // The service answered, so no word of its refusal tells of an outage.
  if (status) return null;
  const words = programWords(message);
  if (TIMED_OUT.test(words)) return outage('network', null, 'timeout');
  // The request was never sent when its token could not be renewed.
  if (UNREACHABLE.test(words) || sentenceOf(error) === appFailures.outage) {
    return outage('network', null, 'network unreachable');
  }
  return null;
}

function outage(kind: ServerFailure['kind'], status: number | null, detail: string): ServerFailure {
  return { kind, status, detail, line: backendUnreachableNotice(detail) };
}

export function backendUnreachableNotice(detail: string): string {
  return `vextal: backend unreachable (${detail}), no memory available`;
}
