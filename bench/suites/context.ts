/** What the app adds to a prompt's wait, with the engine and the service each in a process of its own. */
import { homedir } from 'node:os';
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
import { jsonReference } from '../context/json-reference.ts';
import { Scene } from '../context/scene.ts';
import type { Figure, Ratio } from '../figure.ts';
import { fiveRuns, median, mediansInTurns, percentile, repeat, timed } from '../measuring/samples.ts';
import { idleStatusTimes, statusTimesDuring } from '../measuring/status-latency.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * A decimal megabyte, unlike the binary CHUNK_BYTES below.
 */
const MB = 1_000_000;
/**
 * Shared out among the hooks: one hook plays 50 rounds in a run, ten hooks play 5, so both give 50
 * times. The number of hooks should divide it evenly.
 */
const TURNS = 50;
/** For the reports and writes that follow a turn, which are no part of what is measured next. */
const PAUSE_MS = 120;
/** A stream arrives in pieces no larger than a TLS record. */
const CHUNK_BYTES = 16 * 1024;

/**
 * hooks is how many turns begin at the same moment, and cold is handed on to the scene when it
 * makes a turn.
 */
interface Load {
  hooks: number;
  cold: boolean;
}

/** Both count from the beginning of the turn. */
interface RoadTimes {
  startedMs: number;
  committedMs: number;
}

/** Of the bare road's median. */
interface Multiples {
  median: number;
  p99: number;
}

/**
 * With a bare median of 0.5 ms, a start may take 3.5 ms in the median and 30 ms at its p99.
 */
const AIMS_ALONE = { start: { median: 7, p99: 60 }, committed: { median: 3.3, p99: 12 } };
/** A hiccup of the disk or the collector lasts no longer in a crowd, where the bare road takes five times as long. */
const AIMS_IN_A_CROWD = { start: { median: 7, p99: 17 }, committed: { median: 3.3, p99: 5 } };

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

export function measure(): Promise<Figure[]> {
  const folder = homedir();
  return withStandIn(async (standIn) => {
    // Gives each number of workspaces a home and an engine of its own. The scene is closed even
    // when the warm-up or the work fails, and the failure is still passed on.
    const play = async (workspaces: number, work: (scene: Scene) => Promise<Figure[]>) => {
      const scene = await Scene.open(standIn, join(folder, `home-${workspaces}`), workspaces);
      return warmUp(scene)
        .then(() => work(scene))
        .finally(() => scene.close());
    };
    return [...(await play(1000, manyWorkspaces)), ...(await play(200, busyApp)), ...(await play(1, oneWorkspace))];
  });
}

async function oneWorkspace(scene: Scene): Promise<Figure[]> {
  const figures: Figure[] = [];
  // The waits are taken first, before any figure below changes what the service sends.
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
  // Measured before keepBusy, which nothing here turns off again: it lasts until the scene is
  // closed.
  const quiet = await waits(scene, COLD, '200 workspaces, 1,000 runs');
  await scene.probe('keepBusy');
  // The two calls differ in nothing but the setting's name, so they return the same four figures
  // in the same order and can be paired by index. The reference is then the app's own quiet time
  // and no longer the bare road.
  const busy = (await waits(scene, COLD, 'during sync, cycle and pruning')).map((figure, index) => ({
    ...figure,
    reference: { name: 'without them', value: quiet[index]!.value },
    aim: { times: 2 },
  }));
  return [...quiet, ...busy];
}

/**
 * Plays five runs, whose rounds send some turns through the app and then as many new ones down the
 * bare road. It returns four figures: the median and the p99 of the start, and both again for the
 * commit.
 */
async function waits(scene: Scene, { hooks, cold }: Load, setting: string): Promise<Ratio[]> {
  // All the turns are made before the first one begins, so that making them delays nobody in the
  // crowd.
  const atOnce = <Result>(work: (turn: Turn) => Promise<Result>) =>
    Promise.all(Array.from({ length: hooks }, () => scene.newTurn({ cold })).map(work));
  const round = async () => {
    const ours = await atOnce(commitFastPhase);
    await sleep(PAUSE_MS);
    // The bare road is walked by a crowd of the same size, so its times include the same jostling
    // at the socket.
    return { ours, bare: await atOnce((turn) => bareRoad(scene, turn)) };
  };
  const aims = hooks === 1 ? AIMS_ALONE : AIMS_IN_A_CROWD;
  const runs = await fiveRuns(() => repeat(TURNS / hooks, round));
  const figures = (what: string, step: keyof RoadTimes, beside: string, times: Multiples): Ratio[] => {
    // Keeps the runs apart and joins the rounds within each: five rounds of ten hooks give 50
    // times per run and 250 in all.
    const timesOf = (side: 'ours' | 'bare') =>
      runs.map((rounds) => rounds.flatMap((each) => each[side].map((road) => road[step])));
    const name = `${what}: ${setting}, ${cold ? 'cold' : 'warm'}, ${hooks} at once`;
    // The tail too stands beside the reference's median, since the ratio of two tails is mostly chance.
    const reference = { name: beside, value: median(timesOf('bare').flat()) };
    // The p99 of 50 times lies at or beside the slowest of them. The median over five runs keeps a
    // single bad run from setting the figure.
    const tail = median(timesOf('ours').map((run) => percentile(run, 0.99)));
    return [
      { name, unit: 'ms', value: median(timesOf('ours').flat()), reference, aim: { times: times.median } },
      { name: '  its p99', unit: 'ms', value: tail, reference, aim: { times: times.p99 } },
    ];
  };
  return [
    ...figures('start', 'startedMs', 'token.get', aims.start),
    ...figures('committed', 'committedMs', 'the service and 4 token.get', aims.committed),
  ];
}

