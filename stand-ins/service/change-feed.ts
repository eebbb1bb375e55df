/*
 * Tells websocket clients of changed documents, in the frames of Phoenix channels. An accepted
 * socket passes its frames one by one through a queue to `#receive`, where a join with a valid
 * token puts a channel into a shared set. Each change in the store walks that set and is sent to
 * the channels that asked for it and may hear it. A channel leaves the set when its client leaves
 * or joins the topic anew, when its token expires or is refused, when it is dropped, or when its
 * socket closes.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type ChangeFilter, FEED_PATH, FEED_VERSION, type FeedFrame } from '@tarrowind/platform/realtime/protocol.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { type WebSocket, WebSocketServer } from 'ws';
import { z } from 'zod';
import { accountsOf } from './data/accounts.ts';
import type { RowChange } from './data/store.ts';
import type { Service } from './service.ts';
import type { Session } from './tenant/tokens.ts';

export interface JoinedChannel {
  name: string;
  changes: ChangeFilter[];
}

/** Which channels to drop; `error` is what they are told before they are closed. */
export interface ChannelDrop {
  table?: string | undefined;
  accountId?: string | undefined;
  error?: string | undefined;
}

/**
 * `joinRef` comes from the joining frame and goes back with replies, system messages and the
 * close, which ties them to that join. `userId` and `expiry` belong to the latest token and change
 * with it.
 */
interface Channel {
  socket: WebSocket;
  joinRef: string | null;
  topic: string;
  changes: ChangeFilter[];
  userId: string;
  expiry?: NodeJS.Timeout;
}

const clientFrame: z.ZodType<FeedFrame> = z.tuple([
  z.string().nullable(),
  z.string().nullable(),
  z.string(),
  z.string(),
  z.record(z.string(), z.unknown()),
]);
const joinPayload = z.object({
  config: z.object({
    postgres_changes: z.array(
      z.object({
        event: z.enum(['*', 'INSERT', 'UPDATE', 'DELETE']),
        schema: z.string(),
        table: z.string(),
        filter: z.string().optional(),
      }),
    ),
  }),
  access_token: z.string(),
});
const tokenPayload = z.object({ access_token: z.string() });

const TOPIC_PREFIX = 'realtime:';
/**
 * Equality is the one comparison understood: "kind=eq.plan" gives the field "kind" and the value
 * "plan".
 */
const FILTER = /^(\w+)=eq\.(.+)$/;
/** A refusal waits for so long, and with it all that comes after it on that socket. */
const REFUSAL_MS = 5000;
/**
 * Any message starts this time anew, so a client with nothing to say stays connected by its
 * heartbeats.
 */
const SILENCE_LIMIT_MS = 60_000;

/** The server side of the realtime feed: tells each channel of changed documents and plans in its user's accounts. */
export class ChangeFeed {
  readonly #service: Service;
  /**
   * It opens no port: the HTTP server's upgrade requests are handed to `upgrade`. A message above
   * 64 KiB makes `ws` close the connection.
   */
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  readonly #channels = new Set<Channel>();

  constructor(service: Service) {
    this.#service = service;
    service.store.on('change', (change) => this.#announce(change));
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // A request's url is only path and query, so `URL` needs some base to parse it; the host given
    // here plays no part.
    const { pathname, searchParams } = new URL(request.url ?? '', 'wss://feed');
    const { apikey, vsn } = Object.fromEntries(searchParams);
    if (pathname === FEED_PATH && apikey === this.#service.tokens.feedKey && vsn === FEED_VERSION) {
      this.#server.handleUpgrade(request, socket, head, (client) => this.#serve(client));
    } else {
      // An upgrade comes with a bare socket and no response object, so the refusal is written out
      // as HTTP text.
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
    }
  }

  channels(): JoinedChannel[] {
    return [...this.#channels].map(({ topic, changes }) => ({ name: topic.slice(TOPIC_PREFIX.length), changes }));
  }

  /** Answers how many were dropped. */
  drop({ table, accountId = '', error }: ChannelDrop): number {
    // Both conditions must hold, and one that is left out excludes nothing: `drop({})` ends every
    // channel. The account is looked for in the topic's text, not among the accounts of the
    // channel's user.
    const doomed = [...this.#channels].filter(
      ({ topic, changes }) => topic.includes(accountId) && (!table || changes.some((each) => each.table === table)),
    );
    for (const channel of doomed) this.#end(channel, error);
    return doomed.length;
  }

  #serve(socket: WebSocket): void {
    // One frame after the other: checking a token takes a moment, and a leave must not overtake its join.
    const queue = new SerialQueue();
    // Whatever a frame's handling throws, a malformed frame included, closes the socket with 1008,
    // the code for a broken policy.
    const enqueue = (work: () => void | Promise<void>) => queue.run(work).catch(() => socket.close(1008));
    const silence = setTimeout(() => socket.terminate(), SILENCE_LIMIT_MS).unref();
    socket.on('message', (data) => {
      silence.refresh();
      // Parsing happens inside the queued work, so that its errors reach the `catch` above instead
      // of escaping from the event handler.
      enqueue(() => this.#receive(socket, clientFrame.parse(parseJson(`${data}`))));
    });
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      clearTimeout(silence);
      // The cleanup waits its turn as well. A join whose token is still being checked when the
      // socket closes would otherwise add its channel afterwards, and nobody would remove it.
      enqueue(() => {
        for (const channel of this.#channels) {
          if (channel.socket === socket) this.#forget(channel);
        }
      });
    });
  }

