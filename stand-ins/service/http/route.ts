/** What an endpoint is: a method, a path and a function from a call to a reply. */
import type { IncomingHttpHeaders } from 'node:http';
import { unescape as percentDecoded } from 'node:querystring';
import { z } from 'zod';

export interface Call {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** The parsed JSON or the form's fields; the bare text when it is neither; null when there is none. */
  body: unknown;
  /** The body as it came. */
  bytes: Buffer;
  /** Aborted when the caller hangs up. */
  signal: AbortSignal;
}

export interface Reply {
  status: number;
  headers: Record<string, string>;
  /** A stream that throws breaks the connection after what it has yielded. */
  body: string | Uint8Array | AsyncIterable<string | Uint8Array>;
}

export interface Route {
  method: string;
  /** May hold one variable segment, ":id". */
  path: string;
  handle(call: Call, id: string): Reply | Promise<Reply>;
}

/** Thrown by an endpoint to answer with an error status. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export function json(value: unknown, status = 200): Reply {
  return { status, headers: { 'content-type': 'application/json; charset=utf-8' }, body: JSON.stringify(value) };
}

/** The value, or a 404 that names what is missing. */
export function found<T>(value: T | undefined, what: string): T {
  if (value === undefined) throw new Refusal(404, 'not_found', `${what} not found`);
  return value;
}

/** The work's reply, or the error reply for a refusal or for input that fails its schema. */
export async function replyOrRefusal(work: () => Reply | Promise<Reply>): Promise<Reply> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Refusal) return json({ error: error.message, code: error.code }, error.status);
    if (error instanceof z.ZodError) return json({ error: z.prettifyError(error), code: 'invalid_request' }, 400);
    throw error;
  }
}

/** The reply of the first route that fits the call, or undefined. HEAD is answered as GET. */
export function dispatch(routes: readonly Route[], call: Call): Promise<Reply> | undefined {
  const method = call.method === 'HEAD' ? 'GET' : call.method;
  for (const route of routes) {
    const id = route.method === method ? matchPath(route.path, call.path) : undefined;
    if (id !== undefined) return replyOrRefusal(() => route.handle(call, id));
  }
  return undefined;
}

export function noSuchEndpoint(call: Call): Reply {
  return json({ error: `There is no ${call.method} ${call.path}.`, code: 'not_found' }, 404);
}

/** The variable segment ("" for a pattern without one), or undefined when the path does not fit. */
function matchPath(pattern: string, path: string): string | undefined {
  const wanted = pattern.split('/');
  const given = path.split('/');
  if (wanted.length !== given.length || wanted.some((part, at) => part !== ':id' && part !== given[at])) return;
  return percentDecoded(given[wanted.indexOf(':id')] ?? '');
}
