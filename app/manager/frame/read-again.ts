const PAUSE_MS = 15_000;

/**
 * For a read that failed: nothing tells the page when an outage ends, so it asks again, unless a later read has begun. It
 * waits for as long as nobody can see the window.
 */
export function readAgainLater(read: () => unknown, isCurrent: () => boolean, pauseMs = PAUSE_MS): void {
  setTimeout(() => {
    if (!isCurrent()) return;
    if (document.hidden) readAgainLater(read, isCurrent, pauseMs);
    else read();
  }, pauseMs);
}
