/** What the task screen shows of the saved models. */
import { showView } from '../../../manager/frame/navigation.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Field } from '../../../windows/look/controls/Field.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { findEndpoint, preferences, ready, referenceTo, taskModel, taskModelChoice } from '../folder/folder-state.ts';
import { editModel } from '../form/form-state.ts';
import { routeNote, savedModelKey, savedModelLabel } from './texts.ts';

/** @param onChange called after the user has chosen, when `taskModel` is the new one */
export function TaskModelChooser({ onChange }: { onChange?(): void }) {
  // The select hands back an option's key, which is looked up among the saved models. A key that
  // matches none stores null. `onChange` runs in both cases, and only after the choice is written.
  function choose(key: string) {
    const chosen = preferences.value.find((saved) => savedModelKey(saved) === key);
    taskModelChoice.value = chosen ? referenceTo(chosen) : null;
    onChange?.();
  }

  // Read from `taskModel`, although `choose` writes `taskModelChoice`. Without a model the select
  // is disabled and its value is the empty string.
  const chosen = taskModel.value;
  return (
    <Field label="Model">
      <Select value={chosen ? savedModelKey(chosen) : ''} disabled={!ready.value || !chosen} onChange={choose}>
        {preferences.value.map((saved) => (
          <option key={savedModelKey(saved)} value={savedModelKey(saved)}>
            {savedModelLabel(saved, findEndpoint(saved.endpointId))}
          </option>
        ))}
      </Select>
    </Field>
  );
}

/**
 * Reads the same `taskModel` as the chooser, so the two agree without passing props.
 */
export function RouteNote() {
  const chosen = taskModel.value;
  return chosen ? <p class="caption">{routeNote(chosen, findEndpoint(chosen.endpointId))}</p> : null;
}

/** Stands only while the folder is ready and has no saved model. */
export function ModelSetup() {
  // An empty list alone is not enough: the lists are also emptied when a folder fails its check,
  // and `ready` keeps the banner away then.
  if (!ready.value || preferences.value.length > 0) return null;
  function setUp() {
    showView('nativeModels');
    editModel();
  }
  const button = (
    <Button kind="primary" size="small" onClick={setUp}>
      Set up a model
    </Button>
  );
  return <Banner tone="accent" title="Choose a model to get started" actions={button} />;
}
