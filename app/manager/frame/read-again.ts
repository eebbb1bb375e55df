const PAUSE_MS = 15_000;

/** For a read that failed: nothing tells the page when an outage ends, so it asks again, unless a later read has begun. */
export function readAgainLater(read: () => unknown, isCurrent: () => boolean): void {
  setTimeout(() => isCurrent() && read(), PAUSE_MS);
}
