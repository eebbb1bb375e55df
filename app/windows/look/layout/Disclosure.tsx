import type { ComponentChildren } from 'preact';
import { Icon } from '../art/Icon.tsx';
import './disclosure.css';

interface DisclosureProps {
  title: string;
  /** How it starts; from then on it is the user's. */
  open?: boolean;
  /** For a screen that also opens and closes it, and so must know how it stands. */
  onToggle?(open: boolean): void;
  children: ComponentChildren;
}

/** A part of a view that folds away. It opens for a field that fails its form's check, which could not be shown else. */
export function Disclosure({ title, open, onToggle, children }: DisclosureProps) {
  return (
    <details
      class="disclosure"
      open={open}
      onToggle={(event) => onToggle?.(event.currentTarget.open)}
      onInvalidCapture={(event) => (event.currentTarget.open = true)}
    >
      <summary>
        <Icon name="chevron-right" size={16} />
        {title}
      </summary>
      {children}
    </details>
  );
}
