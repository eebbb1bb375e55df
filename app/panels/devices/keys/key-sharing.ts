/** Sending and accepting the key of a model connection. The page only ever names a key: it never holds one. */
import { batch } from '@preact/signals';
import type { IncomingKeyOffer } from '@tarrowind/core/devices/requests/table.ts';
import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { act, actIfAgreed, call, note } from '../panel/act.ts';
import { shownProject, trustedDevices } from '../panel/panel-state.ts';

/** The approved connections that use a key. */
export const connections = shownProject.state<ListedEndpoint[]>(() => []);
export const chosenConnection = shownProject.state(() => '');
export const chosenRecipient = shownProject.state(() => '');
export const offers = shownProject.state<IncomingKeyOffer[]>(() => []);

/** A send that failed may have arrived. Trying it again under the same id sends the same message, not a second one. */
const pendingTransfer = shownProject.state<{ selection: string; requestId: string } | null>(() => null);

/**
 * Runs from refresh, for a paired computer and only while canShare is set. The new list and the
 * cleared picks land in one batch, so the form is never drawn with new entries and an old choice.
 */
export async function loadConnections(cwd: string): Promise<void> {
  const { endpoints } = await call(bridge.nativeAgent.endpoints(cwd));
  batch(() => {
    // A connection whose auth is 'none' has no key to send, so it is left out even when approved.
    connections.value = endpoints.filter(({ approved, auth }) => approved && auth !== 'none');
    chosenConnection.value = '';
    chosenRecipient.value = '';
  });
}

export async function sendKey(): Promise<void> {
  const connection = connections.value.find(({ id }) => id === chosenConnection.value);
  const recipient = trustedDevices.value.find(({ deviceId }) => deviceId === chosenRecipient.value);
  // The ids may name a connection or device that a refresh has dropped meanwhile. Then nothing is
  // asked and nothing is sent.
  if (!connection || !recipient) return;
  const question = {
    title: `Send the API key for ${connection.name} to ${recipient.label}?`,
    detail: 'They will need to accept it on that device.',
    confirmLabel: 'Send key',
  };
  await actIfAgreed(question, async (cwd) => {
    // Identifies what is sent and to whom. Connection c1 to device d1 gives "c1\nd1": if that send
    // fails, a second try finds the same selection and keeps its requestId. Choosing d2 instead
    // gives "c1\nd2", which no longer matches and gets a new id.
    const selection = `${connection.id}\n${recipient.deviceId}`;
    if (pendingTransfer.value?.selection !== selection) {
      pendingTransfer.value = { selection, requestId: crypto.randomUUID() };
    }
    const { requestId } = pendingTransfer.value;
    await call(
      bridge.nativeDevices.keyOffer({
        cwd,
        endpointId: connection.id,
        recipientDeviceId: recipient.deviceId,
        requestId,
      }),
    );
    // Reached only once the call has succeeded. Sending the same key to the same device later is
    // then a new message with its own id.
    pendingTransfer.value = null;
    note('Encrypted model access sent. Accept it on the receiving device.', 'ok');
  });
}

export function checkOffers(): Promise<void> {
  return act(async (cwd) => {
    offers.value = (await call(bridge.nativeDevices.keyOffers(cwd))).offers;
    note(offers.value.length > 0 ? 'Review incoming model access below.' : 'No incoming model access.');
  });
}

export function acceptOffer({ offerId, endpointId }: IncomingKeyOffer): Promise<void> {
  return act(async (cwd) => {
    // A failure throws here, before the list is touched, so the offer keeps its row and can be
    // accepted again. On success just this offer is filtered out, without asking for the list
    // anew.
    await call(bridge.nativeDevices.keyAccept({ cwd, offerId, endpointId }));
    offers.value = offers.value.filter((offer) => offer.offerId !== offerId);
    note('API key saved in this computer’s protected storage.', 'ok');
  });
}
