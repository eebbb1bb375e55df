import type { ComponentChildren } from 'preact';
import { Icon } from '../art/Icon.tsx';
import './disclosure.css';

interface DisclosureProps {
  title: string;
  /** How it starts; from then on it is the user's. */
  open?: boolean;
  children: ComponentChildren;
}

/** A part of a view that folds away. */
export function Disclosure({ title, open, children }: DisclosureProps) {
  return (
    <details class="disclosure" open={open}>
      <summary>
        <Icon name="chevron-right" size={16} />
        {title}
      </summary>
      {children}
    </details>
  );
}
