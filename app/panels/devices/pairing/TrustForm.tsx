/*
 * Asks for the fingerprint that another device shows and approves that device with it. The form
 * appears when reviewDevice sets trusting, and goes when approving, cancelling or revoking that
 * device sets it back to null. The field keeps the text just as it was typed; spaces are taken out
 * for the preview and the count here, and once more by approveDevice before sending.
 */
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Field, TextInput } from '../../../windows/look/controls/Field.tsx';
import { PanelForm } from '../panel/PanelForm.tsx';
import { approveDevice } from './actions.ts';
import { reviewButtonId } from './DeviceList.tsx';
import { Fingerprint } from './Fingerprint.tsx';
import { FINGERPRINT_LENGTH, withoutSpaces } from './fingerprint-text.ts';
import { trusting, typedFingerprint } from './pairing-state.ts';

/** What is typed is repeated in the groups in which the other device shows it, so that the two can be compared. */
export function TrustForm() {
  const device = trusting.value;
  if (!device) return null;
  // Counts without spaces, as the pattern does: "abcd efgh" is 8 characters, not 9.
  const typed = withoutSpaces(typedFingerprint.value);
  const cancel = () => {
    // The focus has to move while the form still stands. Once the form is gone, the focused Cancel
    // button goes with it and the keyboard user loses their place.
    document.getElementById(reviewButtonId(device.deviceId))?.focus();
    trusting.value = null;
  };

  return (
    <PanelForm
      title={`Approve ${device.label}`}
      help="Open Paired devices on the other device and enter its fingerprint here."
      focusKey={device}
      onSubmit={() => approveDevice(device.deviceId)}
    >
      <Field label="Fingerprint from the other device">
        <TextInput
          required
          pattern={`(\\s*[A-Za-z0-9_\\-]){${FINGERPRINT_LENGTH}}\\s*`}
          title={`The ${FINGERPRINT_LENGTH} characters that the other device shows`}
          class="device-code"
          spellcheck={false}
          aria-describedby="fingerprint-count"
          value={typedFingerprint.value}
          onChange={(text) => (typedFingerprint.value = text)}
        />
      </Field>
      <div>
        <div aria-hidden="true">
          <Fingerprint text={typed} />
        </div>
        <p id="fingerprint-count" class="caption">
          {typed.length} of {FINGERPRINT_LENGTH} characters
        </p>
      </div>
      <div class="cluster">
        <Button type="submit" kind="primary">
          Approve device
        </Button>
        <Button onClick={cancel}>Cancel</Button>
      </div>
    </PanelForm>
  );
}
