/** This device, as every step of the device client needs it. */
import { DeviceFailure } from '@tarrowind/shared/agent/device-refusal.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { z } from 'zod';
import type { Persistence } from '../sealed/crypto-context.ts';
import { type OwnIdentity, publicDeviceIdentity, sameDeviceIdentity } from '../sealed/identity.ts';
import { decode, KEY_BYTES, type SodiumPrimitives } from '../sealed/sodium.ts';

export const refused: Refusal<DeviceCode> = refusal(
  (code) => new DeviceFailure('Encrypted device operation rejected.', code),
);

/** 32 bytes in base64url: a key, a token or a proof. */
export const Bytes32 = z.string().refine((text) => decode(text, KEY_BYTES));

/** Below the service's path for devices. The reply is unchecked JSON. */
export type DeviceRequest = (
  method: 'GET' | 'POST' | 'DELETE',
  path: string,
  body?: unknown,
  deviceToken?: string,
) => Promise<unknown>;

/** The client reaches the network, the vault and the disk through these alone. */
export interface OwnDevice {
  accountId: string;
  deviceId: string;
  /** The vault's names of the identity and of the device token. */
  identityKey: string;
  tokenKey: string;
  sodium: SodiumPrimitives;
  store: Persistence;
  vault: Pick<SecretVault, 'get' | 'set'>;
  request: DeviceRequest;
  /** Judges what peers have sealed. By the service's clock, the relay could pass off an old message as new. */
  now(): number;
}

/** The store key of the client's state, and the one section in which any of its records change. */
export function stateId({ accountId, deviceId }: OwnDevice): string {
  return `native-device:${accountId}:${deviceId}`;
}

/** Undefined until pairing has begun. */
export async function savedIdentity(device: OwnDevice): Promise<OwnIdentity | undefined> {
  const saved = await device.vault.get(device.identityKey);
  if (saved === null) return undefined;
  const record = parseJson(saved);
  refused.need(
    isRecord(record) &&
      record.accountId === device.accountId &&
      record.deviceId === device.deviceId &&
      decode(record.publicKey, KEY_BYTES),
  );
  return { ...publicDeviceIdentity(record), secretKey: refused.read(Bytes32, record.secretKey) };
}

export async function ownIdentity(device: OwnDevice): Promise<OwnIdentity> {
  const identity = await savedIdentity(device);
  refused.need(identity);
  return identity;
}

/** Pairing again, in the meantime, would have changed it. */
export async function assertStill(device: OwnDevice, identity: OwnIdentity): Promise<void> {
  refused.need(sameDeviceIdentity(await savedIdentity(device), identity));
}

export async function readVaultJson(device: OwnDevice, name: string): Promise<unknown> {
  return parseJson((await device.vault.get(name)) ?? '');
}
