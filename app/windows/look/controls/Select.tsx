import type { ComponentProps } from 'preact';
import { Icon } from '../art/Icon.tsx';
import { classes } from '../classes.ts';
import './select.css';

export interface SelectProps extends Omit<ComponentProps<'select'>, 'class' | 'value' | 'onChange' | 'role'> {
  value: string;
  onChange(value: string): void;
  /** Inactive for the moment, without losing the focus. */
  busy?: boolean;
  class?: string;
}

/** The system's own list of `<option>`s. It shows `value` and nothing else: a choice stays only when it is given back. */
export function Select({ value, onChange, busy, class: own, ...rest }: SelectProps) {
  function choose(list: HTMLSelectElement) {
    const chosen = list.value;
    list.value = value;
    if (!busy) onChange(chosen);
  }

  return (
    <span class={classes('select', own)}>
      <select
        {...rest}
        value={value}
        // Once `disabled` alone has gone, Chromium still tells a screen reader that the options are inactive.
        aria-disabled={busy || rest.disabled || undefined}
        onChange={(event) => choose(event.currentTarget)}
      />
      <Icon name="chevron-down" size={16} />
    </span>
  );
}
