/** Every request of phone access: a POST of JSON to the service's agent-control endpoints. */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';

const TIMEOUT_MS = 15_000;
const MAX_REPLY_BYTES = 8 * 1024 * 1024;
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]'];

/** The signed-in account. */
export interface WorkerContext {
  accountId: string;
  subject: string;
  baseUrl: string;
  getAccessToken(): Promise<string>;
}

/** A request under the worker token, to a path such as "/agent-control/worker". A reply that is no object is empty. */
export type Post = (path: string, body: object) => Promise<Record<string, unknown>>;

export class RemoteControlHttpError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`Remote-control service returned ${status}.`);
    this.status = status;
  }
}

export function wasAnswered(failure: unknown, ...statuses: number[]): boolean {
  return failure instanceof RemoteControlHttpError && statuses.includes(failure.status);
}

/**
 * For the `catch` of a request: sends less where a firewall has answered with a 403 page of its own. Some take what
 * coding agents write, such as `OR 1=1`, for an attack. They would block it each time, and hold up all behind it.
 * Where less is blocked too, it is an outage, and so is a page that says 404, which is a load balancer's.
 */
export function ifBlocked<Reply>(sendLess: () => Promise<Reply>): (failure: unknown) => Promise<Reply> {
  return (failure) => {
    if (fieldsOf(failure).pageStatus !== 403) throw failure;
    return sendLess();
  };
}

interface Sender {
  baseUrl: string;
  bearer: string;
  /** Beside an access token. */
  accountId?: string;
  signal: AbortSignal;
}

export async function post(
  { baseUrl, bearer, accountId, signal }: Sender,
  path: string,
  body: object,
): Promise<Record<string, unknown>> {
  const url = new URL(baseUrl.replace(/\/$/, '') + path);
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && LOOPBACK.includes(url.hostname))) {
    throw new Error('Remote control requires HTTPS.');
  }
  const reply = await serviceFetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${bearer}`,
      ...(accountId && { 'Vextal-Account-Id': accountId }),
    },
    body: JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  });
  if (!reply.ok) {
    await reply.body?.cancel();
    throw new RemoteControlHttpError(reply.status);
  }
  const bytes = await readBodyUpTo(reply, MAX_REPLY_BYTES);
  if (bytes.length > MAX_REPLY_BYTES) throw new Error('The reply of the remote-control service is too long.');
  const value: unknown = JSON.parse(bytes.toString() || 'null');
  return fieldsOf(value);
}
