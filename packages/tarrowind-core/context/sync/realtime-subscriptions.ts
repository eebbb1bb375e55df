import { RealtimeClient } from '@tarrowind/platform/realtime/realtime-client.ts';
import type { SyncStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { isSyncTierAccount } from '../../engine/account/edition.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { type FeedTable, TableChannel } from './realtime-channel.ts';

interface Subscription {
  client: RealtimeClient;
  channels: TableChannel[];
}

const TABLES: FeedTable[] = ['documents', 'plans'];

/** Lets the service say that an account's documents or plans have changed: one connection an account. */
export class RealtimeSubscriptions {
  readonly #log: Logger;
  readonly #makeApi: (accountId: string) => Promise<ApiClient>;
  readonly #onChange: (accountId: string) => void;
  readonly #subscriptions = new Map<string, Subscription>();
  #wanted = new Set<string>();
  #token: string | undefined;

  constructor(log: Logger, makeApi: (accountId: string) => Promise<ApiClient>, onChange: (accountId: string) => void) {
    this.#log = log;
    this.#makeApi = makeApi;
    this.#onChange = onChange;
  }

  mode(): SyncStatus['mode'] {
    return modeOf([...this.#subscriptions.values()].flatMap(({ channels }) => channels));
  }

  modeFor(accountId: string): SyncStatus['mode'] {
    return modeOf(this.#subscriptions.get(accountId)?.channels ?? []);
  }

  /** A client keeps the token for its later subscriptions too. */
  setAuth(accessToken: string): void {
    this.#token = accessToken;
    for (const { client } of this.#subscriptions.values()) client.setAuth(accessToken);
  }

  /** Drops the other accounts at once. One that cannot be connected now is tried again by the next call. */
  async setAccounts(accountIds: string[]): Promise<void> {
    this.#wanted = new Set(accountIds);
    for (const accountId of this.#subscriptions.keys()) {
      if (this.#wanted.has(accountId)) continue;
      this.#log.info(`realtime: dropping account ${accountId.slice(0, 8)}`);
      this.#tearDown(accountId);
    }
    for (const accountId of accountIds) {
      if (this.#isLacking(accountId)) await this.#connectAccount(accountId);
    }
  }

  /** Live channels too, and over a new connection: after a sleep they only seem so. */
  reconnectAll(): void {
    for (const { client, channels } of this.#subscriptions.values()) {
      client.disconnect();
      for (const channel of channels) channel.reconnect('wake');
    }
  }

  stop(): void {
    this.#wanted.clear();
    for (const accountId of this.#subscriptions.keys()) this.#tearDown(accountId);
  }

  /** To be asked again after every wait, in which a sign-out or a second token may have come. */
  #isLacking(accountId: string): boolean {
    return this.#wanted.has(accountId) && !this.#subscriptions.has(accountId);
  }

  async #connectAccount(accountId: string): Promise<void> {
    const account = accountId.slice(0, 8);
    if (!this.#token) return this.#log.debug(`realtime: no access token yet, deferring account ${account}`);
    const api = await this.#makeApi(accountId);
    if (await isSyncTierAccount(api)) {
      return this.#log.debug(`realtime: account ${account} is on Vextal Feryl — not subscribing`);
    }
    if (!this.#isLacking(accountId)) return;
    const client = await this.#makeClient(api, account);
    if (!client || !this.#isLacking(accountId)) return;

    client.setAuth(this.#token);
    const onChange = () => this.#onChange(accountId);
    // The same for both tables: they come back together, and one pass serves them.
    const moment = Math.random();
    const channels = TABLES.map((table) => new TableChannel(client, accountId, table, moment, this.#log, onChange));
    this.#subscriptions.set(accountId, { client, channels });
    this.#log.info(`realtime: connecting account ${account}`);
  }

  /** A client opens nothing before its first subscription. */
  async #makeClient(api: ApiClient, account: string): Promise<RealtimeClient | undefined> {
    try {
      const { supabase_url, supabase_anon_key } = await api.getRealtimeConfig();
      return new RealtimeClient(supabase_url, supabase_anon_key);
    } catch (error) {
      this.#log.warn(`realtime: config fetch failed for ${account} — polling only (${errorMessage(error)})`);
      return undefined;
    }
  }

  #tearDown(accountId: string): void {
    const subscription = this.#subscriptions.get(accountId);
    this.#subscriptions.delete(accountId);
    for (const channel of subscription?.channels ?? []) channel.close();
    subscription?.client.disconnect();
  }
}

function modeOf(channels: TableChannel[]): SyncStatus['mode'] {
  if (channels.length === 0) return 'off';
  return channels.every((channel) => channel.live) ? 'realtime' : 'polling';
}
