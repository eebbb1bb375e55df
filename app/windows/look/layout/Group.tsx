import type { ComponentChildren } from 'preact';
import { useId } from 'preact/hooks';
import './group.css';

interface GroupProps {
  title: string;
  /** A few quiet words beside the title. */
  kicker?: string;
  /** Small, quiet buttons at the title's end. */
  actions?: ComponentChildren;
  children: ComponentChildren;
}

/** A titled part of a view, which a screen reader can jump to. */
export function Group({ title, kicker, actions, children }: GroupProps) {
  const id = useId();
  return (
    <section class="group" aria-labelledby={id}>
      <div class="group-head">
        <h2 id={id} tabIndex={-1}>
          {title}
        </h2>
        {kicker && <p class="group-kicker caption">{kicker}</p>}
        {actions}
      </div>
      {children}
    </section>
  );
}