/** The road of `commitFastPhase` with nothing to do on it: four calls, and the service's time after the first. */
async function bareRoad(scene: Scene, turn: Turn): Promise<RoadTimes> {
  const began = performance.now();
  const startedMs = await timed(() => callSocket('token.get'));
  // Stands where resolve.take waits for the fast phase in commitFastPhase, so the service's own
  // time is on both sides.
  await scene.askServiceAlone(turn);
  await repeat(3, () => callSocket('token.get'));
  return { startedMs, committedMs: performance.now() - began };
}

/** The whole of a hook's turn: seven calls, four of which wait for the disk. */
async function bothPhases(scene: Scene): Promise<Figure> {
  const whole = () => {
    const turn = scene.newTurn({ cold: true });
    // The pause lies outside timed, so it is not in the figure, but it lets the writes of this
    // turn pass before the next measurement.
    return timed(() => deliver(turn)).finally(() => sleep(PAUSE_MS));
  };
  const turn = scene.newTurn();
  // A new turn_id for each ask, so that the service is not asked for the same turn twice.
  const alone = () => timed(() => scene.askServiceAlone({ ...turn, turn_id: crypto.randomUUID() }));
  const [value, service] = await mediansInTurns(TURNS, whole, alone);
  return { name: 'both phases committed', unit: 'ms', value, reference: { name: 'the service', value: service } };
}

/**
 * The answer is fetched once and then replayed, so both sides of the first figure work on the same
 * bytes and no network is in the time. The second figure plays whole turns through the engine.
 */
async function largePayload(scene: Scene, bytes: number, documents: number, host: string): Promise<Figure[]> {
  // Stays in force for stallOfATurn below, whose turns get a payload of the same size.
  await scene.standIn.switches({ payloadBytes: bytes, payloadDocuments: documents });
  const turn = scene.newTurn({ host });
  const stream = await scene.askServiceAlone(turn);
  const json = jsonReference(stream.toString().trim().split('\n'));
  const [value, bare] = await mediansInTurns(
    21,
    () => timed(() => applyEvents(stream, turn)),
    () => timed(json.work),
  );
  const name = `event lines to ready phases: ${bytes / MB} MB in ${documents.toLocaleString('en-US')}, ${host}`;
  const reference = { name: json.name, value: bare };
  const runsMs = await fiveRuns(() => stallOfATurn(scene, host));
  return [
    { name, unit: 'ms', value, reference, aim: { times: 1.5 } },
    { name: '  longest stall of its turn', runsMs, reference, aim: { ms: 30 } },
  ];
}

/**
 * Returns the longest stall between the two probes, measured in the engine's process and not in
 * this one.
 */
async function stallOfATurn(scene: Scene, host: string): Promise<number> {
  await scene.probe('watchStalls');
  await deliver(scene.newTurn({ host }));
  // The writes that follow a turn stall the loop too.
  await sleep(2 * PAUSE_MS);
  return scene.probe('longestStall');
}

/** No service should send this, so it has no aim; it shows whether every document is rendered. */
async function tinyDocuments(scene: Scene): Promise<Figure> {
  const open_threads = Array.from({ length: 10_000 }, (_, index) => ({ id: `t${index}`, title: 'Ask', body: 'Why?' }));
  await scene.standIn.switches({ payloadBytes: 0, payload: { bundle: { open_threads } } });
  // The reference handles the threads alone, without the event lines that carry them.
  const json = jsonReference([JSON.stringify(open_threads)]);
  return {
    name: 'longest stall of a turn: 10,000 tiny open threads',
    runsMs: await fiveRuns(() => stallOfATurn(scene, 'claude-code')),
    reference: { name: json.name, value: median(await repeat(21, () => timed(json.work))) },
  };
}

async function deepFolder(scene: Scene): Promise<Figure> {
  const startBelow = async (levels: number) => {
    const turn = scene.newTurn({ cold: true });
    // Only the string grows, by 2 * 15,000 = 30,000 characters; no such folders are made. The turn
    // is played through to its commit although only the start is counted, so no run is left half
    // done.
    return (await commitFastPhase({ ...turn, cwd: turn.cwd + '/a'.repeat(levels) })).startedMs;
  };
  const [value, usual] = await mediansInTurns(
    5,
    () => startBelow(15_000),
    () => startBelow(0),
  );
  const reference = { name: 'a usual folder', value: usual };
  return { name: 'start: a folder 15,000 levels deep', unit: 'ms', value, reference };
}

