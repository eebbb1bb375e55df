/** How long the engine of this home keeps a caller waiting. Run it in a process of its own, or both wait alike. */
import { setTimeout as sleep } from 'node:timers/promises';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { timed } from './samples.ts';

/** Keeps the calls from being a load themselves. */
const PAUSE_MS = 1;
const IDLE_MS = 200;

/** The milliseconds of each `status.get`, asked again and again for as long as the work lasts. */
export async function statusTimesDuring(work: () => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  let working = true;
  const keepAsking = async () => {
    while (working) {
      times.push(await timed(() => callSocket('status.get')));
      await sleep(PAUSE_MS);
    }
  };
  await Promise.all([
    keepAsking(),
    work().finally(() => {
      working = false;
    }),
  ]);
  return times;
}

/** The reference: the same calls at the same pace, beside nothing. */
export function idleStatusTimes(): Promise<number[]> {
  return statusTimesDuring(() => sleep(IDLE_MS));
}
