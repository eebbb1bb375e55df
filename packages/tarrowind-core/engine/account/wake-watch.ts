const HEARTBEAT_MS = 30_000;
const WAKE_THRESHOLD_MS = 2 * 60_000;

/** Notices that the computer has slept, by a heartbeat that comes far too late. Returns the way to stop. */
export function watchForWake(onWake: (lateMs: number) => void): () => void {
  let lastBeat = Date.now();
  const heartbeat = setInterval(() => {
    const now = Date.now();
    const lateMs = now - lastBeat - HEARTBEAT_MS;
    lastBeat = now;
    if (lateMs > WAKE_THRESHOLD_MS) onWake(lateMs);
  }, HEARTBEAT_MS).unref();
  return () => clearInterval(heartbeat);
}
