import type { ComponentChildren } from 'preact';
import './choice.css';

interface ChoiceProps {
  /** Makes it one of several radio buttons of this name. Without one it is a check box. */
  group?: string;
  label: ComponentChildren;
  detail?: ComponentChildren;
  checked: boolean;
  onChange(checked: boolean): unknown;
  disabled?: boolean;
  /** Inactive for the moment, without losing the focus. */
  busy?: boolean;
}

/** The system's own check box or radio button, with its words. */
export function Choice({ group, label, detail, checked, onChange, disabled, busy }: ChoiceProps) {
  return (
    <label class="choice">
      <input
        {...(group ? { type: 'radio', name: group } : { type: 'checkbox' })}
        checked={checked}
        disabled={disabled}
        aria-disabled={busy || undefined}
        onClick={(event) => busy && event.preventDefault()}
        onChange={(event) => onChange(event.currentTarget.checked)}
      />
      <span>
        {label}
        {detail && <span class="choice-detail caption"> {detail}</span>}
      </span>
    </label>
  );
}
