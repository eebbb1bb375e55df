/*
 * Reads the panel's data for one project and puts it into the shared signals. The device status
 * comes first, because its paired flag decides whether connections and roles are read at all. A
 * failed request throws to act, and the parts after it keep what they had.
 */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { loadConnections, offers } from '../keys/key-sharing.ts';
import { challenge } from '../pairing/pairing-state.ts';
import { invalidateReceiverReview } from '../receiving/receiving-state.ts';
import { loadRemoteAccess } from '../remote-access/remote-state.ts';
import { loadRoles } from '../roles/load-roles.ts';
import { dropRoleReview } from '../roles/setup/role-form.ts';
import { call, note } from './act.ts';
import { canShare, devices, ownDevice } from './panel-state.ts';

/** Reads all that the panel shows, part after part. It runs within `act`, and again after every change. */
export async function refresh(cwd: string): Promise<void> {
  // Both reviews go before the first request, so neither can outlast the data it was made from.
  invalidateReceiverReview();
  dropRoleReview();
  const own = await call(bridge.nativeDevices.status(cwd));
  batch(() => {
    ownDevice.value = own;
    // An unpaired computer keeps its challenge, so a refresh does not break off a pairing under
    // way.
    if (own.paired) challenge.value = null;
  });
  await loadRemoteAccess(cwd);
  devices.value = (await call(bridge.nativeDevices.list(cwd))).devices;
  // Offers are not read here; checkOffers fills the list when asked.
  offers.value = [];
  if (own.paired && canShare.value) await loadConnections(cwd);
  if (own.paired) await loadRoles(cwd);

  note(
    own.paired
      ? 'This computer is paired. Approve another device to exchange model access.'
      : 'Pair this computer to get started.',
  );
}
