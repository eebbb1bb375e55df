/** What the app adds to a prompt's wait, with the engine and the service each in a process of its own. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ServiceAccess } from '@tarrowind/core/context/resolve-runs/context-provider.ts';
import { addPhase } from '@tarrowind/core/context/resolve-runs/execution/phases.ts';
import { makeRun } from '@tarrowind/core/context/resolve-runs/run.ts';
import { parseResolveV2Event, readNdjsonEvents } from '@tarrowind/core/engine/api/resolve/events.ts';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import type { ReservationResult, ResolveRunSnapshot } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { deliverContext, type Turn } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import { Scene } from '../context/scene.ts';
import { type Figure, median, percentile, timeEach } from '../figure.ts';

const MB = 1_000_000;
const TURNS = 50;
/** For the reports and writes that follow a turn, which are no part of what is measured next. */
const PAUSE_MS = 10;
/** A stream arrives in pieces no larger than a TLS record. */
const CHUNK_BYTES = 16 * 1024;

interface Load {
  hooks: number;
  cold: boolean;
}

/** Both count from the beginning of the turn. */
interface RoadTimes {
  startedMs: number;
  committedMs: number;
}

const WARM: Load = { hooks: 1, cold: false };
const COLD: Load = { hooks: 1, cold: true };
const CROWD: Load = { hooks: 10, cold: false };
const COLD_CROWD: Load = { hooks: 10, cold: true };

/** The largest stays under the 2 MiB that one event may have. */
const PAYLOADS: [bytes: number, documents: number, host: string][] = [
  [10_000, 10, 'claude-code'],
  [MB, 1, 'claude-code'],
  [MB, 64, 'codex'],
  [MB, 1000, 'cursor'],
  [2 * MB, 10, 'claude-code'],
];

export async function measure(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'tw-bench-'));
  const { standIn, close } = await spawnStandIn(join(folder, 'service'));
  const play = async (workspaces: number, work: (scene: Scene) => Promise<Figure[]>) => {
    const scene = await Scene.open(standIn, join(folder, `home-${workspaces}`), workspaces);
    return warmUp(scene)
      .then(() => work(scene))
      .finally(() => scene.close());
  };
  try {
    return [...(await play(1000, manyWorkspaces)), ...(await play(200, busyApp)), ...(await play(1, oneWorkspace))];
  } finally {
    await close();
    await rm(folder, { recursive: true });
  }
}

async function oneWorkspace(scene: Scene): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const load of [WARM, COLD, CROWD, COLD_CROWD]) figures.push(...(await waits(scene, load, '1 workspace')));
  figures.push(await bothPhases(scene), await deepFolder(scene));
  for (const payload of PAYLOADS) figures.push(...(await largePayload(scene, ...payload)));
  return [...figures, await tinyDocuments(scene), await statusMeanwhile(scene), await bytesWritten(scene)];
}

async function manyWorkspaces(scene: Scene): Promise<Figure[]> {
  scene.addStoredRuns(1000);
  const name = '1,000 workspaces and runs';
  return [...(await waits(scene, COLD, name)), ...(await waits(scene, CROWD, name))];
}

async function busyApp(scene: Scene): Promise<Figure[]> {
  scene.addStoredRuns(1000);
  const quiet = await waits(scene, COLD, '200 workspaces, 1,000 runs');
  await scene.probe('keepBusy');
  const busy = (await waits(scene, COLD, 'during sync, cycle and pruning')).map((figure, index) => {
    const { value } = quiet[index]!;
    const aim = { text: 'at most double', met: figure.value <= 2 * value };
    return { ...figure, reference: { name: 'without them', value }, aim };
  });
  return [...quiet, ...busy];
}

