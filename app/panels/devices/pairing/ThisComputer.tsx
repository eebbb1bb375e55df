/*
 * Shows how far this computer has come with pairing. Until its status is read there is nothing;
 * while it is unpaired there is the pairing form, joined by the confirmation form once
 * beginPairing has stored a challenge. Confirming runs a refresh, which sets ownDevice and drops
 * the challenge, and that alone moves the view on to the fingerprint. What is typed lives in
 * pairing-state.ts, where the actions read it.
 */
import type { PairingChallenge } from '@tarrowind/core/devices/requests/table.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Field, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { CopyButton } from '../../tasks/runs/card/TellingButton.tsx';
import { localTime } from '../panel/local-time.ts';
import { PanelForm } from '../panel/PanelForm.tsx';
import { ownDevice } from '../panel/panel-state.ts';
import { beginPairing, confirmPairing, renewAccess } from './actions.ts';
import { Fingerprint } from './Fingerprint.tsx';
import { challenge, deviceName, typedCode } from './pairing-state.ts';

/** The steps of pairing, and afterwards the fingerprint by which other devices approve this one. */
export function ThisComputer() {
  const own = ownDevice.value;
  if (!own) return null;
  if (own.paired) return <OwnFingerprint text={own.fingerprint ?? ''} />;
  return (
    <>
      <PairForm />
      {challenge.value && <ConfirmForm pending={challenge.value} />}
    </>
  );
}

/**
 * Stays in place while a challenge is pending, so that pairing can be begun again, for instance
 * after the code has expired. That replaces the challenge and empties the typed code. The button
 * steps back to secondary meanwhile, which leaves the confirming button as the one primary.
 */
function PairForm() {
  return (
    <PanelForm title="Pair this computer" onSubmit={beginPairing}>
      <div class="cluster device-fields">
        <Field label="Device name">
          <TextInput required maxLength={80} value={deviceName.value} onChange={(name) => (deviceName.value = name)} />
        </Field>
        <Button type="submit" kind={challenge.value ? 'secondary' : 'primary'}>
          Begin pairing
        </Button>
      </div>
    </PanelForm>
  );
}

/**
 * The challenge object itself is the focusKey: a new challenge moves the focus to the code field,
 * while drawing the same one again leaves the focus alone. The pattern allows spaces around the
 * code, so with the code 4821 the browser lets " 4821 " through and stops "482". confirmPairing
 * trims those spaces before sending.
 */
function ConfirmForm({ pending }: { pending: PairingChallenge }) {
  return (
    <PanelForm title="Confirm this computer" focusKey={pending} onSubmit={() => confirmPairing(pending.challengeId)}>
      <p>
        Confirmation code: <code class="pairing-code">{pending.confirmationCode}</code>. Expires{' '}
        {localTime(pending.expiresAt)}.
      </p>
      <div class="cluster device-fields">
        <Field label="Type the confirmation code">
          <TextInput
            required
            class="device-code"
            inputMode="numeric"
            pattern={` *${pending.confirmationCode} *`}
            title="The code shown above"
            aria-description={pending.confirmationCode}
            value={typedCode.value}
            onChange={(code) => (typedCode.value = code)}
          />
        </Field>
        <Button type="submit" kind="primary">
          Confirm pairing
        </Button>
      </div>
    </PanelForm>
  );
}

/**
 * The copy button gets the text itself, without the gaps that Fingerprint shows. Its key is the
 * text too, so a changed fingerprint gets a fresh button rather than one that still reports the
 * earlier copy.
 */
function OwnFingerprint({ text }: { text: string }) {
  return (
    <Card class="stack">
      <h3>This computer’s fingerprint</h3>
      <Fingerprint text={text} />
      <div class="cluster">
        <CopyButton key={text} text={text} label="Copy fingerprint" done="Fingerprint copied" />
        <Button size="small" onClick={renewAccess}>
          Refresh secure access
        </Button>
      </div>
    </Card>
  );
}
