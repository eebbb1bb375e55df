/** A coding agent's prompts as a process of their own, since what else a benchmark does would make them wait. */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { deliverContext } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import { repeat, timed } from '../measuring/samples.ts';

const TURNS = 400;
const PAUSE_MS = 20;

/** Answers the milliseconds of each prompt of a session in the folder. */
function turnsIn(cwd: string): Promise<number[]> {
  return repeat(TURNS, async () => {
    const turn = { host: 'claude-code', session_id: 'bench', turn_id: randomUUID(), task: 'Why twice?', cwd };
    const ms = await timed(async () => {
      const problem = await deliverContext(turn, () => {});
      if (problem) throw new Error(problem);
    });
    await sleep(PAUSE_MS);
    return ms;
  });
}

process.on('message', async (cwd: string) => {
  globalThis.gc!();
  process.send!(await turnsIn(cwd));
});
