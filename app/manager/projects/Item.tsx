/*
 * Lays out one entry of the projects screen: icon, title, small print and badge in the head, and
 * the caller's controls below. It keeps no state of its own; hidden goes straight to the article,
 * so a filtered entry stays mounted.
 */
import type { ComponentChildren } from 'preact';
import { useId } from 'preact/hooks';
import { Icon } from '../../windows/look/art/Icon.tsx';
import type { IconName } from '../../windows/look/art/icon-paths.ts';

interface ItemProps {
  icon: IconName;
  title: string;
  badge: ComponentChildren;
  /** Small print under the title. */
  lines: ComponentChildren[];
  hidden?: boolean | undefined;
  children: ComponentChildren;
}

/** The frame of a folder's card and of a source's. */
export function Item({ icon, title, badge, lines, hidden, children }: ItemProps) {
  // Ties the article to its title for screen readers, and stays unique with many items on the
  // page.
  const id = useId();
  return (
    <article class="item" aria-labelledby={id} hidden={hidden}>
      <Icon name={icon} size={16} />
      <div class="stack">
        <div class="item-head">
          <div class="item-text">
            <strong id={id}>{title}</strong>
            {lines.map((line, place) => (
              <p key={place} class="caption">
                {line}
              </p>
            ))}
          </div>
          {badge}
        </div>
        {children}
      </div>
    </article>
  );
}
