import { randomUUID } from 'node:crypto';
import { configurationsOf } from '@tarrowind/core/devices/peer-requests/workflow-statuses.ts';
import { DeviceClient } from '@tarrowind/core/devices/relay/device-client.ts';
import { SHORT_LIFE_MS } from '@tarrowind/core/devices/relay/send.ts';
import type { Persistence } from '@tarrowind/core/devices/sealed/crypto-context.ts';
import type { RelayMessage } from '@tarrowind/core/devices/sealed/envelope.ts';
import { type DeviceIdentity, pairingFingerprint } from '@tarrowind/core/devices/sealed/identity.ts';
import { loadSodium } from '@tarrowind/core/devices/sealed/sodium.ts';
import { identityRequests } from '@tarrowind/core/engine/identity/identity-requests.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { AgentControlResult } from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { demo } from '../service/data/demo-ids.ts';
import type { WorkflowOrders } from '../service/workflows/orders.ts';
import { type PhoneStage, type Role, type StageOptions, startStage } from './stages.ts';
import { waitFor } from './wait-for.ts';

/** The stand-in's control interface: it signs the phone in, and stands for the service's web app. */
export interface SignsIn {
  workflows: WorkflowOrders;
  grant(): Promise<{ access_token: string; expires_in: number }>;
}

export interface Asking {
  project?: string | undefined;
  /** The one trusted last unless given. */
  computer?: DeviceIdentity;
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
  const request = identityRequests({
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
  return new PairedPhone(client, identity, pairingFingerprint(sodium, identity), now, service.workflows);
}

/** The app's own device client, with nothing on a disk. It talks to the computer that it trusted last. */
export class PairedPhone {
  readonly client: DeviceClient;
  readonly identity: DeviceIdentity;
  readonly fingerprint: string;
  readonly #now: () => number;
  readonly #orders: WorkflowOrders;
  #computer: DeviceIdentity | undefined;

  constructor(
    client: DeviceClient,
    identity: DeviceIdentity,
    fingerprint: string,
    now: () => number,
    orders: WorkflowOrders,
  ) {
    this.#orders = orders;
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
  async send(
    action: string,
    input: object = {},
    { project, computer = this.computer, id = randomUUID() }: Asking = {},
  ): Promise<string> {
    const request = {
      kind: 'agent_control',
      version: 1,
      id,
      ...(project && { project }),
      expiresAt: this.#now() + SHORT_LIFE_MS,
      action,
      input,
    };
    await this.client.send(computer, id, id, request, SHORT_LIFE_MS);
    return id;
  }

  async replyTo(requestId: string): Promise<AgentControlResult> {
    return AgentControlResult.parse((await this.receive(({ messageId }) => messageId === requestId)).payload);
  }

  /** Takes the first such message, once it has come. A poll that fails is tried again, as a phone would. */
  async receive(isWanted: (message: RelayMessage) => boolean, withinMs?: number): Promise<RelayMessage> {
    const message = await waitFor(
      async () => (await this.client.poll().catch(() => [])).find(isWanted),
      'No answer came. Does the computer run, trust this phone, and allow remote access?',
      withinMs,
    );
    await this.client.acknowledge(message.id);
    return message;
  }

  /** The role with this approval id, once its computer tells this phone that it can take a stage. */
  async role(approvalId: string): Promise<Role> {
    const configured = async () => {
      const nodeId = (await this.#orders.executorOf(approvalId))?.node_id;
      const computer = (await this.client.listTrustedPeers()).find(({ deviceId }) => deviceId === nodeId);
      const reply = computer && (await this.ask('workflow_status', {}, { computer }));
      const roles = reply?.ok ? configurationsOf(WorkflowStatus.parse(reply.result)) : [];
      return roles.find((role) => role.approvalId === approvalId);
    };
    return waitFor(configured, 'That role takes no stage from this phone.');
  }

  /**
   * The role is its approval id, or its configuration, which spares asking the computer.
   *
   * @example
   * const stage = await phone.startStage(approvalId, { task: 'say: hello' });
   * const { text, execution, checks, output } = await stage.result();
   */
  async startStage(role: Role | string, input: object, options: StageOptions = {}): Promise<PhoneStage> {
    const parts = { client: this.client, identity: this.identity, orders: this.#orders, now: this.#now };
    return startStage(parts, typeof role === 'string' ? await this.role(role) : role, input, options);
  }

  /** The next thing that an agent of this stage's flow says to the phone, which must have joined it. */
  async hear({ flowId }: PhoneStage): Promise<FlowChatMessage> {
    return FlowChatMessage.parse((await this.receive(({ runId }) => runId === flowId)).payload);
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
