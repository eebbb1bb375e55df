/*
 * Fills the device panel's signals from the host, one request after another, and ends with a note
 * on what to do next. Each step is awaited, so a rejected one ends the run there and the note is
 * not written.
 */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { loadConnections, offers } from '../keys/key-sharing.ts';
import { challenge } from '../pairing/pairing-state.ts';
import { loadRemoteAccess } from '../remote-access/remote-state.ts';
import { call, note } from './act.ts';
import { canShare, devices, ownDevice } from './panel-state.ts';

/** Reads all that the panel shows, part after part. It runs within `act`, and again after every change. */
export async function refresh(cwd: string): Promise<void> {
  const own = await call(bridge.nativeDevices.status(cwd));
  batch(() => {
    ownDevice.value = own;
    if (own.paired) challenge.value = null;
  });
  await loadRemoteAccess(cwd);
  devices.value = (await call(bridge.nativeDevices.list(cwd))).devices;
  // Emptied first, so that a computer which is not paired or cannot share keeps no earlier offers.
  offers.value = [];
  if (own.paired && canShare.value) await loadConnections(cwd);

  note(
    own.paired
      ? 'This computer is paired. Approve another device to exchange model access.'
      : 'Pair this computer to get started.',
  );
}
