import { setTimeout as sleep } from 'node:timers/promises';

const POLL_MS = 100;

/** The first thing that `look` finds. When it finds nothing in time, the failure is the given sentence. */
export async function waitFor<Found>(
  look: () => Promise<Found | null | undefined>,
  otherwise: string,
  withinMs = 120_000,
): Promise<Found> {
  for (
    const until = performance.now() + withinMs;
    performance.now() < until;
    await sleep(POLL_MS, undefined, { ref: false })
  ) {
    const found = await look();
    if (found) return found;
  }
  throw new Error(otherwise);
}