  async #receive(socket: WebSocket, [joinRef, ref, topic, event, payload]: FeedFrame): Promise<void> {
    const answer = (status: 'ok' | 'error', response = {}) =>
      send(socket, [joinRef, ref, topic, 'phx_reply', { status, response }]);
    if (topic === 'phoenix' && event === 'heartbeat') return answer('ok');

    const present = [...this.#channels].find((channel) => channel.socket === socket && channel.topic === topic);
    if (event === 'phx_join' && topic.startsWith(TOPIC_PREFIX)) {
      // A socket has at most one channel for each topic, so joining again ends the earlier one
      // first.
      if (present) this.#end(present);
      const { config, access_token } = joinPayload.parse(payload);
      const session = await this.#service.tokens.verify(access_token);
      if (!session) {
        await new Promise((done) => setTimeout(done, REFUSAL_MS).unref());
        return answer('error', { reason: 'The token is not valid' });
      }
      const changes = config.postgres_changes;
      // The ids count from 1 in the order of the request, and `#announce` uses the same numbers: a
      // change that fits the second entry carries the id 2. The client matches the echoed entries
      // with its own.
      answer('ok', { postgres_changes: changes.map((wanted, at) => ({ id: at + 1, ...wanted })) });
      // Comes after the reply, so the client knows that it has joined before the system message
      // arrives. `#listen` fills in the user.
      this.#listen({ socket, joinRef, topic, changes, userId: '' }, session);
    } else if (!present) {
      answer('error', { reason: 'unmatched topic' });
    } else if (event === 'phx_leave') {
      answer('ok');
      this.#end(present);
    } else if (event === 'access_token') {
      const session = await this.#service.tokens.verify(tokenPayload.parse(payload).access_token);
      if (session) this.#listen(present, session);
      else this.#end(present, 'The token is not valid');
    }
  }

  /** With a new token it begins anew, and says so again. */
  #listen(channel: Channel, { user, expiresAt }: Session): void {
    // Without this the timer of the previous token would end a channel that has since been
    // renewed.
    clearTimeout(channel.expiry);
    // A timer given a longer delay than it can hold fires almost at once, hence the upper limit. A
    // token that is already past its time ends the channel right away.
    const lifetime = Math.min(expiresAt - Date.now(), LONGEST_TIMER_MS);
    channel.expiry = setTimeout(() => this.#end(channel, 'Token has expired 0 seconds ago'), lifetime).unref();
    channel.userId = user.id;
    this.#channels.add(channel);
    // A single entry that is not offered turns the message for the whole channel into an error.
    if (channel.changes.every(isOffered)) tell(channel, 'postgres_changes', 'ok', 'Subscribed to PostgreSQL');
    else tell(channel, 'postgres_changes', 'error', 'Unable to subscribe to changes with given parameters');
  }

  #announce({ event: type, table, row }: RowChange): void {
    if (table !== 'documents') return;
    // Plans are rows of `documents` and are told under both names. A channel that asks for both
    // tables hears of a changed plan twice, once for each entry.
    const changedTables = row.kind === 'plan' ? ['documents', 'plans'] : ['documents'];
    for (const { socket, topic, userId, changes } of this.#channels) {
      // Looked up anew for each change, so a user who joins or leaves an account is treated
      // accordingly from the next change on.
      const mayRead = accountsOf(this.#service.store, userId).some(({ id }) => id === row.account_id);
      for (const [at, wanted] of changes.entries()) {
        if (!changedTables.includes(wanted.table) || !['*', type].includes(wanted.event)) continue;
        // Of a deleted row only the key is left, which neither rights nor filters can be held against.
        if (type === 'DELETE' ? wanted.filter : !mayRead || !fits(row, wanted.filter)) continue;
        const record = type === 'DELETE' ? undefined : row;
        // Only the key of the old row is told, even for an update. Sides left undefined vanish
        // from the JSON: an insert has no `old_record`, a deletion no `record`.
        const old_record = type === 'INSERT' ? undefined : { id: row.id };
        // Every column is called text, so the client hands the values on without converting them.
        const columns = Object.keys(record ?? { id: row.id }).map((name) => ({ name, type: 'text' }));
        const data = { schema: 'public', table: wanted.table, type, columns, record, old_record, errors: null };
        send(socket, [null, null, topic, 'postgres_changes', { ids: [at + 1], data }]);
      }
    }
  }

  #end(channel: Channel, error?: string): void {
    // Forgetting comes first and stops the expiry timer, so that it cannot end the same channel a
    // second time.
    this.#forget(channel);
    const { socket, joinRef, topic } = channel;
    if (error !== undefined) tell(channel, 'system', 'error', error);
    send(socket, [joinRef, joinRef, topic, 'phx_close', {}]);
  }

  #forget(channel: Channel): void {
    clearTimeout(channel.expiry);
    this.#channels.delete(channel);
  }
}

function isOffered({ schema, table, filter }: ChangeFilter): boolean {
  return schema === 'public' && ['documents', 'plans'].includes(table) && (!filter || FILTER.test(filter));
}

function fits(row: RowChange['row'], filter: string | undefined): boolean {
  const [, field = '', value] = FILTER.exec(filter ?? '') ?? [];
  // A strict comparison with the filter's text: "title=eq.2" fits the title "2", but a field
  // holding the number 2 fits no filter.
  return !filter || row[field] === value;
}

function tell({ socket, joinRef, topic }: Channel, extension: string, status: 'ok' | 'error', message: string): void {
  const channel = topic.slice(TOPIC_PREFIX.length);
  send(socket, [joinRef, null, topic, 'system', { extension, status, message, channel }]);
}

function send(socket: WebSocket, frame: FeedFrame): void {
  socket.send(JSON.stringify(frame));
}
