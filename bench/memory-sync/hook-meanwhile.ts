/** A hook's whole turn at an engine that makes one pass after another, beside the same engine at rest. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { deliverContext } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { Scene } from '../context/scene.ts';
import type { Figure } from '../figure.ts';
import { median, repeat, timed } from '../measuring/samples.ts';
import { fiveAgents } from './crowded-home.ts';
import { enrol } from './passes.ts';

const TURNS = 60;
const PAUSE_MS = 10;

export async function measureHookMeanwhile(standIn: StandInControl): Promise<Figure> {
  await standIn.reset();
  const home = join(homedir(), 'with-engine');
  const scene = await Scene.open(standIn, home, 1);
  // The pause hangs on the promise of `timed`, not on the work inside it, so its 10 ms are in no
  // turn's time.
  const turns = async () =>
    median(await repeat(TURNS, () => timed(() => deliver(scene)).finally(() => sleep(PAUSE_MS))));
  try {
    const root = join(home, 'shop');
    writeWorkspace(root);
    fiveAgents(1000)({ home, root });
    // This median is dropped: the round takes the costs of the first turns, which would otherwise
    // make the reference too slow and the aim too easy.
    await turns();
    // Must be measured before the account is enrolled and the passes begin. At 20 ms here, the aim
    // of 2 allows up to 40 ms during the passes.
    const atRest = await turns();
    await enrol(standIn, true);
    await scene.probe('keepSyncingMemory');
    const reference = { name: 'without passes', value: atRest };
    return {
      name: "a hook's turn during passes over 1,000 items",
      unit: 'ms',
      value: await turns(),
      reference,
      aim: { times: 2 },
    };
  } finally {
    await scene.close();
  }
}

async function deliver(scene: Scene): Promise<void> {
  // A problem comes back as a value. Without the throw, a delivery that failed early would count
  // as a quick turn.
  const problem = await deliverContext(scene.newTurn(), () => {});
  if (problem) throw new Error(problem);
}
