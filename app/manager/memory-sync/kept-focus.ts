import { useLayoutEffect, useRef } from 'preact/hooks';
import { focusHeading } from '../frame/navigation.ts';

/** An action may remove the control that started it. The focus then goes to the heading of its card, or of the screen. */
export function useKeptFocus(busy: boolean): void {
  const card = useRef<Element | null | undefined>(undefined);
  useLayoutEffect(() => {
    if (busy) card.current = document.activeElement?.closest('.group');
    if (busy || !card.current || document.activeElement !== document.body) return;
    if (card.current.isConnected) card.current.querySelector('h2')?.focus({ preventScroll: true });
    else focusHeading();
  }, [busy]);
}
