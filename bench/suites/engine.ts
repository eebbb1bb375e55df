/** The engine in a process of its own, beside a bare Node: the control socket, and the start. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { request } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { spawnEngine } from '@tarrowind/core/testing/spawn-engine.ts';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * Two kinds of figure come from here: the time of single calls over the control socket, and the
 * time from spawning an engine to its first reply. Each is measured in turns with a bare Node
 * counterpart. The bare server repeats a reply fetched from the running engine, so the engine has
 * to be up before it. That engine is killed before the start is measured with fresh ones.
 */
const BARE_SERVER = `
  const [path, reply] = process.argv.slice(1);
  const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(reply) };
  require('node:http')
    .createServer((request, response) => request.resume().on('end', () => response.writeHead(200, headers).end(reply)))
    .listen(path, () => console.log('ready'));`;

export function measure(): Promise<Figure[]> {
  return withStandIn(async () => [...(await socketFigures()), await startFigure()]);
}

async function socketFigures(): Promise<Figure[]> {
  const engine = await spawnEngine();
  const figures: Figure[] = [];
  for (const method of ['status.get', 'token.get']) {
    const barePath = join(homedir(), `${method}.sock`);
    // With -e there is no script path in argv, so the socket path and the reply begin at index 1,
    // where BARE_SERVER slices.
    const bare = spawn(process.execPath, ['-e', BARE_SERVER, barePath, JSON.stringify(await callSocket(method))]);
    // The server prints only once it listens. Without this wait the first call could find no
    // socket.
    await once(bare.stdout, 'data');
    for (const callers of [1, 50]) figures.push(await compare(method, callers, barePath));
    bare.kill();
  }
  await engine.kill();
  return figures;
}

async function compare(method: string, callers: number, barePath: string): Promise<Figure> {
  const turn = async (socketPath: string) => {
    // The callers share 200 calls: one makes all 200, fifty make 4 each, so a turn yields 200
    // samples either way.
    const each = () => repeat(200 / callers, () => timed(() => post(socketPath, method)));
    return (await Promise.all(Array.from({ length: callers }, each))).flat();
  };
  const inTurns = (rounds: number) =>
    mediansInTurns(
      rounds,
      () => turn(tarrowindSocketPath()),
      () => turn(barePath),
    );
  // The first rounds only warm up.
  await inTurns(5);
  const [value, bare] = await inTurns(20);
  return {
    name: `${method}, ${callers} at once`,
    unit: 'ms',
    value,
    reference: { name: 'bare node:http, same bytes', value: bare },
    aim: { times: 1.3 },
  };
}

/** A connection for each call, as the plugins make it. */
function post(socketPath: string, method: string): Promise<void> {
  return new Promise((resolve, reject) => {
    request({ socketPath, method: 'POST', path: `/v1/${method}`, agent: false }, (response) => {
      // A rejected promise ignores the later resolve, so the body can still be drained. Without
      // resume the end event would not come and the call would hang.
      if (response.statusCode !== 200) reject(new Error(`${method} answered ${response.statusCode}`));
      response.resume().on('end', resolve);
    })
      .on('error', reject)
      .end('{}');
  });
}

async function startFigure(): Promise<Figure> {
  const start = async () => {
    const began = performance.now();
    const engine = await spawnEngine();
    await callSocket('status.get');
    // Taken before the kill, so the engine's shutdown is not counted.
    const answeredMs = performance.now() - began;
    await engine.kill();
    return answeredMs;
  };
  // An empty script, timed from spawn to exit.
  const startBare = () => timed(() => once(spawn(process.execPath, ['-e', '']), 'exit'));
  const [value, bare] = await mediansInTurns(9, start, startBare);
  return {
    name: 'start to the first answered call',
    unit: 'ms',
    value,
    reference: { name: 'bare Node process', value: bare },
    aim: { times: 6 },
  };
}
