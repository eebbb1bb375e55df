/** The engine in a process of its own, beside a bare Node: the control socket, and the start. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { spawnEngine } from '@tarrowind/core/testing/spawn-engine.ts';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import { type Figure, median, timeEach } from '../figure.ts';

const BARE_SERVER = `
  const [path, reply] = process.argv.slice(1);
  const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(reply) };
  require('node:http')
    .createServer((request, response) => request.resume().on('end', () => response.writeHead(200, headers).end(reply)))
    .listen(path, () => console.log('ready'));`;

export async function measure(): Promise<Figure[]> {
  const home = await mkdtemp(join(tmpdir(), 'tw-bench-'));
  process.env.HOME = home;
  const service = await spawnStandIn(join(home, 'service'));
  try {
    await service.standIn.signIn();
    return [...(await socketFigures(home)), await startFigure()];
  } finally {
    await service.close();
    await rm(home, { recursive: true });
  }
}

async function socketFigures(home: string): Promise<Figure[]> {
  const engine = await spawnEngine();
  const figures: Figure[] = [];
  for (const method of ['status.get', 'token.get']) {
    const barePath = join(home, `${method}.sock`);
    const bare = spawn(process.execPath, ['-e', BARE_SERVER, barePath, JSON.stringify(await callSocket(method))]);
    await once(bare.stdout, 'data');
    for (const callers of [1, 50]) figures.push(await compare(method, callers, barePath));
    bare.kill();
  }
  await engine.kill();
  return figures;
}

/** In short turns, so that whatever else the machine does hits both alike. The first turns only warm up. */
async function compare(method: string, callers: number, barePath: string): Promise<Figure> {
  const turn = async (socketPath: string) => {
    const each = () => timeEach(200 / callers, () => post(socketPath, method));
    return (await Promise.all(Array.from({ length: callers }, each))).flat();
  };
  const ours: number[][] = [];
  const bare: number[][] = [];
  for (let round = 0; round < 25; round++) {
    ours.push(await turn(tarrowindSocketPath()));
    bare.push(await turn(barePath));
  }
  const [value, reference] = [median(ours.slice(5).flat()), median(bare.slice(5).flat())];
  return {
    name: `${method}, ${callers} at once`,
    unit: 'ms',
    value,
    reference: { name: 'bare node:http, same bytes', value: reference },
    aim: { text: 'at most 1.3 times', met: value <= 1.3 * reference },
  };
}

/** A connection for each call, as the plugins make it. */
function post(socketPath: string, method: string): Promise<void> {
  return new Promise((resolve, reject) => {
    request({ socketPath, method: 'POST', path: `/v1/${method}`, agent: false }, (response) => {
      if (response.statusCode !== 200) reject(new Error(`${method} answered ${response.statusCode}`));
      response.resume().on('end', resolve);
    })
      .on('error', reject)
      .end('{}');
  });
}

async function startFigure(): Promise<Figure> {
  const starts: number[] = [];
  for (let run = 0; run < 9; run++) {
    const began = performance.now();
    const engine = await spawnEngine();
    await callSocket('status.get');
    starts.push(performance.now() - began);
    await engine.kill();
  }
  const bare = median(await timeEach(9, () => once(spawn(process.execPath, ['-e', '']), 'exit')));
  return {
    name: 'start to the first answered call',
    unit: 'ms',
    value: median(starts),
    reference: { name: 'bare Node process', value: bare },
    aim: { text: 'at most 300 ms beyond', met: median(starts) - bare <= 300 },
  };
}
