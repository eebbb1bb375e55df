import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import './heading.css';

interface HeadingProps {
  /** The heading takes the focus, without scrolling, whenever this gets a new value other than undefined. */
  focusKey?: unknown;
  subtitle?: ComponentChildren;
  /** Controls at the heading's end. */
  actions?: ComponentChildren;
  children: ComponentChildren;
}

/** The head of a view. Focusing it is how a screen reader learns that the view has changed. */
export function Heading({ focusKey, subtitle, actions, children }: HeadingProps) {
  const title = useRef<HTMLHeadingElement>(null);
  useLayoutEffect(() => {
    if (focusKey !== undefined) title.current?.focus({ preventScroll: true });
  }, [focusKey]);

  return (
    <header class="heading">
      <h1 ref={title} tabIndex={-1}>
        {children}
      </h1>
      {subtitle && <p>{subtitle}</p>}
      {actions && <div class="cluster">{actions}</div>}
    </header>
  );
}
