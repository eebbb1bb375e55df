import { useLayoutEffect, useRef } from 'preact/hooks';
import { focusHeading } from './navigation.ts';

/**
 * A control that is disabled while an action runs loses the focus: this gives it back. When the action has removed the
 * control, the focus goes to the heading of its group, or of the screen.
 */
export function useKeptFocus(busy: boolean): void {
  const held = useRef<{ control: HTMLElement; group: Element | null } | null>(null);
  // While drawing, the control is not disabled yet.
  const control = document.activeElement;
  if (busy && control instanceof HTMLElement && !isFocusLost()) {
    held.current ??= { control, group: control.closest('.group') };
  }

  useLayoutEffect(() => {
    if (busy || !held.current) return;
    const { control, group } = held.current;
    held.current = null;
    for (const place of [control, group?.querySelector('h2')]) {
      if (isFocusLost()) place?.focus({ preventScroll: true });
    }
    if (isFocusLost()) focusHeading();
  }, [busy]);
}

function isFocusLost(): boolean {
  return document.activeElement === document.body;
}
