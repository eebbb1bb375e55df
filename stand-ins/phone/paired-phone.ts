import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { DeviceClient } from '@tarrowind/core/devices/relay/device-client.ts';
import { SHORT_LIFE_MS } from '@tarrowind/core/devices/relay/send.ts';
import type { Persistence } from '@tarrowind/core/devices/sealed/crypto-context.ts';
import type { RelayMessage } from '@tarrowind/core/devices/sealed/envelope.ts';
import { type DeviceIdentity, pairingFingerprint } from '@tarrowind/core/devices/sealed/identity.ts';
import { loadSodium } from '@tarrowind/core/devices/sealed/sodium.ts';
import { nativeRequests } from '@tarrowind/core/engine/identity/native-requests.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { AgentControlResult } from '@tarrowind/shared/contracts/workflows/roles/remote-control.ts';
import { demo } from '../service/data/demo-ids.ts';

const POLL_MS = 100;

/** Signs the phone in: the stand-in's control interface. */
export interface SignsIn {
  grant(): Promise<{ access_token: string; expires_in: number }>;
}

export interface Asking {
  project?: string | undefined;
  /** A new one unless given. */
  id?: string;
}

/** A phone of the demo user, paired with the demo account. */
export async function startPhone(
  service: SignsIn,
  label: string,
  now: () => number = () => Date.now(),
): Promise<PairedPhone> {
  const sodium = await loadSodium();
  const secrets = new Map<string, string>();
  const request = nativeRequests({
    baseUrl: buildSettings.apiBaseUrl,
    accountId: demo.accountId,
    checkedToken: accessToken(service),
  });
  const client = new DeviceClient({
    accountId: demo.accountId,
    deviceId: randomUUID(),
    identityKey: 'identity',
    tokenKey: 'token',
    sodium,
    now,
    store: memoryStore(),
    vault: {
      get: async (name) => secrets.get(name) ?? null,
      set: async (name, value) => void secrets.set(name, value),
    },
    request: (method, path, body, token) => request(`/agent/native${path}`, body, method, token),
  });
  const { challengeId, confirmationCode } = await client.beginPairing(label);
  const identity = await client.confirmPairing(challengeId, confirmationCode);
  return new PairedPhone(client, identity, pairingFingerprint(sodium, identity), now);
}

/** The app's own device client, with nothing on a disk. It talks to the computer that it trusted last. */
export class PairedPhone {
  readonly client: DeviceClient;
  readonly identity: DeviceIdentity;
  readonly fingerprint: string;
  readonly #now: () => number;
  #computer: DeviceIdentity | undefined;

  constructor(client: DeviceClient, identity: DeviceIdentity, fingerprint: string, now: () => number) {
    this.client = client;
    this.identity = identity;
    this.fingerprint = fingerprint;
    this.#now = now;
  }

  get computer(): DeviceIdentity {
    if (!this.#computer) throw new Error('This phone trusts no computer yet.');
    return this.#computer;
  }

  async trust(deviceId: string, fingerprint: string): Promise<void> {
    const device = (await this.client.devices()).find((listed) => listed.deviceId === deviceId);
    if (!device) throw new Error('The account has no such device.');
    await this.client.approvePeer(device, fingerprint);
    this.#computer = (await this.client.listTrustedPeers()).at(-1);
  }

  async ask(action: string, input: object = {}, asking: Asking = {}): Promise<AgentControlResult> {
    return this.replyTo(await this.send(action, input, asking));
  }

  /** Gives the request's id. It lives five minutes: longer ones would fill the receiver's replay claims. */
  async send(action: string, input: object = {}, { project, id = randomUUID() }: Asking = {}): Promise<string> {
    const request = {
      kind: 'agent_control',
      version: 1,
      id,
      ...(project && { project }),
      expiresAt: this.#now() + SHORT_LIFE_MS,
      action,
      input,
    };
    await this.client.send(this.computer, id, id, request, SHORT_LIFE_MS);
    return id;
  }

  async replyTo(requestId: string): Promise<AgentControlResult> {
    return AgentControlResult.parse((await this.receive(({ messageId }) => messageId === requestId)).payload);
  }

  /** Takes the first such message, once it has come. A poll that fails is tried again, as a phone would. */
  async receive(isWanted: (message: RelayMessage) => boolean, withinMs = 45_000): Promise<RelayMessage> {
    for (
      const until = performance.now() + withinMs;
      performance.now() < until;
      await sleep(POLL_MS, undefined, { ref: false })
    ) {
      const message = (await this.client.poll().catch(() => [])).find(isWanted);
      if (!message) continue;
      await this.client.acknowledge(message.id);
      return message;
    }
    throw new Error('No answer came. Does the computer run, trust this phone, and allow remote access?');
  }
}

function accessToken(service: SignsIn): () => Promise<string> {
  let [token, until] = ['', 0];
  return async () => {
    if (Date.now() >= until) {
      const grant = await service.grant();
      [token, until] = [grant.access_token, Date.now() + grant.expires_in * 500];
    }
    return token;
  };
}

function memoryStore(): Persistence {
  const [values, sections] = [new Map<string, string>(), new KeyedQueue()];
  return {
    read: async (key) => JSON.parse(values.get(key) ?? 'null'),
    write: async (key, value) => void values.set(key, JSON.stringify(value)),
    exclusive: (section, work) => sections.run(section, work),
  };
}