/** The engine's own steps, but in this process: across the socket they would drown in the service's time. */
async function applyEvents(stream: Buffer, { turn_id, host, task }: Turn): Promise<void> {
  const record = { identity: { resolve_id: turn_id, turn_id, host }, request_hash: '', expires_at: 0 };
  // The empty service access will do as long as making a run and adding phases to it ask nothing
  // of the service.
  const run = makeRun(record, { task }, {} as ServiceAccess);
  // A stream of 1,000,000 bytes makes 62 pieces: 61 full ones, which hold 999,424 bytes, and a
  // last one of 576. subarray gives views on the same memory, so cutting copies nothing.
  const chunks = Array.from({ length: Math.ceil(stream.length / CHUNK_BYTES) }, (_, index) =>
    stream.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
  );
  for await (const event of readNdjsonEvents(Readable.from(chunks), parseResolveV2Event)) {
    // Without this a refusal, which has little to apply, would count as a very quick run.
    if (event.type === 'failed') throw new Error(event.error.message);
    addPhase(run, event);
  }
}

async function statusMeanwhile(scene: Scene): Promise<Figure> {
  // The emoji takes 4 bytes in UTF-8, so 250,000 of them are 1 MB. In a JavaScript string it takes
  // two units, so its length is 500,000.
  const memory = [{ id: 'big', kind: 'memory', title: 'Faces', body: '😀'.repeat(MB / 4) }];
  await scene.standIn.switches({ payloadBytes: 0, payload: { bundle: { memory } } });
  const reference = { name: 'an idle engine', value: median(await idleStatusTimes()) };
  // Each run counts with its slowest answer, while the idle engine stands beside it with its
  // median.
  const runsMs = await fiveRuns(async () => Math.max(...(await statusTimesDuring(() => deliver(scene.newTurn())))));
  return { name: 'slowest status.get of a turn with 1 MB of emoji', runsMs, reference, aim: { ms: 50 } };
}

async function bytesWritten(scene: Scene): Promise<Figure> {
  // The fast phase comes first, as it does from a real service: then fewer writes coincide.
  await scene.standIn.switches({ payloadBytes: MB, payloadDocuments: 1, payload: null, fullDelayMs: 100 });
  // Waits out what earlier turns still write and drops the sum, so that the next call counts this
  // turn alone.
  await untilQuiet(scene);
  await deliver(scene.newTurn());
  const value = (await untilQuiet(scene)) / MB;
  return {
    name: 'written in a turn',
    unit: 'MB',
    value,
    reference: { name: 'its payload', value: 1 },
    aim: { times: 8 },
  };
}

/** The bytes written until there is a pause longer than the one before a report's first retry. */
async function untilQuiet(scene: Scene): Promise<number> {
  let total = await scene.probe('writtenBytes');
  // The 1 just lets the loop begin: more is replaced before it is added. Answers of 300, 200 and 0
  // give a total of 500 after two pauses. An engine that never stopped writing would keep this
  // waiting.
  for (let more = 1; more > 0; total += more) {
    await sleep(1200);
    more = await scene.probe('writtenBytes');
  }
  return total;
}

/**
 * Three rounds of ten turns, each delivered through the app and also asked of the service
 * directly, so that both sides of later figures have run before. Nothing is timed here.
 */
async function warmUp(scene: Scene): Promise<void> {
  for (let round = 0; round < 3; round++) {
    const turns = Array.from({ length: 10 }, () => scene.newTurn());
    await Promise.all([...turns.map(deliver), ...turns.map((turn) => scene.askServiceAlone(turn))]);
  }
}

async function deliver(turn: Turn): Promise<void> {
  // Trouble comes back as a value and not as a rejection. It is thrown here, so that a failed turn
  // cannot pass for a fast one.
  const problem = await deliverContext(turn, () => {});
  if (problem) throw new Error(problem);
}

/**
 * Four calls that build on one another: the start gives the resolve_id, the take waits for the hot
 * phase, the reservation gives a token, and the commit hands that token back. bareRoad copies this
 * shape, so a call added here must be added there too.
 */
async function commitFastPhase(turn: Turn): Promise<RoadTimes> {
  // The same 8 seconds as wait_ms below, but counted from before the start.
  const deadline_at = new Date(Date.now() + 8000).toISOString();
  const began = performance.now();
  const { resolve_id } = await callSocket<ResolveRunSnapshot>('resolve.start', { ...turn, deadline_at });
  const startedMs = performance.now() - began;
  const asked = { ...turn, resolve_id, phase: 'hot', owner: 'hook', request_id: resolve_id, wait_ms: 8000 };
  await callSocket('resolve.take', asked);
  const { reservation_token, phase } = await callSocket<ReservationResult>('resolve.reserve', asked);
  // The phase may be absent from the reservation, and then no visible documents are named.
  const shown = { reservation_token, outcome: 'inline_hot', visible_document_ids: phase?.visible_document_ids };
  const { accepted } = await callSocket<{ accepted: boolean }>('resolve.commit', { ...asked, ...shown });
  if (!accepted) throw new Error('The fast phase could not be committed.');
  return { startedMs, committedMs: performance.now() - began };
}
