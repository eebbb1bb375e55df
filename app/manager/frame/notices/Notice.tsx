import type { ComponentProps } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { focusHeading } from '../navigation.ts';

/** A banner that its own button may take away. The focus then goes to the view's heading rather than nowhere. */
export function Notice({ class: own, ...banner }: ComponentProps<typeof Banner>) {
  const holder = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = holder.current;
    return () => {
      if (element?.contains(document.activeElement)) focusHeading();
    };
  }, []);

  return (
    <div ref={holder} class={own}>
      <Banner {...banner} />
    </div>
  );
}
