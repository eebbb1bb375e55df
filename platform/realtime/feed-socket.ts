import type { Socket } from 'node:net';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { standInRoute } from '@tarrowind/shared/network/address-map.ts';
import { agentFor } from '@tarrowind/shared/network/connection-pool.ts';
import { learnIssuer } from '@tarrowind/shared/network/system-trust.ts';
import type { WebSocket } from 'ws';
import { FEED_PATH, FEED_VERSION, type FeedFrame } from './protocol.ts';

export interface FeedListener {
  onFrame(frame: FeedFrame): void;
  /** The socket could not be opened or has died. Called at most once, and not after `close`. */
  onLost(): void;
}

/** The server closes a socket that says nothing for a minute. */
const HEARTBEAT_MS = 25_000;
const HEARTBEAT: FeedFrame = [null, 'heartbeat', 'phoenix', 'heartbeat', {}];
/** A change brings its whole row, of which the server leaves out long texts from 1 MB on. */
const MAX_FRAME_BYTES = 4 * 1024 * 1024;

/** One connection to the feed, from opening to its end. It never keeps the process alive once it is open. */
export class FeedSocket {
  readonly #listener: FeedListener;
  readonly #unsent: string[] = [];
  #socket: WebSocket | undefined;
  #heartbeat: NodeJS.Timeout | undefined;
  #ended = false;

  constructor(address: string, key: string, listener: FeedListener) {
    this.#listener = listener;
    this.#open(address, key).catch(() => this.#lose());
  }

  /** Sends now, or in order as soon as the socket is open. */
  send(frame: FeedFrame): void {
    const text = JSON.stringify(frame);
    const socket = this.#socket;
    if (socket && socket.readyState === socket.OPEN) socket.send(text);
    else this.#unsent.push(text);
  }

  close(): void {
    this.#ended = true;
    clearInterval(this.#heartbeat);
    this.#socket?.terminate();
  }

  async #open(address: string, key: string): Promise<void> {
    const url = new URL(FEED_PATH, address);
    if (url.protocol !== 'https:' && url.protocol !== 'wss:') throw new Error('The feed needs an encrypted address.');
    const { WebSocket } = await import('ws');
    if (this.#ended) return;
    const route = standInRoute(url);
    url.search = `${new URLSearchParams({ apikey: key, vsn: FEED_VERSION })}`;
    const headers = { host: url.host };
    if (route) url.host = `${route.host}:${route.port}`;
    const socket = new WebSocket(url, {
      ...route,
      agent: agentFor('https:'),
      headers,
      perMessageDeflate: false,
      maxPayload: MAX_FRAME_BYTES,
      rejectUnauthorized: true,
    });
    this.#socket = socket;
    // The pool has the system probe its connections each second, which would end this one in a gap of ten seconds.
    socket.on('upgrade', (reply: { socket: Socket }) => reply.socket.unref().setKeepAlive(false));
    socket.on('open', () => {
      for (const text of this.#unsent.splice(0)) socket.send(text);
      this.#beat(socket);
    });
    socket.on('message', (data) => {
      const frame = parseJson(data.toString());
      if (!this.#ended && isFrame(frame)) this.#listener.onFrame(frame);
    });
    socket.on('error', (failure) => {
      // What it learns serves the next connection.
      void learnIssuer(failure);
      this.#lose();
    });
    socket.on('close', () => this.#lose());
  }

  /** A connection that a sleep or a router cut says nothing; only an unanswered heartbeat shows it. */
  #beat(socket: WebSocket): void {
    let answered = true;
    socket.on('message', () => {
      answered = true;
    });
    this.#heartbeat = setInterval(() => {
      if (!answered) return this.#lose();
      answered = false;
      this.send(HEARTBEAT);
    }, HEARTBEAT_MS).unref();
  }

  #lose(): void {
    if (this.#ended) return;
    this.close();
    this.#listener.onLost();
  }
}

function isFrame(value: unknown): value is FeedFrame {
  if (!Array.isArray(value)) return false;
  const [, , topic, event, payload] = value;
  return typeof topic === 'string' && isRecord(payload) && (event !== 'postgres_changes' || isRecord(payload.data));
}
