import type { IncomingMessage } from 'node:http';
import { LONGEST_PROMPT_REPLY, restWhenDue } from '../async/rest.ts';
import { unlessAborted } from '../async/unless-aborted.ts';
import { serviceHosts } from '../build-settings.ts';
import { codesOf } from '../errors.ts';
import { fieldsOf } from '../json.ts';
import { openRequest } from './connection-pool.ts';
import { ReplyBody } from './reply-body.ts';
import { noteServiceTime, sinceStart } from './service-clock.ts';
import { learnIssuer } from './system-trust.ts';

export { closeIdleConnections } from './connection-pool.ts';

/** The options of `fetch` that the app uses. */
export interface ServiceRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string | URLSearchParams | Buffer | null;
  /** Redirects are followed unless this says otherwise. */
  redirect?: 'manual' | 'error';
  signal?: AbortSignal | null;
}

/** The part of a `Response` that the app uses. The class itself would load all of Node's `fetch`, megabytes, for good. */
export interface ServiceResponse {
  status: number;
  ok: boolean;
  /** Where the reply came from, after any redirects. */
  url: string;
  headers: { get(name: string): string | null };
  body: (AsyncIterable<Uint8Array> & { cancel(): Promise<void> }) | null;
  /** The body without a byte order mark, of which JSON knows nothing. */
  bytes(): Promise<Buffer>;
  text(): Promise<string>;
  json(): Promise<unknown>;
}

interface Outgoing {
  url: URL;
  method: string;
  headers: Record<string, string>;
  body: Buffer | undefined;
}

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const WITHOUT_BODY = new Set([204, 205, 304]);
const MAX_REDIRECTS = 20;
const BYTE_ORDER_MARK = Buffer.from('\uFEFF');
/** The service's API and its sign-in. They never answer with a web page: whoever does is a proxy or a load balancer. */
const WITHOUT_PAGES: ReadonlySet<string> = new Set([serviceHosts.api, serviceHosts.tenant]);
/** As with 5xx, these are true whoever says so: it takes too long, is too large for good, or was asked too often. */
const TRUE_OF_ANYBODY = new Set([408, 413, 429]);

/**
 * `fetch` over the app's keep-alive pool and address map. It fails as `fetch` does: with the signal's reason, or
 * with a `TypeError` whose `cause` carries the system's code ("ECONNRESET" for a connection that broke).
 * A web page in place of the service's word counts as such a break: whether the request arrived is not known. That
 * failure tells the page's status, as `pageStatus`.
 * Read or cancel every body, so that its connection is freed.
 */
export async function serviceFetch(address: string | URL, request: ServiceRequest = {}): Promise<ServiceResponse> {
  const signal = request.signal ?? undefined;
  const asked = new URL(address);
  let outgoing = outgoingOf(asked, request);
  for (let redirects = 0; ; redirects++) {
    const askedAt = sinceStart();
    const reply = await send(outgoing, signal);
    const status = reply.statusCode ?? 0;
    const { location } = reply.headers;
    if (!REDIRECTS.has(status) || !location || request.redirect === 'manual') {
      const body = outgoing.method === 'HEAD' || WITHOUT_BODY.has(status) ? null : new ReplyBody(reply, signal);
      if (WITHOUT_PAGES.has(asked.host) && (await isPageOfOthers(reply, body))) {
        reply.destroy();
        const cause = Object.assign(new Error('a web page'), { code: 'ECONNRESET' });
        throw Object.assign(fetchFailed(cause), { pageStatus: status });
      }
      // Only the service is asked in an account's name, but a proxy on the way may be what fails.
      if (outgoing.headers['vextal-account-id'] && status < 300) noteServiceTime(reply.headers.date, askedAt);
      return responseOf(reply, outgoing.url, body);
    }
    if (request.redirect === 'error') {
      reply.destroy();
      throw fetchFailed(new Error('unexpected redirect'));
    }
    reply.resume();
    if (redirects === MAX_REDIRECTS) throw fetchFailed(new Error('redirect count exceeded'));
    outgoing = redirected(outgoing, status, new URL(location, outgoing.url));
  }
}

function outgoingOf(url: URL, { method = 'GET', headers: given = {}, body }: ServiceRequest): Outgoing {
  if (url.username || url.password) throw new TypeError('An address to request must not hold a name or a password.');
  const headers: Record<string, string> = { accept: '*/*', 'user-agent': 'node' };
  if (body instanceof URLSearchParams) headers['content-type'] = 'application/x-www-form-urlencoded;charset=UTF-8';
  for (const [name, value] of Object.entries(given)) headers[name.toLowerCase()] = value.trim();
  if (Buffer.isBuffer(body)) return { url, method, headers, body };
  return { url, method, headers, body: body === undefined || body === null ? undefined : Buffer.from(`${body}`) };
}

