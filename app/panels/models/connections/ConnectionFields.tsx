/*
 * Lets the user pick a provider preset or a known connection, then offers what fits that choice.
 * Picking either one fills the shared draft, and the parts below are drawn from that draft. A
 * connection with a credit view gets a fixed description in place of editable details and buttons;
 * any other gets help, the details and the actions for key, check and sharing. The status line
 * stays in both cases, so messages have a place whichever branch is shown.
 */
import { useEffect, useRef } from 'preact/hooks';
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import { Field } from '../../../windows/look/controls/Field.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { type CreditEndpointView, creditEndpointView } from '../../task-answer/credit.ts';
import { endpoints } from '../folder/folder-state.ts';
import { StatusLine } from '../folder/StatusLine.tsx';
import { applyPreset, connectionStatus, draft, fillConnection, justApproved } from '../form/form-state.ts';
import { Options } from '../form/Options.tsx';
import { PRESET_KEYS, PRESETS, type PresetKey, providerHelp } from '../form/presets.ts';
import { WorkButton } from '../form/WorkButton.tsx';
import { checkConnection, setKey, shareConnection } from './actions.ts';
import { ConnectionDetails } from './ConnectionDetails.tsx';
import './connections.css';

/** The upper half of the model form: where the model is, and whether it can be reached. */
export function ConnectionFields() {
  const { connection, preset } = draft.value;
  // A view here means that the connection has nothing for the user to edit, so the details and
  // buttons are left out entirely rather than disabled.
  const credit = creditEndpointView(connection);
  return (
    <>
      <div class="field-pairs">
        <Field label="Provider or server">
          <Select value={preset} onChange={(key) => applyPreset(key as PresetKey)}>
            <option value="custom">Custom connection</option>
            <optgroup label="Direct API providers">
              <Options labels={presetLabels({ local: false })} />
            </optgroup>
            <optgroup label="Local servers">
              <Options labels={presetLabels({ local: true })} />
            </optgroup>
          </Select>
        </Field>
        <Field label="Connection">
          <Select value={connection?.id ?? ''} onChange={fillConnection}>
            <option value="">New connection…</option>
            <Options labels={Object.fromEntries(endpoints.value.map(({ id, name }) => [id, name]))} />
          </Select>
        </Field>
      </div>
      {credit ? (
        <CreditBlock {...credit} />
      ) : (
        <>
          <p class="caption">{forThisComputer(providerHelp(preset))}</p>
          <ConnectionDetails />
          <ConnectionButtons />
        </>
      )}
      <StatusLine place={connectionStatus} />
    </>
  );
}

/**
 * Splits the presets into the two groups of the select. For a local one the place is added to the
 * name, with a leading space so that the words don't run together; a provider's name stays as it
 * is.
 */
function presetLabels({ local }: { local: boolean }): Record<string, string> {
  // The comparison is strict, so a preset whose `local` is neither true nor false would appear in
  // neither group.
  const keys = PRESET_KEYS.filter((key) => PRESETS[key].local === local);
  const place = local ? forThisComputer(' on this Mac') : '';
  return Object.fromEntries(keys.map((key) => [key, PRESETS[key].name + place]));
}

function ConnectionButtons() {
  const { connection, noKey } = draft.value;
  // Covers a new connection as well as a known one that isn't approved: with no connection the
  // optional chain gives undefined, which also disables the buttons.
  const disabled = !connection?.approved;
  // The ref is on the wrapper because the first button varies: the key button when a key is
  // needed, otherwise the check button.
  const buttons = useRef<HTMLDivElement>(null);
  // An approval folds "Review connection" away, so the keyboard goes on with the next step.
  useEffect(() => {
    // The effect runs after the render, when the buttons are already enabled. A disabled button
    // can't take the focus, so the connection has to be filled in before justApproved is set.
    if (justApproved.value) buttons.current?.querySelector('button')?.focus();
  }, [justApproved.value]);
  return (
    <div ref={buttons} class="cluster">
      {!noKey && (
        <WorkButton icon="lock" disabled={disabled} work={setKey}>
          Set API key securely
        </WorkButton>
      )}
      <WorkButton disabled={disabled} work={checkConnection}>
        Check connection
      </WorkButton>
      <WorkButton disabled={disabled} work={shareConnection}>
        Share connection settings
      </WorkButton>
    </div>
  );
}

/**
 * Plain text from the credit view, with nothing to press. The model id is the list key, so ids
 * must be unique within one view.
 */
function CreditBlock({ name, sent, models, limit, consent }: CreditEndpointView) {
  return (
    <div class="credit-block selectable">
      <strong>{name}</strong>
      <p>{sent}</p>
      <ul>
        {models.map(({ id, title, price }) => (
          <li key={id}>{`${title}: ${price}`}</li>
        ))}
      </ul>
      <p>{limit}</p>
      <p class="muted">{consent}</p>
    </div>
  );
}
