import { existsSync } from 'node:fs';
import { cp, mkdtemp, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { inject, onTestFinished } from 'vitest';
import { openDataFolder } from '../data-folder.ts';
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
export async function startStandIn({ ownKeys = false } = {}): Promise<StandIn> {
  const folder = temporaryFolder();
  if (!ownKeys) await cp(await freshData(), folder, { recursive: true });
  const running = await serveStandIn(folder);
  onTestFinished(running.close);
  const standIn = await connectStandIn(running.address, folder);
  await standIn.switches({ pollIntervalSeconds: 0.05 });
  // The one of an earlier test may have had another time.
  tellServiceTime();
  return standIn;
}

/** Keys, certificate and demo account take longer to make than most tests to run, so all begin with copies of the same. */
async function freshData(): Promise<string> {
  const shared = join(inject('runFolder'), 'stand-in');
  if (existsSync(shared)) return shared;
  const folder = await mkdtemp(`${shared}-`);
  (await openDataFolder(folder)).store.close();
  // Another process may have been first.
  await rename(folder, shared).catch(() => {});
  return shared;
}