/** Each is measured in turns with its reference, so that whatever else the machine does hits both alike. */
async function waits(scene: Scene, { hooks, cold }: Load, setting: string): Promise<Figure[]> {
  const atOnce = <Result>(work: (turn: Turn) => Promise<Result>) =>
    Promise.all(Array.from({ length: hooks }, () => scene.newTurn({ cold })).map(work));
  const roads: RoadTimes[] = [];
  const [bareCall, service]: [number[], number[]] = [[], []];
  for (let done = 0; done < TURNS; done += hooks) {
    roads.push(...(await atOnce(commitFastPhase)));
    await sleep(hooks * PAUSE_MS);
    bareCall.push(...(await atOnce(() => timed(() => callSocket('token.get')))));
    service.push(...(await atOnce((turn) => timed(() => scene.askServiceAlone(turn)))));
  }
  const name = `${setting}, ${cold ? 'cold' : 'warm'}, ${hooks} at once`;
  const started = roads.map(({ startedMs }) => startedMs);
  const added = roads.map(({ committedMs }) => committedMs - median(service));
  return [
    withTail(`start: ${name}`, started, [3, 25], 'token.get', bareCall),
    withTail(`committed, less the service: ${name}`, added, [10, 40], 'the service', service),
  ];
}

/** The whole of a hook's turn: seven calls, four of which wait for the disk. */
async function bothPhases(scene: Scene): Promise<Figure> {
  const [whole, service]: [number[], number[]] = [[], []];
  for (let done = 0; done < TURNS; done++) {
    const turn = scene.newTurn({ cold: true });
    whole.push(await timed(() => deliver(turn)));
    await sleep(PAUSE_MS);
    service.push(await timed(() => scene.askServiceAlone(turn)));
  }
  const reference = { name: 'the service', value: median(service) };
  return {
    name: 'both phases committed, less the service',
    unit: 'ms',
    value: median(whole) - reference.value,
    reference,
  };
}

async function largePayload(scene: Scene, bytes: number, documents: number, host: string): Promise<Figure[]> {
  await scene.standIn.switches({ payloadBytes: bytes, payloadDocuments: documents });
  const stream = await scene.askServiceAlone(scene.newTurn());
  const lines = stream.toString().trim().split('\n');
  const ready = await timeEach(21, () => applyEvents(stream, scene.newTurn({ host })));
  const parsing = await timeEach(21, () => lines.map((line) => JSON.stringify(JSON.parse(line))));
  const name = `${bytes / MB} MB in ${documents.toLocaleString('en-US')}, ${host}`;
  const reference = { name: 'JSON.parse and stringify', value: median(parsing) };
  return [
    atMost(`event lines to ready phases: ${name}`, median(ready), 10 * Math.max(0.1, stream.length / MB), reference),
    atMost(`longest stall of five turns: ${name}`, await longestStall(scene, host), 30, reference),
  ];
}

async function longestStall(scene: Scene, host: string): Promise<number> {
  await scene.probe('longestStall');
  for (let round = 0; round < 5; round++) await deliver(scene.newTurn({ host }));
  return scene.probe('longestStall');
}

/** No service should send this, so it has no aim; it shows whether every document is rendered. */
async function tinyDocuments(scene: Scene): Promise<Figure> {
  const open_threads = Array.from({ length: 10_000 }, (_, index) => ({ id: `t${index}`, title: 'Ask', body: 'Why?' }));
  await scene.standIn.switches({ payloadBytes: 0, payload: { bundle: { open_threads } } });
  const copying = await timeEach(21, () => JSON.parse(JSON.stringify(open_threads)));
  return {
    name: 'longest stall of five turns: 10,000 tiny open threads',
    unit: 'ms',
    value: await longestStall(scene, 'claude-code'),
    reference: { name: 'JSON.parse and stringify', value: median(copying) },
  };
}

async function deepFolder(scene: Scene): Promise<Figure> {
  const startBelow = async (levels: number) => {
    const turn = scene.newTurn({ cold: true });
    return (await commitFastPhase({ ...turn, cwd: turn.cwd + '/a'.repeat(levels) })).startedMs;
  };
  const [deep, shallow]: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) {
    deep.push(await startBelow(15_000));
    shallow.push(await startBelow(0));
  }
  const reference = { name: 'a usual folder', value: median(shallow) };
  return { name: 'start: a folder 15,000 levels deep', unit: 'ms', value: median(deep), reference };
}

/** The engine's own steps, but in this process: across the socket they would drown in the service's time. */
async function applyEvents(stream: Buffer, { turn_id, host, task }: Turn): Promise<void> {
  const record = { identity: { resolve_id: turn_id, turn_id, host }, request_hash: '', expires_at: 0 };
  const run = makeRun(record, { task }, {} as ServiceAccess);
  const chunks = Array.from({ length: Math.ceil(stream.length / CHUNK_BYTES) }, (_, index) =>
    stream.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
  );
  for await (const event of readNdjsonEvents(Readable.from(chunks), parseResolveV2Event)) {
    if (event.type === 'failed') throw new Error(event.error.message);
    addPhase(run, event);
  }
}

