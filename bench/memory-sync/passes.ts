/** Whole passes against the stand-in, less its time, beside merely reading or looking at the same files. */
import { mkdtempSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createAccountApiClient } from '@tarrowind/core/engine/account/account-clients.ts';
import { runMemorySync } from '@tarrowind/core/memory/sync/run.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import type { Computer } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Figure, FiveRuns } from '../figure.ts';
import { fiveRuns, median, timed } from '../measuring/samples.ts';
import { longestStall } from '../measuring/stalls.ts';
import { type Filling, fiveAgents, fullIndex, oneAgent } from './crowded-home.ts';
import { timedClient } from './timed-client.ts';

/** A file younger than this is read again by every pass. */
const SETTLING_MS = 2100;
/**
 * For the median of five runs, whatever the size of the setting.
 */
const STALL_AIM = { ms: 15 };
/**
 * Requests of one quiet pass. With an aim of 1 times, an average of 9 is met and 9.2 is missed.
 */
const QUIET_REQUESTS = 9;

/**
 * `ms` is the pass without the time in which calls to the service were under way; `stallMs` is
 * taken over the whole pass.
 */
interface Sample {
  ms: number;
  stallMs: number;
}

export async function measurePasses(standIn: StandInControl): Promise<Figure[]> {
  return [
    ...(await passes(standIn, '1 agent, 100 items', oneAgent(100))),
    ...(await passes(standIn, '5 agents, 100 items', fiveAgents(100))),
    ...(await passes(standIn, '1 agent, 1,000 items', oneAgent(1000))),
    ...(await passes(standIn, '5 agents, 1,000 items', fiveAgents(1000))),
    // One file is no measure for so many items.
    ...(await passes(standIn, '10,000 index lines', fullIndex)).map((figure) =>
      'value' in figure && figure.unit === 'ms' ? withoutAim(figure) : figure,
    ),
  ];
}

/** `active`: the Feryl edition with its quotas; else a paid account, which takes 1,000 notes. */
export function enrol(standIn: StandInControl, active: boolean): Promise<unknown> {
  // The first project is also the one that `pass` syncs and `listedBytes` lists; the three must
  // agree.
  const { accountId, projects } = standIn.demo;
  return standIn.update('accounts', accountId, { feryl: { enrolled: true, active, project_id: projects[0].id } });
}

async function passes(standIn: StandInControl, setting: string, fill: Filling): Promise<Figure[]> {
  // Each first pass needs a computer of its own: a second one on the same computer would have
  // nothing to write, and `pass` would throw. The files are read and hashed before the pass, so
  // both times are of the same files.
  const firsts = await fiveRuns(async () => {
    const computer = await newComputer(standIn);
    const paths = fill(computer);
    return { computer, paths, bareMs: await timed(() => readAndHash(paths)), ...(await pass(standIn, computer, true)) };
  });

  const { computer, paths } = firsts[4];
  // Once the files have settled, an unmeasured pass does the reading that is still left over.
  // Without the wait, the quiet passes would read the files again and not be quiet.
  await sleep(SETTLING_MS);
  await pass(standIn, computer, false);
  // Forgets the requests of the passes before, so that only those of the five quiet ones are
  // counted: 45 in all make 9 for each. The count is read before `listedBytes`, whose own listings
  // would add to it.
  await standIn.clearRequests();
  const quiets = await fiveRuns(async () => ({
    bareMs: await timed(() => lookAt(paths)),
    ...(await pass(standIn, computer, false)),
  }));
  const requests = (await standIn.requests()).length / quiets.length;

  return [
    ...figures(`first pass: ${setting}`, firsts, 'reading and hashing', 4),
    ...figures(`quiet pass: ${setting}`, quiets, 'lstat alone', 3),
    {
      name: '  its requests',
      unit: 'requests',
      value: requests,
      reference: { name: 'needed', value: QUIET_REQUESTS },
      aim: { times: 1 },
    },
    await listedBytes(standIn),
  ];
}

/**
 * Both rows show the same reference, but only the first is judged against it; the stall has an aim
 * in milliseconds.
 */
function figures(name: string, runs: FiveRuns<Sample & { bareMs: number }>, beside: string, times: number): Figure[] {
  const reference = { name: beside, value: median(runs.map(({ bareMs }) => bareMs)) };
  // `map` keeps the five entries but loses the tuple's length from the type, hence the cast.
  const runsMs = runs.map(({ stallMs }) => stallMs) as FiveRuns<number>;
  return [
    { name, unit: 'ms', value: median(runs.map(({ ms }) => ms)), reference, aim: { times } },
    { name: '  its longest stall', runsMs, reference, aim: STALL_AIM },
  ];
}

function withoutAim<Measured extends Figure>({ aim: _, ...figure }: Measured): Omit<Measured, 'aim'> {
  return figure;
}

/**
 * The reset comes first, since signing in and enrolling change what it would undo. A new folder
 * for every computer keeps the state of an earlier home out of its first pass.
 */
async function newComputer(standIn: StandInControl): Promise<Computer> {
  await standIn.reset();
  await standIn.signIn();
  await enrol(standIn, false);
  const home = mkdtempSync(join(homedir(), 'computer-'));
  const root = join(home, 'shop');
  writeWorkspace(root);
  return { home, root };
}

async function pass(standIn: StandInControl, { home, root }: Computer, isFirst: boolean): Promise<Sample> {
  // A new client for each pass, as its total only ever grows and is taken off the time of this
  // pass alone.
  const { api, serviceMs } = timedClient(await createAccountApiClient(standIn.demo.accountId));
  const run = async () => {
    const { ok, errors, writes } = await runMemorySync({
      log: recordingLogger(),
      api,
      home,
      ferylRoot: root,
      projectId: standIn.demo.projects[0].id,
      trigger: 'manual',
      clientVersion: 'bench',
    });
    const wrote = writes.written > 0;
    // A first pass has to write and a quiet one must not. Either going otherwise would put the
    // time of other work under this name.
    if (!ok || wrote !== isFirst) throw new Error(`The pass went wrong: ${JSON.stringify({ errors, writes })}`);
  };
  let ms = 0;
  // The time is taken inside the watch, because the watch waits for ticks of its monitor before
  // and after the work. Those waits would otherwise be added to the pass.
  const stallMs = await longestStall(async () => {
    ms = await timed(run);
  });
  // Calls that overlap count once: a pass of 900 ms with calls under way for 600 ms of them gives
  // 300.
  return { ms: ms - serviceMs(), stallMs };
}

/** The service sends every document's text with each listing. */
async function listedBytes(standIn: StandInControl): Promise<Figure> {
  const { accountId, projects } = standIn.demo;
  const api = await createAccountApiClient(accountId);
  const list = (kind: string) => api.listDocuments({ kinds: [kind], project_id: projects[0].id });
  const documents = (await Promise.all(['memory', 'plan', 'skill'].map(list))).flat();
  const kilobytes = (text: string) => Buffer.byteLength(text) / 1000;
  return {
    name: `  its listings of ${documents.length.toLocaleString('en-US')} documents`,
    unit: 'KB',
    value: kilobytes(JSON.stringify(documents)),
    reference: { name: 'their texts', value: kilobytes(documents.map(({ content }) => content).join('')) },
  };
}

/**
 * One file at a time, so that this stays the plain cost of the files, with nothing gained by
 * reading side by side.
 */
async function readAndHash(paths: string[]): Promise<void> {
  for (const path of paths) sha256Hex(await readFile(path, 'utf8'));
}

async function lookAt(paths: string[]): Promise<void> {
  for (const path of paths) await lstat(path);
}