async function send(outgoing: Outgoing, signal: AbortSignal | undefined): Promise<IncomingMessage> {
  try {
    return await attempt(outgoing, signal);
  } catch (failure) {
    const learning = learnIssuer(failure);
    if (!(await (signal ? unlessAborted(learning, signal) : learning))) throw failure;
    return attempt(outgoing, signal);
  }
}

function attempt({ url, method, headers, body }: Outgoing, signal: AbortSignal | undefined): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = openRequest(url, method, body ? { ...headers, 'content-length': `${body.length}` } : headers);
    const abort = () => {
      request.destroy();
      // Until a proxy has answered, the request itself does not tell its end.
      reject(signal?.reason);
    };
    signal?.addEventListener('abort', abort);
    request.on('close', () => signal?.removeEventListener('abort', abort));
    request.on('error', (cause) => reject(fetchFailed(cause)));
    request.on('response', resolve);
    request.end(body);
  });
}

function redirected(from: Outgoing, status: number, url: URL): Outgoing {
  // What begins without HTTPS, such as a model server on this computer, may stay so.
  if (from.url.protocol === 'https:' && url.protocol !== 'https:') throw fetchFailed(new Error('redirect to no HTTPS'));
  const headers = { ...from.headers };
  if (url.origin !== from.url.origin) {
    delete headers.authorization;
    delete headers.cookie;
  }
  const becomesGet = status === 303 ? from.method !== 'HEAD' : status < 303 && from.method === 'POST';
  if (!becomesGet) return { ...from, url, headers };
  delete headers['content-type'];
  delete headers['content-length'];
  return { url, method: 'GET', headers, body: undefined };
}

/**
 * Load balancers also say "404 page not found" in plain words. So may the service itself to a HEAD, if it knows only GET.
 * Frameworks call an empty reply a web page too. Where no header tells its length, its first piece is waited for.
 */
async function isPageOfOthers({ statusCode = 0, headers }: IncomingMessage, body: ReplyBody | null): Promise<boolean> {
  const pages = statusCode === 404 && body ? /^text\/(html|plain)/i : /^text\/html/i;
  if (!pages.test(headers['content-type'] ?? '')) return false;
  if (statusCode >= 500 || TRUE_OF_ANYBODY.has(statusCode) || WITHOUT_BODY.has(statusCode)) return false;
  const length = headers['content-length'];
  return length === undefined ? !(await body?.isEmpty()) : length !== '0';
}

function responseOf(reply: IncomingMessage, url: URL, body: ReplyBody | null): ServiceResponse {
  const status = reply.statusCode ?? 0;
  if (status < 200 || status > 599) {
    reply.destroy();
    throw fetchFailed(new Error(`invalid status ${status}`));
  }
  if (!body) reply.resume();
  const bytes = () => bytesOf(body ?? []);
  const text = async () => (await bytes()).toString();
  return {
    status,
    ok: status < 300,
    url: url.href,
    headers: { get: (name) => reply.headersDistinct[name.toLowerCase()]?.join(', ') ?? null },
    body,
    bytes,
    text,
    json: async () => JSON.parse(await text()),
  };
}

/** Lets others run meanwhile: a listing of some megabytes, received or copied in one go, would hold the event loop. */
async function bytesOf(body: AsyncIterable<Uint8Array> | never[]): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of body) {
    pieces.push(piece);
    length += piece.length;
    if (length > LONGEST_PROMPT_REPLY) await restWhenDue();
  }
  const whole = Buffer.allocUnsafe(length);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
    if (length > LONGEST_PROMPT_REPLY) await restWhenDue();
  }
  return BYTE_ORDER_MARK.equals(whole.subarray(0, 3)) ? whole.subarray(3) : whole;
}

function fetchFailed(cause: unknown): TypeError {
  const codes = codesOf(cause).join(', ');
  return new TypeError(codes ? `fetch failed (${codes})` : 'fetch failed', { cause });
}

/** Whether a request of `serviceFetch` failed before any of it could arrive. */
export function neverConnected(failure: unknown): boolean {
  const { cause } = fieldsOf(failure);
  // A name with several addresses fails with the errors of all of them.
  const { errors = [cause] } = fieldsOf(cause);
  const steps = Array.isArray(errors) ? errors.map((error) => fieldsOf(error).syscall) : [];
  return steps.length > 0 && steps.every((step) => step === 'connect' || step === 'getaddrinfo');
}
