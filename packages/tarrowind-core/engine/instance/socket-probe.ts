/** How a starting instance speaks to a running one. The plugins' client is of no use here: inside the app it is off. */
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { connect } from 'node:net';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { request } from '@tarrowind/shared/network/node-http.ts';

const CALL_TIMEOUT_MS = 1000;
const PROBE_TIMEOUT_MS = 250;
/** A status lists every workspace that the user has, at some 250 bytes each. */
const MAX_REPLY_BYTES = 16 * 1024 * 1024;
const NOBODY_LISTENS = new Set<string | undefined>(['ENOENT', 'ECONNREFUSED', 'ENOTSOCK']);

export type SocketAnswer = { kind: 'response'; value: unknown } | { kind: 'timeout' | 'unreachable' };

/** Calls a method over a connection of its own, for a second at most. Never fails. */
export async function callSocket(socketPath: string, method: string, body: object = {}): Promise<SocketAnswer> {
  const signal = AbortSignal.timeout(CALL_TIMEOUT_MS);
  try {
    const reply = await post(socketPath, method, JSON.stringify(body), signal);
    const text = await readBounded(reply);
    if (reply.statusCode !== 200 || text === undefined) return { kind: 'unreachable' };
    return { kind: 'response', value: JSON.parse(text) };
  } catch {
    return { kind: signal.aborted ? 'timeout' : 'unreachable' };
  }
}

/** Whether something listens on a socket. In doubt it does. */
export async function probeSocket(socketPath: string): Promise<boolean> {
  const socket = connect(socketPath);
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
    return true;
  } catch (error) {
    return !NOBODY_LISTENS.has(errorCode(error));
  } finally {
    socket.destroy();
  }
}

function post(socketPath: string, method: string, json: string, signal: AbortSignal): Promise<IncomingMessage> {
  const headers = {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(json),
    connection: 'close',
  };
  return new Promise((resolve, reject) => {
    request({ socketPath, method: 'POST', path: `/v1/${method}`, headers, agent: false, signal }, resolve)
      .on('error', reject)
      .end(json);
  });
}

async function readBounded(reply: AsyncIterable<Buffer>): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of reply) {
    size += chunk.length;
    if (size > MAX_REPLY_BYTES) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
