import type { PairingChallenge } from '../requests/table.ts';
import {
  type ChildBinding,
  type ChildResultData,
  readNativeChildRequest,
  sealNativeChildResult,
} from '../sealed/child-records.ts';
import type { DeviceCryptoContext } from '../sealed/crypto-context.ts';
import type { DeviceEnvelope, RelayMessage } from '../sealed/envelope.ts';
import {
  type DeviceIdentity,
  type OwnIdentity,
  pairingFingerprint,
  publicDeviceIdentity,
  sameDeviceIdentity,
} from '../sealed/identity.ts';
import { readWorkflowResult, type StageBinding, sealWorkflowInput } from '../sealed/workflow-records.ts';
import { readState, withState } from './client-state.ts';
import { assertStill, type OwnDevice, ownIdentity, refused, savedIdentity } from './own-device.ts';
import { beginPairing, confirmPairing } from './pairing.ts';
import { poll } from './poll.ts';
import { type RegisteredDevice, readRegistry, registryWith } from './registry.ts';
import { outboxId, send, sendAgain } from './send.ts';
import { type RenewedToken, refreshToken } from './token-renewal.ts';

export interface DeviceClientOptions extends OwnDevice {
  /** Messages of the relay did not open, and were passed over. */
  onPassedOver?: (count: number) => void;
}

type Authorize = () => Promise<unknown>;

/** This device's side of the paired-device protocol, for one account. Every use of its token renews it first if need be. */
export class DeviceClient {
  readonly #device: OwnDevice;
  readonly #onPassedOver: DeviceClientOptions['onPassedOver'];

  constructor({ onPassedOver, ...device }: DeviceClientOptions) {
    this.#device = device;
    this.#onPassedOver = onPassedOver;
  }

  /** Undefined until pairing has begun. */
  async publicIdentity(): Promise<DeviceIdentity | undefined> {
    const identity = await savedIdentity(this.#device);
    return identity && publicDeviceIdentity(identity);
  }

  /** This device with its secret key, if the registry holds it unrevoked and unchanged. */
  async hostIdentity(): Promise<OwnIdentity> {
    const identity = await ownIdentity(this.#device);
    await registryWith(this.#device, identity);
    await assertStill(this.#device, identity);
    return identity;
  }

  async hasToken(): Promise<boolean> {
    return Boolean(await this.#device.vault.get(this.#device.tokenKey));
  }

  async token(): Promise<string> {
    refused.need(await this.hasToken());
    await refreshToken(this.#device, { maintain: true });
    const token = await this.#device.vault.get(this.#device.tokenKey);
    refused.need(token);
    return token;
  }

  devices(): Promise<RegisteredDevice[]> {
    return readRegistry(this.#device);
  }

  beginPairing(label: string): Promise<PairingChallenge> {
    return beginPairing(this.#device, label);
  }

  confirmPairing(challengeId: string, confirmationCode: string): Promise<DeviceIdentity> {
    return confirmPairing(this.#device, challengeId, confirmationCode);
  }

  renewToken(requestId?: unknown): Promise<RenewedToken> {
    return refreshToken(this.#device, { requestId });
  }

  async listTrustedPeers(): Promise<DeviceIdentity[]> {
    return (await readState(this.#device)).peers;
  }

  /** The fingerprint must be the one that the user read on the other device's own screen. */
  async approvePeer(identity: DeviceIdentity, fingerprint: string): Promise<void> {
    const { accountId, deviceId, sodium } = this.#device;
    const peer = publicDeviceIdentity(identity);
    refused.need(peer.accountId === accountId && peer.deviceId !== deviceId);
    refused.need(pairingFingerprint(sodium, peer) === fingerprint, 'NATIVE_DEVICE_FINGERPRINT');
    await withState(this.#device, (state) => {
      const earlier = state.peers.find((other) => other.deviceId === peer.deviceId);
      refused.need(!earlier || earlier.epoch < peer.epoch || sameDeviceIdentity(earlier, peer));
      state.peers = [...state.peers.filter((other) => other !== earlier), peer];
    });
  }

  forgetPeer(deviceId: string): Promise<void> {
    return withState(this.#device, (state) => {
      state.peers = state.peers.filter((peer) => peer.deviceId !== deviceId);
    });
  }

  /** The payload must be plain JSON. Without a life in milliseconds, the message lives a day. */
  send(peer: DeviceIdentity, runId: string, messageId: string, payload: unknown, lifeMs?: number): Promise<void> {
    return send(this.#device, () => this.token(), { peer, runId, messageId, payload, lifeMs });
  }

  sendAgain(peer: DeviceIdentity, messageId: string): Promise<boolean> {
    return sendAgain(this.#device, () => this.token(), peer, messageId);
  }

  /** A message comes again at every poll until it is acknowledged, so each consumer can take the kinds that are its own. */
  async poll(): Promise<RelayMessage[]> {
    const { messages, passedOver } = await poll(this.#device, () => this.token());
    if (passedOver > 0) this.#onPassedOver?.(passedOver);
    return messages;
  }

  acknowledge(id: string): Promise<void> {
    return withState(this.#device, (state) => {
      state.inbox = state.inbox.filter((message) => message.id !== id);
    });
  }

  /** Acknowledges a request whose reply the relay has taken. Kept, the replies would grow to megabytes that every step reads. */
  acknowledgeAnswered({ id, sender, messageId }: RelayMessage): Promise<void> {
    const reply = outboxId(sender, messageId);
    return withState(this.#device, (state) => {
      state.inbox = state.inbox.filter((message) => message.id !== id);
      state.outbox = state.outbox.filter((entry) => entry.id !== reply || !entry.transient);
    });
  }

  /** A context for sealed records that holds only while the peer stays trusted, and both devices registered. */
  async workflowOptions({ peer }: { peer: DeviceIdentity }, callersCheck: Authorize): Promise<DeviceCryptoContext> {
    const device = this.#device;
    const identity = await ownIdentity(device);
    const authorize = async () => {
      await callersCheck();
      await assertStill(device, identity);
      refused.need((await this.listTrustedPeers()).some((trusted) => sameDeviceIdentity(trusted, peer)));
      await registryWith(device, identity, peer);
    };
    await authorize();
    const resolve = async (accountId: string, deviceId: string) =>
      (await this.devices()).find((record) => record.accountId === accountId && record.deviceId === deviceId);
    return {
      identity,
      sodium: device.sodium,
      persistence: device.store,
      registry: { resolve },
      authorize,
      now: device.now,
    };
  }

  async sealWorkflowInput(binding: StageBinding, input: unknown, authorize: Authorize) {
    return sealWorkflowInput(await this.workflowOptions(binding, authorize), binding, input);
  }

  async readWorkflowResult(binding: StageBinding, envelope: DeviceEnvelope, authorize: Authorize) {
    return readWorkflowResult(await this.workflowOptions(binding, authorize), binding, envelope);
  }

  async readNativeChildRequest(binding: ChildBinding, envelope: DeviceEnvelope, authorize: Authorize) {
    return readNativeChildRequest(await this.workflowOptions(binding, authorize), binding, envelope);
  }

  async sealNativeChildResult(binding: ChildBinding, result: ChildResultData, authorize: Authorize) {
    return sealNativeChildResult(await this.workflowOptions(binding, authorize), binding, result);
  }
}
