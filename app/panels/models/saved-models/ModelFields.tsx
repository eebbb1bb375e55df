/*
 * Ties the model's entries to the shared draft: the controls show what the draft holds and hand
 * edits to `editModelEntries`, keeping no copy of their own. What may be edited follows the
 * connection and its format. When a save finds a wrong entry, its name and hint arrive through
 * `wrongField`, and the `Entry` of that name takes the focus and shows the hint. For a field among
 * the limits this works only while the fold is open, so `saveModel` opens it first.
 */
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import type { ComponentChildren, ComponentProps } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Field, NumberInput, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { connectionActions } from '../../task-answer/credit.ts';
import { type ModelEntries, type NumberEntry, recordedModel } from '../form/form-draft.ts';
import { draft, editModelEntries, fold, wrongField } from '../form/form-state.ts';
import { modelFacts } from '../form/model-facts.ts';
import { Options } from '../form/Options.tsx';
import { FORMATS_WITH_EFFORT, MAX_OUTPUT_TOKENS, MAX_TURNS } from './read-form.ts';

/**
 * Typed by the draft's own effort levels, so a level added there needs a label here to compile.
 * With the provider's default chosen, `readForm` leaves the effort out of the saved model.
 */
const EFFORTS: Record<ModelEntries['effort'], string> = {
  '': 'Provider default',
  none: 'None',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Maximum',
};

/** The lower half of the model form: which model, and under which limits. */
export function ModelFields() {
  const form = draft.value;
  // What is on record for the typed name. The list under the field only suggests, so a name that
  // isn't in it can be entered too.
  const recorded = recordedModel(form);
  const suggestions = useId();
  // The line with the model's facts exists as soon as there is a connection, even before a name is
  // typed. Its place is then already taken, and the fields below don't jump when the facts appear.
  return (
    <>
      <Entry name="model">
        <Field label="Model">
          <TextInput
            required
            list={suggestions}
            spellcheck={false}
            placeholder="Choose or enter a model"
            value={form.model}
            onChange={(model) => editModelEntries({ model })}
          />
        </Field>
        <datalist id={suggestions}>
          {form.connection?.models.map(({ id }) => (
            <option key={id} value={id} />
          ))}
        </datalist>
        {form.connection && (
          <p class="model-facts caption" role="status" data-tone={recorded?.tools === 'unsupported' ? 'warn' : 'muted'}>
            {form.model.trim() && modelFacts(recorded, form.contextWindow)}
          </p>
        )}
      </Entry>
      <Limits />
      <Entry name="localOnly">
        <Choice
          label="Use only approved local inference for this model"
          checked={form.localOnly}
          disabled={!connectionActions(form.connection).localOnly}
          onChange={(localOnly) => editModelEntries({ localOnly })}
        />
      </Entry>
    </>
  );
}

/**
 * Whether the fold is open is kept in the draft rather than here, so that a failed save can open
 * it from outside.
 */
function Limits() {
  const { limitsOpen, connection, effort, protocol } = draft.value;
  // Shared by both prices. The minimum of 0 replaces the 1 that `NumberField` sets, since local
  // inference may cost nothing, and the fine step admits rates such as 0.075, which is 750 steps.
  // Where the connection sets the prices, they can be read but not changed.
  const price = {
    min: 0,
    step: 0.0001,
    placeholder: 'Enter the provider’s rate',
    readOnly: !connectionActions(connection).editPrices,
  };
  // The inputs check only what concerns a single field, such as a maximum. That the total covers
  // the output of one turn depends on two fields and is left to `readForm`. The context window
  // alone may stay blank.
  return (
    <Disclosure
      title="Required: usage limits and pricing"
      open={limitsOpen}
      onToggle={(open) => fold({ limitsOpen: open })}
    >
      <div class="stack">
        <p class="caption">
          Saved for new tasks and follow-ups using this model. Running tasks keep their original limits. Prices are used
          to estimate usage.
        </p>
        <div class="field-pairs">
          <NumberField name="maxCostUsd" label="Maximum cost per task ($)" min={0} step={0.01} />
          <NumberField name="maxTokens" label="Maximum tokens per task" />
          <NumberField name="maxOutputTokens" label="Maximum output tokens per turn" max={MAX_OUTPUT_TOKENS} />
          <NumberField name="maxTurns" label="Maximum model turns per task" max={MAX_TURNS} />
          <NumberField
            name="contextWindow"
            label="Context window (tokens, optional)"
            placeholder="Use the model’s documented capacity"
            required={false}
          />
          <Entry name="effort">
            <Field label={`API reasoning effort (${FORMATS_WITH_EFFORT})`}>
              <Select
                value={effort}
                disabled={!modelProtocols[protocol].takesEffort}
                onChange={(value) => editModelEntries({ effort: value as ModelEntries['effort'] })}
              >
                <Options labels={EFFORTS} />
              </Select>
            </Field>
          </Entry>
          <NumberField name="inputPrice" label="Input price ($ per million tokens)" {...price} />
          <NumberField name="outputPrice" label="Output price ($ per million tokens)" {...price} />
        </div>
        <p class="caption">
          A turn is one model response, including tool requests. Increase the output limit for longer answers, or the
          turn limit for more tool steps. The total token and cost limits still apply. Reasoning can use output tokens
          before any answer appears. Stay within the model’s capacity; Workflow setup currently supports up to 8,192
          output tokens per turn. Local inference prices exclude hardware and electricity. Explicit API effort is
          available for {FORMATS_WITH_EFFORT} connections. Supported levels depend on the selected model; an unsupported
          level fails the request rather than silently switching it. Provider default sends no effort override.
        </p>
      </div>
    </Disclosure>
  );
}

/**
 * Value and change handler are taken out because `NumberField` ties both to the draft by `name`; a
 * caller can't pass its own.
 */
interface NumberFieldProps extends Omit<ComponentProps<typeof NumberInput>, 'value' | 'onChange'> {
  name: NumberEntry;
  label: string;
}

/**
 * The order of the attributes matters. `limits` comes after `required` and the minimum of 1, so a
 * caller can replace those, but before the value and the handler.
 */
function NumberField({ name, label, ...limits }: NumberFieldProps) {
  return (
    <Entry name={name}>
      <Field label={label}>
        <NumberInput
          required
          min={1}
          {...limits}
          aria-invalid={wrongField.value?.name === name || undefined}
          value={draft.value[name]}
          onChange={(typed) => editModelEntries({ [name]: typed })}
        />
      </Field>
    </Entry>
  );
}

/** Holds one control. When that kept the model from being saved, it takes the focus and says why. */
function Entry({ name, children }: { name: keyof ModelEntries; children: ComponentChildren }) {
  const place = useRef<HTMLDivElement>(null);
  // Stays the same object until `wrongField` is set again, which the effect below relies on.
  const wrong = wrongField.value?.name === name ? wrongField.value : null;
  // Runs when the fault changes, not at each keystroke, so it doesn't pull the focus back while
  // someone types. `readForm` makes a new object for each refusal, so saving twice with the same
  // mistake moves the focus twice.
  useLayoutEffect(() => {
    // Takes the first control it finds, hence one control to an `Entry`.
    if (wrong) place.current?.querySelector<HTMLElement>('input, select')?.focus();
  }, [wrong]);
  return (
    <div ref={place} class="model-entry">
      {children}
      {wrong && (
        <p class="model-entry-hint" role="alert">
          {wrong.hint}
        </p>
      )}
    </div>
  );
}
