import { fork } from 'node:child_process';
import { on, once } from 'node:events';
import { join } from 'node:path';
import type { EngineOrder } from './engine-program.ts';

export interface SpawnedEngine {
  /** Asks as a window does: unlike over the control socket, it can allow an action, and capture an intent. */
  request<Reply = unknown>(name: string, body: object, intentAs?: 'intentId' | 'localIntentId'): Promise<Reply>;
  /** With SIGKILL. Resolves when it is gone. */
  kill(): Promise<void>;
}

/**
 * An engine with the agent in the current home, that can really be killed. It ends with this process at the latest.
 *
 * @example
 * const again = await agent.restart(async () => {
 *   const doomed = await spawnEngine({ secrets: [...agent.vault.secrets] });
 *   await doomed.request('agent.local.start', task);
 *   await doomed.kill();
 * });
 */
export async function spawnEngine(
  order: EngineOrder,
  program = join(import.meta.dirname, 'engine-program.ts'),
): Promise<SpawnedEngine> {
  const child = fork(program, [JSON.stringify(order)], {
    execArgv: [],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  const exited = once(child, 'exit');
  const next = async (id?: number) => {
    for await (const [message] of on(child, 'message', { close: ['exit'] })) if (message.id === id) return message;
    throw new Error('The engine has ended; its own message is above.');
  };
  await next();

  let requests = 0;
  return {
    async request(name, body, intentAs) {
      const id = ++requests;
      child.send({ id, name, body, intentAs });
      const { reply, error } = await next(id);
      if (error !== undefined) throw new Error(error);
      return reply;
    },
    async kill() {
      child.kill('SIGKILL');
      await exited;
    },
  };
}
