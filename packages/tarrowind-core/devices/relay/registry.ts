/** The account's devices as the service lists them. It may lie: only a fingerprint makes a key trusted. */
import { AnyMap, areDistinct, list, open } from '@tarrowind/shared/contracts/fields.ts';
import { type DeviceIdentity, publicDeviceIdentity, type RegistryRecord, registryMatches } from '../sealed/identity.ts';
import { decode, KEY_BYTES } from '../sealed/sodium.ts';
import { type OwnDevice, refused } from './own-device.ts';

const Listing = open({ devices: list(AnyMap, 0, 1000) });

export interface RegisteredDevice extends RegistryRecord {
  label: unknown;
}

export async function readRegistry({ request, accountId }: OwnDevice): Promise<RegisteredDevice[]> {
  const devices = refused.read(Listing, await request('GET', '/devices')).devices.map((entry) => ({
    ...publicDeviceIdentity({
      accountId: entry.accountId ?? entry.account_id,
      deviceId: entry.deviceId ?? entry.id,
      epoch: entry.epoch,
      publicKey: entry.publicKey ?? entry.public_key,
    }),
    revoked: entry.revoked === true || (entry.revoked_at ?? null) !== null,
    label: entry.label,
  }));
  refused.need(devices.every((device) => device.accountId === accountId && decode(device.publicKey, KEY_BYTES)));
  refused.need(areDistinct(devices.map(({ deviceId }) => deviceId)));
  return devices;
}

/** The registry's record of a device, if it is that very identity and not revoked. */
export function recordOf(registry: readonly RegistryRecord[], identity: DeviceIdentity): RegistryRecord | undefined {
  return registry.find((record) => registryMatches(record, identity));
}

/** Reads the registry, and refuses unless it holds each of them. */
export async function registryWith(device: OwnDevice, ...identities: DeviceIdentity[]): Promise<RegisteredDevice[]> {
  const registry = await readRegistry(device);
  refused.need(identities.every((identity) => recordOf(registry, identity)));
  return registry;
}
