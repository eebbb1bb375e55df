/** What stays of a long day's work: the built app with all that a person can switch on, before it and after. */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { deliverContext } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import type { Figure } from '../figure.ts';
import { bareNodeAfterOneRequest, residentMegabytes } from '../measuring/memory.ts';
import { repeat } from '../measuring/samples.ts';
import { equipHome, launchEquipped, openAndCloseManager, openManager, runTask } from '../whole-app/equipped-app.ts';
import { withStandIn } from '../with-stand-in.ts';

/** For the browser to end, and for Node to give back what it no longer needs. */
const SETTLE_MS = 45_000;
/**
 * The app keeps a turn for a quarter of an hour, and V8 its garbage for as long as it likes. So a first signal sets the
 * app's clock past that time, and a second one sets it right, collects and notes what is left. It is plain text, since
 * Node's type stripper, once loaded, would stay in the measured memory.
 */
const AGEING = `
  import { setFlagsFromString } from 'node:v8';
  import { runInNewContext } from 'node:vm';
  import { writeFileSync } from 'node:fs';
  const { now } = Date;
  let ahead = 0;
  Date.now = () => now() + ahead;
  process.on('SIGUSR2', () => {
    ahead = ahead ? 0 : 16 * 60_000;
    if (ahead) return;
    setFlagsFromString('--expose-gc');
    runInNewContext('gc')();
    writeFileSync(process.env.LIVE_HEAP, String(process.memoryUsage().heapUsed));
  });`;
const liveHeapFile = () => join(homedir(), 'live-heap');
/** Of the day's 1,000 turns, 50 tasks and 20 openings. */
const TENTH = { turns: 100, tasks: 5, openings: 2 };

interface Held {
  heapMegabytes: number;
  megabytes: number;
  openFiles: number;
  processes: number;
}

export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => {
    const [folder] = await equipHome(standIn);
    const ageing = `--import=data:text/javascript,${encodeURIComponent(AGEING)}`;
    const app = launchEquipped({ NODE_OPTIONS: ageing, LIVE_HEAP: liveHeapFile() });
    try {
      await app.started();
      const bare = await bareNodeAfterOneRequest();
      await sleep(SETTLE_MS);
      const atRest = residentMegabytes(app.process.pid!);
      const reference = { name: 'bare Node after one HTTPS request', value: residentMegabytes(bare.pid) };
      bare.kill();
      const workTenths = (count: number) => repeat(count, () => workTenth(app, folder!));
      await workTenths(1);
      const early = await heldBy(app, folder!);
      await workTenths(9);
      return [
        {
          name: 'resident memory with the preview on, a phone and a role',
          unit: 'MB',
          value: atRest,
          reference,
          aim: { times: 2 },
        },
        ...comparison(await heldBy(app, folder!), early),
      ];
    } finally {
      await app.stop();
    }
  });
}

async function workTenth(app: LaunchedApp, cwd: string): Promise<void> {
  await repeat(TENTH.turns, async () => {
    const problem = await takeTurn(cwd);
    if (problem) throw new Error(problem);
  });
  const manager = await openManager(app);
  await repeat(TENTH.tasks, () => runTask(manager, cwd, 'say: Done.'));
  await repeat(TENTH.openings, () => openAndCloseManager(app));
}

function takeTurn(cwd: string): Promise<string | undefined> {
  const turn = { host: 'claude-code', session_id: 'bench', turn_id: randomUUID(), task: 'Why twice?', cwd };
  return deliverContext(turn, () => {});
}

async function heldBy({ process: app }: LaunchedApp, cwd: string): Promise<Held> {
  const { pid } = app;
  await sleep(SETTLE_MS);
  app.kill('SIGUSR2');
  // A new turn lets go of the old ones. It may fail, since this process's clock is another.
  await takeTurn(cwd);
  app.kill('SIGUSR2');
  await sleep(SETTLE_MS);
  const listed = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' });
  const parents = listed
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  const family = new Set([pid]);
  for (const member of family) for (const [child, parent] of parents) if (parent === member) family.add(child);
  return {
    heapMegabytes: Number(readFileSync(liveHeapFile(), 'utf8')) / 2 ** 20,
    megabytes: residentMegabytes(pid!),
    openFiles: readdirSync(`/proc/${pid}/fd`).length,
    processes: family.size,
  };
}

function comparison(late: Held, early: Held): Figure[] {
  const after = 'after 1,000 turns, 50 tasks and 20 openings';
  const figure = (name: string, unit: 'MB' | 'files' | 'processes', held: keyof Held, times: number): Figure => ({
    name: `${name} ${after}`,
    unit,
    value: late[held],
    reference: { name: 'after the first tenth', value: early[held] },
    aim: { times },
  });
  return [
    figure('live heap', 'MB', 'heapMegabytes', 1.05),
    // The allocators take some 500 turns to find their size, and stay there.
    figure('resident memory', 'MB', 'megabytes', 1.2),
    figure('open files', 'files', 'openFiles', 1),
    figure('processes', 'processes', 'processes', 1),
  ];
}
