import { Field } from './Field.tsx';
import { Select, type SelectProps } from './Select.tsx';

export interface Entry {
  value: string;
  label: string;
}

interface ChooserProps extends Omit<SelectProps, 'children' | 'aria-label'> {
  label: string;
  /** For a screen reader, where the label says too little. */
  name?: string | undefined;
  /** An entry of its own, for as long as the value is empty and to empty it again. */
  placeholder?: string;
  entries: readonly Entry[];
}

/** A labelled list of entries to choose one from. */
export function Chooser({ label, name, placeholder, entries, ...select }: ChooserProps) {
  return (
    <Field label={label}>
      <Select {...select} aria-label={name}>
        {placeholder && <option value="">{placeholder}</option>}
        {entries.map((entry) => (
          <option key={entry.value} value={entry.value}>
            {entry.label}
          </option>
        ))}
      </Select>
    </Field>
  );
}
