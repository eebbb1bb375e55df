import { homedir } from 'node:os';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { closeIdleConnections, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { ChannelDrop, JoinedChannel } from '../change-feed.ts';
import type { AppReleaseOrder, PluginOrder } from '../control/control-interface.ts';
import type { Switches } from '../control/switches.ts';
import type { Fault, LoggedRequest, RequestFilter } from '../control/traffic.ts';
import { demo } from '../data/demo-ids.ts';
import type { NewRow, Row, TableName } from '../data/tables.ts';
import type { StandInAddress } from '../stand-in.ts';
import type { Grant } from '../tenant/tokens.ts';
import { WorkflowOrders } from '../workflows/orders.ts';

export interface SignInOptions {
  /** The access token has expired; the refresh token is good. */
  expired?: boolean;
  /** The demo user, their default account and the current home folder, unless given. */
  userId?: string;
  accountId?: string;
  home?: string;
}

export interface SignedIn {
  token: { access_token: string; refresh_token: string; expires_at: number };
  config: { api_url: string; account_id: string; user_id: string; auth0_sub: string; project_id: null };
}

const RELEASE_MANIFEST_PATH = '/downloads/tarrowind/updates/tarrowind-update.json';

/**
 * The control interface with types, for a stand-in in this process or another. The rows are in `data/tables.ts`.
 *
 * @example
 * const team = await standIn.seed('accounts', { name: 'Team' }); // the demo user is a member
 * await standIn.update('accounts', team.id, { members: {} }); // now 403 "not_member"
 * await standIn.update('users', standIn.demo.userId, { setup_finished: false }); // now 403 "no_profile"
 */
export class StandInControl {
  readonly demo = demo;
  readonly workflows = new WorkflowOrders((method, path, body) => this.#call(method, path, body));
  readonly address: StandInAddress;
  /** The value of `VEXTAL_STAND_IN`, for a child process with an environment of its own. */
  readonly file: string;

  constructor(address: StandInAddress, file: string) {
    this.address = address;
    this.file = file;
  }

  /** Writes the token file and the account configuration as a finished sign-in leaves them. */
  async signIn({ expired, userId = demo.userId, accountId, home = homedir() }: SignInOptions = {}): Promise<SignedIn> {
    const { access_token, refresh_token, expires_in } = await this.grant({
      userId,
      ...(expired && { lifetimeSeconds: -60 }),
    });
    const user = (await this.read('users', { id: userId }))[0]!;
    const token = { access_token, refresh_token, expires_at: Date.now() + expires_in * 1000 };
    const config = {
      api_url: buildSettings.apiBaseUrl,
      account_id: accountId ?? user.default_account_id ?? demo.accountId,
      user_id: user.id,
      auth0_sub: user.subject,
      project_id: null,
    };
    await replaceFile(join(home, '.config', 'vextal', 'config.json'), JSON.stringify(config, null, 2));
    await replaceFile(join(home, '.config', 'vextal', 'token.json'), JSON.stringify(token, null, 2));
    return { token, config };
  }

  /** Fresh tokens, without writing a file. */
  grant(order: { userId?: string; lifetimeSeconds?: number } = {}): Promise<Grant> {
    return this.#call('POST', '/tokens', order);
  }

  approve(userCode: string, userId?: string): Promise<void> {
    return this.#order('POST', `/codes/${userCode}/approve`, { userId });
  }

  deny(userCode: string): Promise<void> {
    return this.#order('POST', `/codes/${userCode}/deny`);
  }

  /** What arrived, oldest first. Calls of these helpers are not among it. */
  requests(filter: RequestFilter = {}): Promise<LoggedRequest[]> {
    return this.#call('GET', `/requests?${queryOf(filter)}`);
  }

  clearRequests(): Promise<void> {
    return this.#order('DELETE', '/requests');
  }

  /** @example standIn.fault({ method: 'GET', path: '/projects', status: 503, times: 2 }) */
  fault(fault: Fault): Promise<void> {
    return this.#order('POST', '/faults', fault);
  }

  clearFaults(): Promise<void> {
    return this.#order('DELETE', '/faults');
  }

  /** Sets the given switches and leaves the others. */
  switches(
    changes: Partial<Omit<Switches, 'payload' | 'hotPayload'> & Record<'payload' | 'hotPayload', object | null>>,
  ): Promise<void> {
    return this.#order('POST', '/switches', changes);
  }

  /** Adds a row, by default to the demo account. */
  seed<Name extends TableName>(table: Name, row: NewRow<Name>): Promise<Row<Name>> {
    return this.#call('POST', `/data/${table}`, row);
  }

  seedMany<Name extends TableName>(table: Name, rows: NewRow<Name>[]): Promise<Row<Name>[]> {
    return this.#call('POST', `/data/${table}`, rows);
  }

  /** The rows whose plain fields equal the given ones, oldest first. */
  read<Name extends TableName>(table: Name, where: Partial<Row<Name>> = {}): Promise<Row<Name>[]> {
    return this.#call('GET', `/data/${table}?${queryOf(where)}`);
  }

  /** A document gets a new version, and the change feed tells of it. */
  update<Name extends TableName>(table: Name, id: string, changes: Partial<NewRow<Name>>): Promise<Row<Name>> {
    return this.#call('PATCH', `/data/${table}/${encodeURIComponent(id)}`, changes);
  }

  remove(table: TableName, id: string): Promise<void> {
    return this.#order('DELETE', `/data/${table}/${encodeURIComponent(id)}`);
  }

  /** The memories that came through `/memory/remember`; the text is their `body`. */
  memories(): Promise<Row<'documents'>[]> {
    return this.read('documents', { source: 'remember' });
  }

  /** Serves a file under this path on the site and on the update host. */
  async publish(path: string, contents: string | Uint8Array, contentType = 'application/octet-stream'): Promise<void> {
    await this.seed('downloads', {
      id: path,
      content_type: contentType,
      base64: Buffer.from(contents).toString('base64'),
    });
  }

  /** A text is published as it is, anything else as JSON. Signing is the caller's. */
  publishRelease(manifest: unknown): Promise<void> {
    const text = typeof manifest === 'string' ? manifest : JSON.stringify(manifest);
    return this.publish(RELEASE_MANIFEST_PATH, text, 'application/json');
  }

  /**
   * Replaces the published plugin of one agent, or of all. Until then each has a sound 1.0.0.
   *
   * @example standIn.publishPlugin({ host: 'codex', version: '1.1.0', fault: 'wrong-byte' })
   */
  publishPlugin(order: PluginOrder): Promise<void> {
    return this.#order('POST', '/plugins', order);
  }

  /**
   * Publishes a release of the app with its manifest and feed. A file that `publish` has put at a path comes first.
   *
   * @example standIn.publishApp({ channel: 'beta-test', version: '2.0.0-beta.1', fault: 'extra-byte' })
   */
  publishApp(order: AppReleaseOrder): Promise<void> {
    return this.#order('POST', '/releases', order);
  }

  /** The signature of a text, in base64, by the key in `address.keys`. */
  async sign(text: string): Promise<string> {
    return (await this.#call<{ signature: string }>('POST', '/signatures', { text })).signature;
  }

  channels(): Promise<JoinedChannel[]> {
    return this.#call('GET', '/channels');
  }

  /** Drops the realtime channels that fit, and answers how many. `accountId` is looked for in their names. */
  async dropChannels(which: ChannelDrop = {}): Promise<number> {
    return (await this.#call<{ dropped: number }>('POST', '/channels/drop', which)).dropped;
  }

  /** Closes the service's port and its connections. These helpers go on working. */
  async stop(): Promise<void> {
    await this.#order('POST', '/stop');
    closeIdleConnections();
  }

  /** Serves again, on the same port and with the same data. */
  start(): Promise<void> {
    return this.#order('POST', '/start');
  }

  reset(): Promise<void> {
    return this.#order('POST', '/reset');
  }

  async #order(method: string, path: string, body?: unknown): Promise<void> {
    await this.#call(method, path, body);
  }

  async #call<T>(method: string, path: string, body?: unknown): Promise<T> {
    const reply = await serviceFetch(this.address.control + path, {
      method,
      headers: { 'content-type': 'application/json', connection: 'close' },
      body: body === undefined ? null : JSON.stringify(body),
    }).catch((cause) => {
      throw new Error('The stand-in of the service does not answer. Is it still running?', { cause });
    });
    if (!reply.ok) throw new Error(`The stand-in refused ${method} ${path}: ${await reply.text()}`);
    return (await reply.json()) as T;
  }
}

/** Leads this process, and the children that inherit its environment, to the stand-in. */
export async function connectStandIn(address: StandInAddress, folder: string): Promise<StandInControl> {
  const file = join(folder, 'stand-in.json');
  await replaceFile(file, JSON.stringify(address));
  process.env.VEXTAL_STAND_IN = file;
  return new StandInControl(address, file);
}

function queryOf(fields: object): URLSearchParams {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  return new URLSearchParams(given.map(([name, value]): [string, string] => [name, String(value)]));
}
