import type { Cancellable } from './desktop-platform.ts';

/** Announces something that handlers may cancel, and tells whether none of them did. */
export function goesAhead(announce: (event: Cancellable) => void): boolean {
  let cancelled = false;
  announce({
    preventDefault() {
      cancelled = true;
    },
  });
  return !cancelled;
}
