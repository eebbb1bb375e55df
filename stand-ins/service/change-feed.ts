import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import {
  type ChangeFilter,
  type ClientMessage,
  FEED_PATH,
  KEY_HEADER,
  type ServerMessage,
} from '@tarrowind/platform/realtime/protocol.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { type WebSocket, WebSocketServer } from 'ws';
import { z } from 'zod';
import { accountsOf } from './data/accounts.ts';
import type { RowChange } from './data/store.ts';
import type { Service } from './service.ts';

export interface JoinedChannel {
  name: string;
  changes: ChangeFilter[];
}

/** Which channels to drop; with `error` they get a system error in place of "CLOSED". */
export interface ChannelDrop {
  table?: string | undefined;
  accountId?: string | undefined;
  error?: string | undefined;
}

interface Channel extends JoinedChannel {
  socket: WebSocket;
  ref: number;
  userId: string;
  expiry?: NodeJS.Timeout;
}

const changeFilter = z.object({
  event: z.enum(['*', 'INSERT', 'UPDATE', 'DELETE']),
  schema: z.string(),
  table: z.string(),
  filter: z.string().optional(),
});
const clientMessage: z.ZodType<ClientMessage> = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('join'),
    ref: z.int(),
    name: z.string(),
    changes: z.array(changeFilter),
    token: z.string(),
  }),
  z.object({ type: z.literal('leave'), ref: z.int() }),
  z.object({ type: z.literal('token'), token: z.string() }),
]);

const FILTER = /^(\w+)=eq\.(.+)$/;

/** The server side of the realtime feed: tells each channel of changed documents and plans in its user's accounts. */
export class ChangeFeed {
  readonly #service: Service;
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  readonly #channels = new Set<Channel>();

  constructor(service: Service) {
    this.#service = service;
    service.store.on('change', (change) => this.#announce(change));
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    if (request.url === FEED_PATH && request.headers[KEY_HEADER] === this.#service.tokens.feedKey) {
      this.#server.handleUpgrade(request, socket, head, (client) => this.#serve(client));
    } else {
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
    }
  }

  channels(): JoinedChannel[] {
    return [...this.#channels].map(({ name, changes }) => ({ name, changes }));
  }

  /** Answers how many were dropped. */
  drop({ table, accountId = '', error }: ChannelDrop): number {
    const doomed = [...this.#channels].filter(
      ({ name, changes }) => name.includes(accountId) && (!table || changes.some((each) => each.table === table)),
    );
    for (const channel of doomed) this.#end(channel, error);
    return doomed.length;
  }

  #serve(socket: WebSocket): void {
    // One message after the other: checking a token takes a moment, and a leave must not overtake its join.
    const queue = new SerialQueue();
    const enqueue = (work: () => void | Promise<void>) => queue.run(work).catch(() => socket.close(1008));
    socket.on('message', (data) => enqueue(() => this.#receive(socket, clientMessage.parse(parseJson(`${data}`)))));
    socket.on('error', () => socket.terminate());
    socket.on('close', () =>
      enqueue(() => {
        for (const channel of this.#channelsOf(socket)) this.#forget(channel);
      }),
    );
  }

  async #receive(socket: WebSocket, message: ClientMessage): Promise<void> {
    if (message.type === 'leave') {
      const channel = this.#channelsOf(socket).find(({ ref }) => ref === message.ref);
      if (channel) this.#forget(channel);
      return;
    }
    const session = await this.#service.tokens.verify(message.token);
    if (message.type === 'token') {
      for (const channel of this.#channelsOf(socket)) {
        if (session) this.#authorize(channel, session.user.id, session.expiresAt);
        else this.#end(channel, 'The token is not valid');
      }
      return;
    }
    const { ref, name, changes } = message;
    const accepted = session && changes.every(isOffered);
    if (accepted) this.#authorize({ socket, ref, name, changes, userId: '' }, session.user.id, session.expiresAt);
    send(socket, { type: 'status', ref, status: accepted ? 'SUBSCRIBED' : 'CHANNEL_ERROR' });
  }

  #authorize(channel: Channel, userId: string, expiresAt: number): void {
    clearTimeout(channel.expiry);
    const lifetime = Math.min(expiresAt - Date.now(), LONGEST_TIMER_MS);
    channel.expiry = setTimeout(() => this.#end(channel, 'The token has expired'), lifetime).unref();
    channel.userId = userId;
    this.#channels.add(channel);
  }

  #announce({ event, table, row }: RowChange): void {
    if (table !== 'documents') return;
    const changedTables = row.kind === 'plan' ? ['documents', 'plans'] : ['documents'];
    for (const { socket, ref, userId, changes } of this.#channels) {
      if (!accountsOf(this.#service.store, userId).some(({ id }) => id === row.account_id)) continue;
      for (const [index, wanted] of changes.entries()) {
        const [, field, value] = FILTER.exec(wanted.filter ?? '') ?? [];
        const fits = changedTables.includes(wanted.table) && ['*', event].includes(wanted.event);
        if (!fits || (field && row[field] !== value)) continue;
        send(socket, { type: 'change', ref, index, change: { event, table: wanted.table, id: row.id } });
      }
    }
  }

  #end(channel: Channel, error: string | undefined): void {
    this.#forget(channel);
    const { socket, ref } = channel;
    if (error === undefined) send(socket, { type: 'status', ref, status: 'CLOSED' });
    else send(socket, { type: 'system', ref, event: { status: 'error', message: error } });
  }

  #forget(channel: Channel): void {
    clearTimeout(channel.expiry);
    this.#channels.delete(channel);
  }

  #channelsOf(socket: WebSocket): Channel[] {
    return [...this.#channels].filter((channel) => channel.socket === socket);
  }
}

function isOffered({ schema, table, filter }: ChangeFilter): boolean {
  return schema === 'public' && ['documents', 'plans'].includes(table) && (!filter || FILTER.test(filter));
}

function send(socket: WebSocket, message: ServerMessage): void {
  socket.send(JSON.stringify(message));
}
