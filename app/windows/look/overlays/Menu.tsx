import type { ComponentChildren, ComponentProps } from 'preact';
import { moveFocusByArrows } from '../arrow-keys.ts';
import { Icon } from '../art/Icon.tsx';
import type { IconName } from '../art/icon-paths.ts';
import './menu.css';

/**
 * A floating list of `MenuItem`s in the page's top layer, where nothing clips it. Its owner places it through `style`
 * and opens and closes it through `ref` (`showPopover`, `hidePopover`); the browser never does.
 */
export function Menu({ label, ...rest }: { label: string } & Omit<ComponentProps<'nav'>, 'class'>) {
  return <nav {...rest} class="menu" popover="manual" aria-label={label} onKeyDown={moveFocusByArrows} />;
}

interface MenuItemProps {
  icon: IconName;
  /** The entry leads to the view that is shown. */
  current?: boolean;
  onClick(): unknown;
  children: ComponentChildren;
}

export function MenuItem({ icon, current, onClick, children }: MenuItemProps) {
  return (
    <button type="button" class="menu-item" aria-current={current ? 'page' : undefined} onClick={() => onClick()}>
      <Icon name={icon} size={16} />
      <span class="truncate">{children}</span>
    </button>
  );
}
