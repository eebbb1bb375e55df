/** Who a device is, and the fingerprint by which a person confirms that. */
import { int, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import type { z } from 'zod';
import { decode, encode, KEY_BYTES, type SodiumPrimitives } from './sodium.ts';

export class AgentEnvelopeError extends Error {
  override readonly name = 'AgentEnvelopeError';

  constructor() {
    super('The encrypted device message was rejected.');
  }
}

export const rejected: Refusal = refusal(() => new AgentEnvelopeError());

/** An id as the service and other devices give it. */
export const ForeignId = text(1, 256).refine((id) => [...id].every((character) => character >= ' '));

export const DeviceIdentity = open({
  accountId: ForeignId,
  deviceId: ForeignId,
  epoch: int(1),
  publicKey: text(0, 128),
});
/** A new key for the same device comes with a higher epoch. */
export type DeviceIdentity = z.output<typeof DeviceIdentity>;

/** As the vault keeps it. */
export interface OwnIdentity extends DeviceIdentity {
  secretKey: string;
}

export interface RegistryRecord extends DeviceIdentity {
  revoked: boolean;
}

export interface DeviceRegistry {
  resolve(accountId: string, deviceId: string): Promise<RegistryRecord | undefined>;
}

/** The four public fields, checked. Every identity from outside is copied through here. */
export function publicDeviceIdentity(identity: unknown): DeviceIdentity {
  return rejected.read(DeviceIdentity, identity);
}

export function createDeviceIdentity(
  sodium: SodiumPrimitives,
  accountId: string,
  deviceId: string,
  epoch = 1,
): OwnIdentity {
  const { publicKey, secretKey } = sodium.keyPair();
  return {
    ...publicDeviceIdentity({ accountId, deviceId, epoch, publicKey: encode(publicKey) }),
    secretKey: encode(secretKey),
  };
}

export function sameDeviceIdentity(a: DeviceIdentity | undefined, b: DeviceIdentity): boolean {
  return (
    a?.accountId === b.accountId && a.deviceId === b.deviceId && a.epoch === b.epoch && a.publicKey === b.publicKey
  );
}

export function registryMatches(
  record: RegistryRecord | undefined,
  identity: DeviceIdentity,
): record is RegistryRecord {
  return sameDeviceIdentity(record, identity) && !record?.revoked;
}

/** Whether the registry holds each of them, unrevoked and unchanged. */
export async function areRegistered(registry: DeviceRegistry, ...identities: DeviceIdentity[]): Promise<boolean> {
  const matches = identities.map(async (identity) =>
    registryMatches(await registry.resolve(identity.accountId, identity.deviceId), identity),
  );
  return (await Promise.all(matches)).every(Boolean);
}

/** 43 characters, the same on every device. */
export function pairingFingerprint(sodium: SodiumPrimitives, identity: DeviceIdentity): string {
  const { accountId, deviceId, epoch, publicKey } = publicDeviceIdentity(identity);
  rejected.need(decode(publicKey, KEY_BYTES));
  return encode(
    sodium.hash(Buffer.from(JSON.stringify(['vextal-device-pairing-v1', accountId, deviceId, epoch, publicKey]))),
  );
}
