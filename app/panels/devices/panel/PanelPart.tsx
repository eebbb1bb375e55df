import type { ComponentChildren } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { classes } from '../../../windows/look/classes.ts';

interface PanelPartProps {
  title: string;
  help?: string;
  /** The part comes into sight, and its heading takes the focus, whenever this gets a new value. */
  focusKey?: unknown;
  /** Controls at the heading's end. */
  actions?: ComponentChildren;
  class?: string;
  children: ComponentChildren;
}

/** A titled part of a card. */
export function PanelPart({ title, help, focusKey, actions, class: own, children }: PanelPartProps) {
  const id = useId();
  const heading = useRef<HTMLHeadingElement>(null);
  useLayoutEffect(() => {
    if (focusKey === undefined) return;
    heading.current?.focus({ preventScroll: true });
    heading.current?.scrollIntoView({ block: 'start' });
  }, [focusKey]);

  return (
    <section class={classes('stack device-part', own)} aria-labelledby={id}>
      <div class="cluster device-part-head">
        <div>
          <h4 ref={heading} id={id} tabIndex={-1}>
            {title}
          </h4>
          {help && <p class="device-help">{help}</p>}
        </div>
        {actions}
      </div>
      {children}
    </section>
  );
}
