import { useLayoutEffect, useRef } from 'preact/hooks';
import { focusHeading } from '../navigation.ts';

/** The ref for an element that may go away with the focus in it. That then goes to the view's heading, not nowhere. */
export function useFocusFallback() {
  const holder = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = holder.current;
    return () => {
      if (element?.contains(document.activeElement)) focusHeading();
    };
  }, []);
  return holder;
}
