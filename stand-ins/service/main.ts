/** Runs the stand-in until it is stopped, and prints one line of JSON when it is ready. */
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarrowind/shared/errors.ts';

const USAGE = 'Usage: node stand-ins/service/main.ts [--data <folder>] [--port <number>]';
const DEFAULT_FOLDER = join(import.meta.dirname, '..', '..', '.local', 'service');

function readOptions(): { folder: string; port: number } {
  try {
    const { values } = parseArgs({ options: { data: { type: 'string' }, port: { type: 'string' } } });
    const { data = DEFAULT_FOLDER, port = '0' } = values;
    if (!/^\d+$/.test(port) || Number(port) > 65_535) throw new Error(`"${port}" is no port number from 0 to 65535`);
    if (!data) throw new Error('--data needs a folder');
    return { folder: resolve(data), port: Number(port) };
  } catch (cause) {
    throw new Error(`${errorMessage(cause).split(/\.\s/)[0]}. ${USAGE}`, { cause });
  }
}

try {
  const { folder, port } = readOptions();
  const { serveStandIn } = await import('./stand-in.ts');
  const standIn = await serveStandIn(folder, port);
  const stopped = new Promise((stop) => {
    // "disconnect" comes when a parent that started us with a channel has died.
    for (const event of ['SIGINT', 'SIGTERM', 'disconnect']) process.on(event, stop);
  });
  console.log(JSON.stringify(standIn.address));
  await stopped;
  await standIn.close();
  process.exit(0);
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}
