import type { ComponentChildren, ComponentProps } from 'preact';
import { classes } from '../classes.ts';
import './field.css';

/** Names the one input, `TextArea` or `Select` inside it. */
export function Field({ label, children }: { label: string; children: ComponentChildren }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child.
    <label class="field">
      <span class="field-label">{label}</span>
      {children}
    </label>
  );
}

interface Typed {
  value: string;
  /** Called at every keystroke. */
  onChange(value: string): void;
  class?: string;
}

type Others<Tag extends 'input' | 'textarea'> = Omit<ComponentProps<Tag>, keyof Typed | 'type' | 'role' | 'list'>;

interface InputProps extends Typed, Others<'input'> {
  /** `url` has its form checked before a submit. */
  type?: 'text' | 'url';
  /** The id of a `datalist` of suggestions. */
  list?: string;
}

export function TextInput({ onChange, class: own, ...rest }: InputProps) {
  return (
    <input
      type="text"
      autocomplete="off"
      {...rest}
      class={classes('input', own)}
      onInput={(event) => onChange(event.currentTarget.value)}
    />
  );
}

/** Its value is the text as typed, and empty while that is no number. */
export function NumberInput({ onChange, class: own, ...rest }: Typed & Others<'input'>) {
  return (
    <input
      type="number"
      {...rest}
      class={classes('input', own)}
      onInput={(event) => onChange(event.currentTarget.value)}
      // With the focus in it, scrolling the page would step the number.
      onWheel={(event) => event.currentTarget.blur()}
    />
  );
}

export function TextArea({ onChange, class: own, ...rest }: Typed & Others<'textarea'>) {
  return <textarea {...rest} class={classes('input', own)} onInput={(event) => onChange(event.currentTarget.value)} />;
}
