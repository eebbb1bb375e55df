import { FeedSocket } from './feed-socket.ts';
import type { Change, ChangeFilter, ChannelStatus, FeedFrame, SystemEvent } from './protocol.ts';

/** Register the handlers, then subscribe, once. A channel that failed is removed and made anew by its owner. */
export interface RealtimeChannel {
  /** The "postgres_changes" event, of one filter. */
  onChange(filter: ChangeFilter, handler: (change: Change) => void): RealtimeChannel;
  /** The "system" event, but for the one that makes the channel "SUBSCRIBED". */
  onSystem(handler: (event: SystemEvent) => void): RealtimeChannel;
  subscribe(onStatus: (status: ChannelStatus) => void): RealtimeChannel;
}

interface ChannelState {
  channel: RealtimeChannel;
  topic: string;
  joinRef: string;
  /** Whether the server's database listens for the changes, which it does only some seconds after the join. */
  live: boolean;
  filter?: ChangeFilter;
  onChange?: (change: Change) => void;
  onSystem?: (event: SystemEvent) => void;
  onStatus?: (status: ChannelStatus) => void;
  joinTimer?: NodeJS.Timeout;
}

/** The server answers one join after the other, and holds each refusal for five seconds. */
const JOIN_TIMEOUT_MS = 15_000;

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
  /** By topic. */
  readonly #subscribed = new Map<string, ChannelState>();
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
    for (const state of this.#subscribed.values()) this.#send(state, 'access_token', { access_token: token });
  }

  channel(name: string): RealtimeChannel {
    const channel: RealtimeChannel = {
      onChange: (filter, handler) => {
        state.filter = filter;
        state.onChange = handler;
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
    const state: ChannelState = { channel, topic: `realtime:${name}`, joinRef: this.#newRef(), live: false };
    return channel;
  }

  async removeChannel(channel: RealtimeChannel): Promise<void> {
    for (const state of this.#subscribed.values()) {
      if (state.channel !== channel) continue;
      this.#forget(state);
      this.#send(state, 'phx_leave', {});
    }
  }

  disconnect(): void {
    for (const state of this.#subscribed.values()) this.#forget(state);
    this.#socket?.close();
    this.#socket = undefined;
  }

  #join(state: ChannelState): void {
    this.#subscribed.set(state.topic, state);
    // A socket that leaves a join unanswered is taken for dead, so that the next attempt opens a fresh one.
    state.joinTimer = setTimeout(() => this.#failAll('TIMED_OUT'), JOIN_TIMEOUT_MS).unref();
    this.#socket ??= new FeedSocket(this.#address, this.#key, {
      onFrame: (frame) => this.#receive(frame),
      onLost: () => this.#failAll('CHANNEL_ERROR'),
    });
    const config = { postgres_changes: [state.filter] };
    this.#send(state, 'phx_join', { config, access_token: this.#token }, state.joinRef);
  }

  #newRef(): string {
    return `${++this.#lastRef}`;
  }

  #send({ topic, joinRef }: ChannelState, event: string, payload: FeedFrame[4], ref = this.#newRef()): void {
    this.#socket?.send([joinRef, ref, topic, event, payload]);
  }

  #receive([joinRef, ref, topic, event, payload]: FeedFrame): void {
    const state = this.#subscribed.get(topic);
    // Only a change names no join; the rest may still belong to an earlier one.
    if (!state || (joinRef !== null && joinRef !== state.joinRef)) return;
    if (event === 'postgres_changes') state.onChange?.(payload.data as Change);
    else if (event === 'phx_close') this.#end(state, 'CLOSED');
    else if (event === 'phx_error') this.#end(state, 'CHANNEL_ERROR');
    else if (event === 'phx_reply' && ref === state.joinRef) {
      clearTimeout(state.joinTimer);
      if (payload.status !== 'ok') this.#end(state, 'CHANNEL_ERROR');
    } else if (event === 'system' && payload.status === 'ok' && !state.live) {
      state.live = true;
      state.onStatus?.('SUBSCRIBED');
    } else if (event === 'system') state.onSystem?.(payload as object as SystemEvent);
  }

  #failAll(status: ChannelStatus): void {
    const states = [...this.#subscribed.values()];
    this.disconnect();
    for (const state of states) state.onStatus?.(status);
  }

  #end(state: ChannelState, status: ChannelStatus): void {
    this.#forget(state);
    state.onStatus?.(status);
  }

  #forget({ topic, joinTimer }: ChannelState): void {
    clearTimeout(joinTimer);
    this.#subscribed.delete(topic);
  }
}
