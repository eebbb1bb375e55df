import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { connectStandIn, type StandInControl } from './stand-in-control.ts';

/**
 * A stand-in in a child process, with its data in the folder and `VEXTAL_STAND_IN` set: for a benchmark, whose
 * own event loop must not do the service's work. It ends with `close`, or with this process.
 */
export async function spawnStandIn(folder: string): Promise<{ standIn: StandInControl; close(): Promise<void> }> {
  const child = fork(join(import.meta.dirname, '..', 'main.ts'), ['--data', folder], {
    execArgv: [],
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  const exited = once(child, 'exit');
  const close = async () => {
    child.kill();
    await exited;
  };
  for await (const line of createInterface(child.stdout!)) {
    return { standIn: await connectStandIn(JSON.parse(line), folder), close };
  }
  throw new Error('The stand-in ended before it was ready; its own message is above.');
}