async function statusMeanwhile(scene: Scene): Promise<Figure> {
  const memory = [{ id: 'big', kind: 'memory', title: 'Faces', body: '😀'.repeat(MB / 4) }];
  await scene.standIn.switches({ payloadBytes: 0, payload: { bundle: { memory } } });
  const status = () => timed(() => callSocket('status.get'));
  const [slowest, quiet]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round++) {
    quiet.push(await status());
    const answers: number[] = [];
    let delivered = false;
    const delivery = deliver(scene.newTurn()).finally(() => {
      delivered = true;
    });
    while (!delivered) answers.push(await status());
    await delivery;
    slowest.push(Math.max(...answers));
  }
  const reference = { name: 'between turns', value: median(quiet) };
  return atMost('slowest status.get of a turn with 1 MB of emoji', median(slowest), 50, reference);
}

async function bytesWritten(scene: Scene): Promise<Figure> {
  // The fast phase comes first, as it does from a real service: then fewer writes coincide.
  await scene.standIn.switches({ payloadBytes: MB, payloadDocuments: 1, payload: null, fullDelayMs: 100 });
  await untilQuiet(scene);
  await deliver(scene.newTurn());
  const value = (await untilQuiet(scene)) / MB;
  return {
    name: 'written in a turn',
    unit: 'MB',
    value,
    reference: { name: 'its payload', value: 1 },
    aim: { text: 'under 8 MB', met: value < 8 },
  };
}

/** The bytes written until there is a pause longer than the one before a report's first retry. */
async function untilQuiet(scene: Scene): Promise<number> {
  let total = await scene.probe('writtenBytes');
  for (let more = 1; more > 0; total += more) {
    await sleep(1200);
    more = await scene.probe('writtenBytes');
  }
  return total;
}

async function warmUp(scene: Scene): Promise<void> {
  for (let round = 0; round < 3; round++) {
    const turns = Array.from({ length: 10 }, () => scene.newTurn());
    await Promise.all([...turns.map(deliver), ...turns.map((turn) => scene.askServiceAlone(turn))]);
  }
}

async function deliver(turn: Turn): Promise<void> {
  const problem = await deliverContext(turn, () => {});
  if (problem) throw new Error(problem);
}

async function commitFastPhase(turn: Turn): Promise<RoadTimes> {
  const deadline_at = new Date(Date.now() + 8000).toISOString();
  const began = performance.now();
  const { resolve_id } = await callSocket<ResolveRunSnapshot>('resolve.start', { ...turn, deadline_at });
  const startedMs = performance.now() - began;
  const asked = { ...turn, resolve_id, phase: 'hot', owner: 'hook', request_id: resolve_id, wait_ms: 8000 };
  await callSocket('resolve.take', asked);
  const { reservation_token, phase } = await callSocket<ReservationResult>('resolve.reserve', asked);
  const shown = { reservation_token, outcome: 'inline_hot', visible_document_ids: phase?.visible_document_ids };
  const { accepted } = await callSocket<{ accepted: boolean }>('resolve.commit', { ...asked, ...shown });
  if (!accepted) throw new Error('The fast phase could not be committed.');
  return { startedMs, committedMs: performance.now() - began };
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

function withTail(name: string, samples: number[], aims: [number, number], beside: string, others: number[]): Figure {
  const [value, tail] = [median(samples), percentile(samples, 0.99)];
  return {
    name: `${name} (p99 ${tail.toFixed(1)} ms)`,
    unit: 'ms',
    value,
    reference: { name: beside, value: median(others) },
    aim: { text: `${aims[0]} ms, p99 ${aims[1]} ms`, met: value <= aims[0] && tail <= aims[1] },
  };
}

function atMost(name: string, value: number, limitMs: number, reference: Figure['reference']): Figure {
  return {
    name,
    unit: 'ms',
    value,
    reference,
    aim: { text: `at most ${Math.round(limitMs)} ms`, met: value <= limitMs },
  };
}
