/** A prompt's wait for its context while a scan, a memory pass and a task all run, beside the same app at rest. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  LocalSourceLinkResult,
  LocalSourcePlan,
  LocalSourceScanStatus,
} from '@tarrowind/shared/app-records/local-sources.ts';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Page } from 'playwright-core';
import type { Figure } from '../figure.ts';
import { percentile } from '../measuring/samples.ts';
import { fiveAgents } from '../memory-sync/crowded-home.ts';
import { goFile } from '../scanning/corpus.ts';
import { bridge, equipHome, launchEquipped, openManager, runTask } from '../whole-app/equipped-app.ts';
import { withStandIn } from '../with-stand-in.ts';

/** The stand-in answers at this pace also while it takes in a scan, as a service of many computers does. */
const SERVICE_MS = 15;
/** An agent's hook is a new process for each prompt, which ends before it collects any garbage. */
const COLLECT_BETWEEN = ['--expose-gc', '--min-semi-space-size=128', '--max-semi-space-size=128'];
const STEPS = [
  'say: I look.',
  'run: echo looked',
  'write: notes.txt = Looked',
  'tool: vextal_search {"query":"webhook"}',
];
/** Some ten seconds of work. */
const TASK = `${STEPS.join('\n')}\nwait: 0.2\n`.repeat(40);
const MEMORY_ITEMS = 100;
/** A scan takes seconds then, so that its start does not outweigh it. */
const SCANNED_FILES = 20_000;
const POLL_MS = 500;

export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => {
    await standIn.switches({ hotDelayMs: SERVICE_MS });
    const [shop, till] = (await equipHome(standIn)) as [string, string];
    await fill(standIn, shop, till);
    const app = launchEquipped();
    const prompts = fork(join(import.meta.dirname, '..', 'whole-app', 'prompt-turns.ts'), {
      execArgv: COLLECT_BETWEEN,
    });
    try {
      const manager = await openManager(app);
      const source = await addSource(manager, standIn, till);
      // The first pass uploads everything, and a task refuses to start while its project's documents change.
      await passOverMemory(manager);
      await turnsIn(shop, prompts);
      const atRest = await turnsIn(shop, prompts);

      const end = keepDoing([
        () => scan(manager, source),
        () => passOverMemory(manager),
        () => runTask(manager, shop, TASK),
      ]);
      const meanwhile = await turnsIn(shop, prompts);
      await end();
      return [
        ['half of the turns', 0.5],
        ['99 in 100 turns', 0.99],
      ].map(([which, share]) => ({
        name: `${which} beside a scan, a memory pass and a task`,
        unit: 'ms',
        value: percentile(meanwhile, share as number),
        reference: { name: 'at rest', value: percentile(atRest, share as number) },
        aim: { times: 2 },
      }));
    } finally {
      prompts.kill();
      await app.stop();
    }
  });
}

/** Memories, plans and skills of five agents to fold and sync, and code to scan. */
async function fill(standIn: StandInControl, shop: string, till: string): Promise<void> {
  const [project] = await standIn.read('projects', { name: 'shop' });
  const feryl = { enrolled: true, active: true, project_id: project!.id };
  await standIn.update('accounts', standIn.demo.accountId, { feryl });
  fiveAgents(MEMORY_ITEMS)({ home: homedir(), root: shop });
  writeFiles(till, Object.fromEntries(Array.from({ length: SCANNED_FILES }, (_, index) => goFile(index))));
}

async function addSource(manager: Page, standIn: StandInControl, folder: string): Promise<string> {
  const [project] = await standIn.read('projects', { name: 'till' });
  const { planId } = await bridge<LocalSourcePlan>(manager, 'discoverLocalSources', folder);
  const link = { planId, accountId: standIn.demo.accountId, projectId: project!.id };
  const { sources } = await bridge<LocalSourceLinkResult>(manager, 'confirmLocalSources', link);
  return sources[0]!.sourceId;
}

async function scan(manager: Page, source: string): Promise<void> {
  await bridge(manager, 'scanLocalSource', source);
  for (;;) {
    const [status] = await bridge<LocalSourceScanStatus[]>(manager, 'getLocalSourceStatus', source);
    if (status?.error) throw new Error(`The scan failed: ${status.error}`);
    if (status?.finishedAt) return;
    await sleep(POLL_MS);
  }
}

async function passOverMemory(manager: Page): Promise<void> {
  const report = await bridge<FerylSyncReport | null>(manager, 'feryl.syncNow');
  if (!report?.ok) throw new Error(`The memory pass failed: ${JSON.stringify(report?.errors)}`);
}

/** Does each over and over, until `end`. */
function keepDoing(work: (() => Promise<void>)[]): () => Promise<void> {
  let ended = false;
  const loops = work.map(async (once) => {
    while (!ended) await once();
  });
  return async () => {
    ended = true;
    await Promise.all(loops);
  };
}

/** The milliseconds of each of many prompts in the folder. */
async function turnsIn(cwd: string, prompts: ChildProcess): Promise<number[]> {
  const answer = Promise.race([once(prompts, 'message'), once(prompts, 'exit')]);
  prompts.send(cwd);
  const [times] = await answer;
  if (!Array.isArray(times)) throw new Error('A prompt got no context.');
  return times;
}
