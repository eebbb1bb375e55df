import './switch.css';

interface SwitchProps {
  label: string;
  /** What is read out in place of the label, where several switches share one. */
  name?: string;
  checked: boolean;
  /** Asks for a value; the switch moves only when `checked` does. */
  onChange(checked: boolean): unknown;
  disabled?: boolean;
  /** Inactive for the moment, without losing the focus. */
  busy?: boolean;
}

export function Switch({ label, name, checked, onChange, disabled, busy }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      class="switch"
      aria-label={name}
      aria-checked={checked}
      aria-disabled={busy || undefined}
      disabled={disabled}
      onClick={() => busy || onChange(!checked)}
    >
      {label}
      <span class="switch-track" />
    </button>
  );
}
