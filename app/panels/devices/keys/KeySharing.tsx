/*
 * Draws the folding card from which an API key is sent to an approved device and incoming offers
 * are accepted. The components keep no state of their own: they read signals from key-sharing.ts
 * and panel-state.ts, so a change there draws them again. Picks in the send form go into
 * chosenConnection and chosenRecipient, which sendKey reads on submit. Checking fills offers, each
 * offer becomes a row, and accepting one takes its row away.
 */
import type { IncomingKeyOffer } from '@tarrowind/core/devices/requests/table.ts';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { localDateTime } from '../panel/local-time.ts';
import { devices, trustedDevices } from '../panel/panel-state.ts';
import {
  acceptOffer,
  checkOffers,
  chosenConnection,
  chosenRecipient,
  connections,
  offers,
  sendKey,
} from './key-sharing.ts';

export function KeySharing() {
  return (
    <Card>
      <Disclosure title="Share model access">
        <div class="stack">
          <p class="device-help">
            Send an API key directly to an approved device. The receiving device must approve the same model connection
            and accept the transfer.
          </p>
          <SendForm />
          <div class="cluster">
            <Button onClick={checkOffers}>Check incoming model access</Button>
          </div>
          {offers.value.length > 0 && (
            <List label="Incoming model access">
              {offers.value.map((offer) => (
                <OfferRow key={offer.offerId} offer={offer} />
              ))}
            </List>
          )}
        </div>
      </Disclosure>
    </Card>
  );
}

/**
 * Both choosers store only an id. sendKey looks the ids up again in the current lists, so a pick
 * that has since left its list sends nothing.
 */
function SendForm() {
  return (
    <form class="cluster device-fields" onSubmit={submitTo(sendKey)}>
      <Chooser
        label="Model connection"
        placeholder="Choose a model connection"
        required
        entries={connections.value.map(({ id, name }) => ({ value: id, label: name }))}
        value={chosenConnection.value}
        onChange={(id) => (chosenConnection.value = id)}
      />
      <Chooser
        label="Approved device"
        placeholder="Choose an approved device"
        required
        entries={trustedDevices.value.map(({ deviceId, label }) => ({ value: deviceId, label }))}
        value={chosenRecipient.value}
        onChange={(id) => (chosenRecipient.value = id)}
      />
      <Button type="submit">Send encrypted model key</Button>
    </form>
  );
}

function OfferRow({ offer }: { offer: IncomingKeyOffer }) {
  // connections holds only approved connections that use a key. Without a match the row has no
  // accept button and says what to approve first.
  const connection = connections.value.find(({ id }) => id === offer.endpointId);
  // Searched among all devices, not just trusted ones, so a sender whose trust has ended still
  // shows its label. One that is not listed gets general wording.
  const sender = devices.value.find(({ deviceId }) => deviceId === offer.sender.deviceId);
  return (
    <Row
      title={connection?.name ?? 'Model connection'}
      detail={`From ${sender?.label ?? 'approved device'} · expires ${localDateTime(offer.expiresAt)}`}
      actions={
        connection && (
          <Button aria-description={connection.name} onClick={() => acceptOffer(offer)}>
            Accept model access
          </Button>
        )
      }
    >
      {!connection && <p class="row-detail">Approve the matching model connection in Models first.</p>}
    </Row>
  );
}
