/** The account's devices, and which of them the user has approved on this computer. */
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { recordOf } from '../relay/registry.ts';
import type { DeviceRecord } from '../requests/table.ts';
import { type DeviceIdentity, pairingFingerprint, sameDeviceIdentity } from '../sealed/identity.ts';
import { type DeviceSession, notCompleted } from './device-session.ts';

export async function listDevices({ client, sodium, deviceId }: DeviceSession): Promise<DeviceRecord[]> {
  const [registry, peers] = await Promise.all([client.devices(), client.listTrustedPeers()]);
  return registry.map(({ label, ...record }): DeviceRecord => {
    notCompleted.need(isUuid(record.deviceId) && typeof label === 'string' && label.length <= 100);
    const trusted = !record.revoked && peers.some((peer) => sameDeviceIdentity(peer, record));
    return {
      ...record,
      label,
      trusted,
      isSelf: record.deviceId === deviceId,
      fingerprint: pairingFingerprint(sodium, record),
    };
  });
}

/** The peers that the user trusts, and that the registry still holds unrevoked and unchanged. */
export async function approvedPeers({ client }: DeviceSession): Promise<DeviceIdentity[]> {
  const [registry, peers] = await Promise.all([client.devices(), client.listTrustedPeers()]);
  return peers.filter((peer) => recordOf(registry, peer));
}

/** Refuses unless that device is one of them, and is the expected identity where one is given. */
export async function approvedPeer(
  session: DeviceSession,
  deviceId: unknown,
  expected?: DeviceIdentity,
): Promise<DeviceIdentity> {
  const peer = (await approvedPeers(session)).find((approved) => approved.deviceId === deviceId);
  notCompleted.need(peer && sameDeviceIdentity(peer, expected ?? peer), 'NATIVE_DEVICE_CHANGED');
  return peer;
}
