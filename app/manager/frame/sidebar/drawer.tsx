/** The two buttons of the sidebar as a drawer, over a view that fills the window. */
import { useLayoutEffect } from 'preact/hooks';
import { Button, IconButton } from '../../../windows/look/controls/Button.tsx';
import { navigationOpen } from '../navigation.ts';

/**
 * `closeNavigation` finds the opener by this id, as it holds no ref to it.
 */
const OPENER = 'open-navigation';
const CLOSER = 'close-navigation';

/**
 * The focus goes back to the opener, because the close button that had it leaves with the drawer.
 * Without an opener on the page only the signal changes.
 */
export function closeNavigation(): void {
  navigationOpen.value = false;
  document.getElementById(OPENER)?.focus({ preventScroll: true });
}

export function MenuButton() {
  const open = navigationOpen.value;
  return (
    <Button
      id={OPENER}
      kind="quiet"
      icon="menu"
      aria-label="Open navigation"
      aria-expanded={open}
      onClick={() => (navigationOpen.value = !open)}
    >
      Menu
    </Button>
  );
}

export function CloseMenuButton() {
  // The sidebar mounts this button only while the drawer is open, so the focus moves into the
  // drawer once at each opening.
  useLayoutEffect(() => document.getElementById(CLOSER)?.focus(), []);
  return <IconButton id={CLOSER} class="sidebar-close" icon="close" label="Close menu" onClick={closeNavigation} />;
}
