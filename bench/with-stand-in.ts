import { homedir } from 'node:os';
import { join } from 'node:path';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';

/** Does the work beside a stand-in service in a process of its own, at which this home is signed in. */
export async function withStandIn<Result>(work: (standIn: StandInControl) => Promise<Result>): Promise<Result> {
  const { standIn, close } = await spawnStandIn(join(homedir(), 'service'));
  try {
    await standIn.signIn();
    return await work(standIn);
  } finally {
    await close();
  }
}
