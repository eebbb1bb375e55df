/** The engine as the app starts it, signed in, with a linked folder that nobody uses, for hours of a fast clock. */
import { subscribe } from 'node:diagnostics_channel';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { IntegrationManager } from '@tarrowind/core/integrations/integration-manager.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Figure } from '../figure.ts';
import { speedUpClock } from '../measuring/fast-clock.ts';
import { withStandIn } from '../with-stand-in.ts';

const SPEED = 300;
const HOUR_MS = 3_600_000;
const TRAY_INVENTORY_MS = 300_000;

/** The periods that the services are meant to keep, in seconds. */
const PERIODS = {
  'heartbeat of the change feed': 25,
  'watch for a wake': 30,
  'contract pass': 30,
  'sync tick': 60,
  'queue of notes': 300,
  'pruning of runs': 300,
  'unread updates': 900,
  'token refresh': 3300,
};
/** Around a refresh the token is looked at every five seconds, for half a minute at most. */
const CHECKS_AROUND_A_REFRESH = 7;

export async function measure(): Promise<Figure[]> {
  const processes = await processesForTheTray();
  return [...(await withStandIn(idleHour)), processes];
}

/** The agents' programs keep their own pace, so here only the date moves on. */
async function processesForTheTray(): Promise<Figure> {
  const { now } = Date;
  let started = 0;
  subscribe('child_process', () => started++);
  const manager = new IntegrationManager({
    env: withStandInAgents(process.env),
    executableOverrides: {},
  });
  await manager.inspectAll();
  const atOnce = started;
  for (let passed = TRAY_INVENTORY_MS; passed <= HOUR_MS; passed += TRAY_INVENTORY_MS) {
    Date.now = () => now() + passed;
    await manager.inspectAll({ quietly: true });
  }
  Date.now = now;
  return {
    name: "agents' programs started in an idle hour",
    unit: 'processes',
    value: started - atOnce,
    reference: { name: 'in one inspection', value: atOnce },
    aim: { times: 1 },
  };
}

async function idleHour({ demo }: StandInControl): Promise<Figure[]> {
  const shop = join(homedir(), 'shop');
  await mkdir(shop);

  const timers = speedUpClock(SPEED);
  const started = await Engine.start({ remoteControlSecrets: memoryVault() }, modules);
  if (started.kind !== 'running') throw new Error('Another engine runs in the temporary home.');
  await started.engine.links.linkWorkspace(shop, demo.accountId, demo.projects[0].id);

  // The first hours load and compile what the later ones only run.
  await sleep((2 * HOUR_MS) / SPEED);
  const heapBefore = collectedHeapMb();
  timers.fired = 0;
  await sleep(HOUR_MS / SPEED);
  const wakes = timers.fired;
  const heapAfter = collectedHeapMb();

  await started.engine.stop();
  const asked = Object.values(PERIODS).reduce((sum, s) => sum + Math.ceil(3600 / s), CHECKS_AROUND_A_REFRESH);
  return [
    {
      name: 'timers fired in an idle hour',
      unit: 'wakes',
      value: wakes,
      reference: { name: 'what the periods ask', value: asked },
      aim: { times: 1 },
    },
    {
      name: 'heap after an idle hour',
      unit: 'MB',
      value: heapAfter,
      reference: { name: 'before it', value: heapBefore },
      aim: { times: 1.01 },
    },
  ];
}

function collectedHeapMb(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc()');
  return process.memoryUsage().heapUsed / 2 ** 20;
}
