import type { ComponentProps } from 'preact';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { useFocusFallback } from './use-focus-fallback.ts';

/** A banner that its own button may take away. The focus then goes to the view's heading rather than nowhere. */
export function Notice({ class: own, ...banner }: ComponentProps<typeof Banner>) {
  const holder = useFocusFallback();
  return (
    <div ref={holder} class={own}>
      <Banner {...banner} />
    </div>
  );
}
