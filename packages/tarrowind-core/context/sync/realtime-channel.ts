import type { RealtimeChannel, RealtimeClient } from '@tarrowind/platform/realtime/realtime-client.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

export type FeedTable = 'documents' | 'plans';

const FIRST_DELAY_MS = 1000;
const MAX_DELAY_MS = 60_000;
const JITTER = 0.3;
/** Who loses a live channel may have lost it with everybody else, as by a deploy of the service. */
const LIVE_JITTER_MS = 5000;
const STABLE_AFTER_MS = 30_000;

/** Listens to one table of one account until it is closed, and subscribes again after every drop. */
export class TableChannel {
  readonly #client: RealtimeClient;
  readonly #accountId: string;
  readonly #table: FeedTable;
  readonly #moment: number;
  readonly #log: Logger;
  readonly #onChange: () => void;
  #channel: RealtimeChannel | undefined;
  #live = false;
  #delayMs = FIRST_DELAY_MS;
  #reconnectTimer: NodeJS.Timeout | undefined;
  #stabilityTimer: NodeJS.Timeout | undefined;

  /**
   * @param moment the share of the longest jitter that each wait gets, below 1
   * @param onChange is also called for each subscription, since changes before it were not heard
   */
  constructor(
    client: RealtimeClient,
    accountId: string,
    table: FeedTable,
    moment: number,
    log: Logger,
    onChange: () => void,
  ) {
    this.#client = client;
    this.#accountId = accountId;
    this.#table = table;
    this.#moment = moment;
    this.#log = log;
    this.#onChange = onChange;
    this.#subscribe();
  }

  get live(): boolean {
    return this.#live;
  }

  /** Subscribes anew after a delay that grows with each time. Does nothing while that is pending. */
  reconnect(reason: string, moreJitterMs = 0): void {
    if (this.#reconnectTimer) return;
    const waitMs = this.#delayMs + Math.floor(this.#moment * (JITTER * this.#delayMs + moreJitterMs));
    this.#delayMs = Math.min(2 * this.#delayMs, MAX_DELAY_MS);
    this.#log.info(`realtime: ${this.#label} ${reason} — reconnecting in ${Math.round(waitMs / 1000)}s`);
    this.#reconnectTimer = setTimeout(() => {
      this.#reconnectTimer = undefined;
      this.#leave();
      this.#subscribe();
    }, waitMs).unref();
  }

  close(): void {
    clearTimeout(this.#reconnectTimer);
    this.#leave();
  }

  get #label(): string {
    return `account ${this.#accountId.slice(0, 8)} ${this.#table}`;
  }

  #subscribe(): void {
    const table = this.#table;
    const filter = table === 'documents' ? `account_id=eq.${this.#accountId}` : undefined;
    const channel = this.#client.channel(`tarrowind:account:${this.#accountId}:${table}`);
    const isCurrent = () => this.#channel === channel;
    this.#channel = channel;
    channel
      .onChange({ event: '*', schema: 'public', table, filter }, ({ type }) => {
        // Of a deleted plan every customer's computer hears, and all would ask at once. A full pull finds it.
        if (isCurrent() && type !== 'DELETE') this.#onChange();
      })
      .onSystem(({ status, message }) => {
        if (isCurrent() && status === 'error') this.#onDrop(`server error (${message ?? 'no message'})`);
      })
      .subscribe((status) => {
        if (!isCurrent()) return;
        if (status === 'SUBSCRIBED') this.#onSubscribed();
        else this.#onDrop(status);
      });
  }

  #onSubscribed(): void {
    this.#live = true;
    this.#log.info(`realtime: subscribed ${this.#label}`);
    clearTimeout(this.#stabilityTimer);
    this.#stabilityTimer = setTimeout(() => {
      this.#delayMs = FIRST_DELAY_MS;
    }, STABLE_AFTER_MS).unref();
    this.#onChange();
  }

  #onDrop(reason: string): void {
    const moreJitterMs = this.#live ? LIVE_JITTER_MS : 0;
    this.#markDown();
    this.reconnect(reason, moreJitterMs);
  }

  #leave(): void {
    this.#markDown();
    if (this.#channel) this.#client.removeChannel(this.#channel).catch(() => {});
    this.#channel = undefined;
  }

  #markDown(): void {
    this.#live = false;
    clearTimeout(this.#stabilityTimer);
  }
}
