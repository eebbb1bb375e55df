import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';

/** Does the work beside the model stand-in, in a process of its own. The address has no path. */
export async function withModelServer<Result>(work: (url: string) => Promise<Result>): Promise<Result> {
  const server = fork(fileURLToPath(import.meta.resolve('@tarrowind/stand-ins/models/main.ts')), { silent: true });
  try {
    return await work(String(await once(server.stdout!, 'data')).trim());
  } finally {
    server.kill();
  }
}
