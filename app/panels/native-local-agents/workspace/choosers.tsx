/*
 * Draws labelled selects from lists of entries, and pairs two of them for a CLI's model and
 * effort. Neither component keeps state: the value comes in through props, and a change goes out
 * as a complete new selection that the caller has to store and pass back.
 */
import type { CliSelection } from '@tarrowind/shared/native/views/agents.ts';
import { Field } from '../../../windows/look/controls/Field.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { type CliCatalog, cliSelection, type Entry, effortEntries, modelEntries } from './cli-models.ts';

interface ChooserProps {
  label: string;
  /** For a screen reader, where the label says too little. */
  name?: string;
  entries: readonly Entry[];
  value: string;
  onChange(value: string): void;
  disabled?: boolean;
  busy?: boolean;
}

/**
 * What is left in `select`, namely value, handler, disabled and busy, goes to the control
 * unchanged.
 */
export function Chooser({ label, name, entries, ...select }: ChooserProps) {
  return (
    <Field label={label}>
      <Select {...select} aria-label={name}>
        {entries.map((entry) => (
          <option key={entry.value} value={entry.value}>
            {entry.label}
          </option>
        ))}
      </Select>
    </Field>
  );
}

interface CliChoosersProps {
  labels: { model: string; effort: string };
  catalog: CliCatalog;
  selection: CliSelection;
  onChange(selection: CliSelection): void;
  busy?: boolean;
}

/** The model and the effort of a coding CLI. */
export function CliChoosers({ labels, catalog, selection, onChange, busy = false }: CliChoosersProps) {
  // Depends on the chosen model as well as the catalog. A single entry leaves nothing to choose,
  // so that select is disabled. Choosing another model builds the selection without an effort, so
  // the former effort is dropped, while choosing an effort keeps the model.
  const efforts = effortEntries(catalog, selection);
  return (
    <>
      <Chooser
        label={labels.model}
        entries={modelEntries(catalog, selection)}
        value={selection.model ?? ''}
        busy={busy}
        onChange={(model) => onChange(cliSelection(model))}
      />
      <Chooser
        label={labels.effort}
        entries={efforts}
        value={selection.effort ?? ''}
        busy={busy}
        disabled={efforts.length === 1}
        onChange={(effort) => onChange(cliSelection(selection.model, effort))}
      />
    </>
  );
}
