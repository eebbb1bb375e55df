import { moveFocusByArrows } from '../arrow-keys.ts';
import type { Tone } from '../tone.ts';
import './segmented.css';

export interface Segment<Value> {
  value: Value;
  label: string;
  /** The tooltip. */
  title?: string;
  /** The colour of the label while it is the chosen one. */
  tone?: Tone;
  disabled?: boolean;
}

interface SegmentedProps<Value> {
  /** The group's name, which is only read out. */
  label: string;
  options: readonly Segment<Value>[];
  value: Value;
  /** Not called for the segment that is chosen already. */
  onChange(value: Value): unknown;
  busy?: boolean;
}

/** One of a few. A choice may change things far away, so the arrows only move the focus; Space or Enter chooses. */
export function Segmented<Value extends string>({ label, options, value, onChange, busy }: SegmentedProps<Value>) {
  return (
    <div class="segmented" role="radiogroup" aria-label={label} onKeyDown={moveFocusByArrows}>
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a native radio button is chosen by merely passing over it.
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          aria-disabled={busy || undefined}
          data-tone={option.tone}
          disabled={option.disabled}
          tabIndex={option.value === value ? 0 : -1}
          title={option.title}
          onClick={() => busy || option.value === value || onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
