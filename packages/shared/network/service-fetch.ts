import type { IncomingMessage } from 'node:http';
import { openRequest } from './connection-pool.ts';

/** For waking and stopping: a connection that slept is dead, and a POST sent on it would be lost. */
export { closeIdleConnections } from './connection-pool.ts';

interface Outgoing {
  url: URL;
  method: string;
  headers: Record<string, string>;
  body: Uint8Array | undefined;
}

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const WITHOUT_BODY = new Set([204, 205, 304]);
const MAX_REDIRECTS = 20;
const READ_AHEAD_BYTES = 64 * 1024;

/**
 * `fetch` over the app's keep-alive pool and address map. It fails as `fetch` does: with the signal's reason, or
 * with a `TypeError` whose `cause` carries the system's code ("ECONNRESET" for a connection that broke).
 * Read or cancel every body, so that its connection is freed.
 */
export async function serviceFetch(input: string | URL | Request, init: RequestInit = {}): Promise<Response> {
  const signal = init.signal ?? (input instanceof Request ? input.signal : undefined);
  const request = new Request(input, { ...init, signal: null });
  let outgoing: Outgoing = {
    url: new URL(request.url),
    method: request.method,
    headers: { accept: '*/*', 'user-agent': 'node', ...Object.fromEntries(request.headers) },
    body: request.body ? new Uint8Array(await request.arrayBuffer()) : undefined,
  };
  for (let redirects = 0; ; redirects++) {
    const reply = await send(outgoing, signal);
    const status = reply.statusCode ?? 0;
    const { location } = reply.headers;
    if (!REDIRECTS.has(status) || !location || request.redirect === 'manual') {
      return Object.defineProperties(responseOf(reply, outgoing.method, signal), {
        url: { value: outgoing.url.href },
        redirected: { value: redirects > 0 },
      });
    }
    reply.resume();
    if (request.redirect === 'error') throw fetchFailed(new Error('unexpected redirect'));
    if (redirects === MAX_REDIRECTS) throw fetchFailed(new Error('redirect count exceeded'));
    outgoing = redirected(outgoing, status, new URL(location, outgoing.url));
  }
}

function send({ url, method, headers, body }: Outgoing, signal: AbortSignal | undefined): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = openRequest(url, method, body ? { ...headers, 'content-length': `${body.length}` } : headers);
    const abort = () => request.destroy();
    signal?.addEventListener('abort', abort);
    request.on('close', () => signal?.removeEventListener('abort', abort));
    request.on('error', (cause) => reject(signal?.aborted ? signal.reason : fetchFailed(cause)));
    request.on('response', resolve);
    request.end(body);
  });
}

function redirected(from: Outgoing, status: number, url: URL): Outgoing {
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

function responseOf(reply: IncomingMessage, method: string, signal: AbortSignal | undefined): Response {
  const status = reply.statusCode ?? 0;
  if (status < 200 || status > 599) {
    reply.destroy();
    throw fetchFailed(new Error(`invalid status ${status}`));
  }
  const headers = Object.entries(reply.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  );
  const empty = method === 'HEAD' || WITHOUT_BODY.has(status);
  if (empty) reply.resume();
  return new Response(empty ? null : bodyOf(reply, signal), { status, statusText: reply.statusMessage ?? '', headers });
}

/** Reads a little ahead, so that a short reply frees its connection even when nobody looks at its body. */
function bodyOf(reply: IncomingMessage, signal: AbortSignal | undefined): ReadableStream<Uint8Array> {
  let cancelled = false;
  let broken: TypeError | undefined;
  // What arrived before a break is still delivered; failing the stream at once would throw it away.
  const failWhenDrained = (controller: ReadableStreamDefaultController) => {
    if (broken && controller.desiredSize === READ_AHEAD_BYTES) controller.error(broken);
  };
  return new ReadableStream<Uint8Array>(
    {
      start(controller) {
        reply.on('data', (chunk: Buffer) => {
          if (cancelled) return;
          controller.enqueue(chunk);
          if ((controller.desiredSize ?? 0) <= 0) reply.pause();
        });
        reply.on('end', () => cancelled || controller.close());
        reply.on('error', (cause) => {
          if (signal?.aborted) return controller.error(signal.reason);
          broken = new TypeError('terminated', { cause });
          failWhenDrained(controller);
        });
      },
      pull(controller) {
        failWhenDrained(controller);
        reply.resume();
      },
      cancel() {
        cancelled = true;
        if (reply.complete) reply.resume();
        else reply.destroy();
      },
    },
    new ByteLengthQueuingStrategy({ highWaterMark: READ_AHEAD_BYTES }),
  );
}

function fetchFailed(cause: unknown): TypeError {
  return new TypeError('fetch failed', { cause });
}
