import { FeedSocket } from './feed-socket.ts';
import type { Change, ChangeFilter, ChannelStatus, ServerMessage, SystemEvent } from './protocol.ts';

/** Register the handlers, then subscribe, once. A channel that failed is removed and made anew by its owner. */
export interface RealtimeChannel {
  /** The "postgres_changes" event. */
  onChange(filter: ChangeFilter, handler: (change: Change) => void): RealtimeChannel;
  /** The "system" event. */
  onSystem(handler: (event: SystemEvent) => void): RealtimeChannel;
  subscribe(onStatus: (status: ChannelStatus) => void): RealtimeChannel;
}

interface ChannelState {
  channel: RealtimeChannel;
  name: string;
  changes: { filter: ChangeFilter; handler: (change: Change) => void }[];
  onSystem?: (event: SystemEvent) => void;
  onStatus?: (status: ChannelStatus) => void;
  joinTimer?: NodeJS.Timeout;
}

const JOIN_TIMEOUT_MS = 10_000;

/**
 * A client of the service's change feed: any number of channels over one socket, which a subscription opens when
 * there is none. It never reconnects by itself, and a removed channel hears nothing more.
 *
 * @example
 * const client = new RealtimeClient(address, key);
 * client.setAuth(token);
 * client.channel('plans').onChange({ event: '*', schema: 'public', table: 'plans' }, pull).subscribe(noteStatus);
 */
export class RealtimeClient {
  readonly #address: string;
  readonly #key: string;
  readonly #subscribed = new Map<number, ChannelState>();
  #socket: FeedSocket | undefined;
  #token = '';
  #lastRef = 0;

  constructor(address: string, key: string) {
    this.#address = address;
    this.#key = key;
  }

  /** The access token for later subscriptions; the live ones get it at once. */
  setAuth(token: string): void {
    if (token === this.#token) return;
    this.#token = token;
    this.#socket?.send({ type: 'token', token });
  }

  channel(name: string): RealtimeChannel {
    const channel: RealtimeChannel = {
      onChange: (filter, handler) => {
        state.changes.push({ filter, handler });
        return channel;
      },
      onSystem: (handler) => {
        state.onSystem = handler;
        return channel;
      },
      subscribe: (onStatus) => {
        state.onStatus = onStatus;
        this.#join(state);
        return channel;
      },
    };
    const state: ChannelState = { channel, name, changes: [] };
    return channel;
  }

  async removeChannel(channel: RealtimeChannel): Promise<void> {
    for (const [ref, state] of this.#subscribed) {
      if (state.channel !== channel) continue;
      this.#forget(ref);
      this.#socket?.send({ type: 'leave', ref });
    }
  }

  disconnect(): void {
    for (const ref of this.#subscribed.keys()) this.#forget(ref);
    this.#socket?.close();
    this.#socket = undefined;
  }

  #join(state: ChannelState): void {
    const ref = ++this.#lastRef;
    this.#subscribed.set(ref, state);
    // A socket that leaves a join unanswered is taken for dead, so that the next attempt opens a fresh one.
    state.joinTimer = setTimeout(() => this.#failAll('TIMED_OUT'), JOIN_TIMEOUT_MS).unref();
    this.#socket ??= new FeedSocket(this.#address, this.#key, {
      onMessage: (message) => this.#receive(message),
      onLost: () => this.#failAll('CHANNEL_ERROR'),
    });
    const changes = state.changes.map(({ filter }) => filter);
    this.#socket.send({ type: 'join', ref, name: state.name, changes, token: this.#token });
  }

  #receive(message: ServerMessage): void {
    const state = this.#subscribed.get(message.ref);
    if (!state) return;
    if (message.type === 'change') state.changes[message.index]?.handler(message.change);
    else if (message.type === 'system') state.onSystem?.(message.event);
    else {
      clearTimeout(state.joinTimer);
      if (message.status !== 'SUBSCRIBED') this.#forget(message.ref);
      state.onStatus?.(message.status);
    }
  }

  #failAll(status: ChannelStatus): void {
    const states = [...this.#subscribed.values()];
    this.disconnect();
    for (const state of states) state.onStatus?.(status);
  }

  #forget(ref: number): void {
    clearTimeout(this.#subscribed.get(ref)?.joinTimer);
    this.#subscribed.delete(ref);
  }
}
