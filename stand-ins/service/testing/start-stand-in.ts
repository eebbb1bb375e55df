import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';
import { serveStandIn } from '../stand-in.ts';
import { connectStandIn, type StandInControl } from './stand-in-control.ts';

export type StandIn = StandInControl;

/**
 * A fresh stand-in in the running test's process, with `VEXTAL_STAND_IN` set, until the test has finished.
 * Its tenant lets a sign-in poll twenty times a second.
 *
 * @example
 * const standIn = await startStandIn();
 * await standIn.signIn();
 * await standIn.fault({ path: '/me', status: 503, times: 1 });
 */
export async function startStandIn(): Promise<StandIn> {
  const folder = temporaryFolder();
  const running = await serveStandIn(folder);
  onTestFinished(running.close);
  const standIn = await connectStandIn(running.address, folder);
  await standIn.switches({ pollIntervalSeconds: 0.05 });
  return standIn;
}
