/*
 * Draws a card whose heading is a button that shows or hides the body. It keeps no state: the
 * search module answers whether a group is open and takes the toggle.
 */
import type { ComponentChildren } from 'preact';
import { Icon } from '../../../windows/look/art/Icon.tsx';
import { isOpen, toggle } from '../search.ts';

interface FoldProps {
  group: string;
  hidden: boolean;
  head: ComponentChildren;
  children: ComponentChildren;
}

/** A card that folds away, opened by the user or by a search. */
export function Fold({ group, hidden, head, children }: FoldProps) {
  // When false, the body is hidden and not unmounted, so state inside the children survives
  // folding.
  const open = isOpen(group);
  return (
    <section class="card fold" hidden={hidden}>
      <h2>
        <button type="button" aria-expanded={open} onClick={() => toggle(group)}>
          {head}
          <span class="fold-chevron">
            <Icon name="chevron-right" size={16} />
          </span>
        </button>
      </h2>
      <div hidden={!open}>{children}</div>
    </section>
  );
}
