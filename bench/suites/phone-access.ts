/** What phone access costs while nobody uses it: with no folder allowed, and with one. */
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { setTimeout as sleep } from 'node:timers/promises';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import type { Figure } from '../figure.ts';
import { type AgentScene, withAgent } from '../with-agent.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * costOf waits POLLS times this span, so each of its three calls in offAndOn takes a little over 5
 * × 2 s = 10 s.
 */
const POLL_MS = 2000;
const POLLS = 5;

export function measure(): Promise<Figure[]> {
  return withStandIn((standIn) => withAgent(standIn, offAndOn, { modules: { devices: modules.devices! } }));
}

async function offAndOn(scene: AgentScene): Promise<Figure[]> {
  const { engine, cwd } = scene;
  await engine.services.workspaces.registry.resolveWorkspace(cwd);
  // The order matters: the folder stays switched on after the second measurement, so the idle cost
  // without a folder can only be taken first, and the idle cost with one only last.
  const off = await costOf(scene, async () => {});
  const switchingOn = await costOf(scene, () => engine.remoteControl.setRemoteControlWorkspace(cwd, true));
  const on = await costOf(scene, async () => {});
  // Most aims here are zero, which a feature that never started would also reach. These two counts
  // prove that it ran.
  if (switchingOn.processes === 0 || on.polls === 0) throw new Error('Phone access did not come on.');

  const none = (name: string, unit: 'requests' | 'processes', value: number, once: number): Figure => ({
    name,
    unit,
    value,
    reference: { name: 'when a folder is switched on', value: once },
    aim: { times: 0 },
  });
  // The expected number of polls is worked out from the time really spent: 10,050 ms gives
  // floor(5.025) + 1 = 6, the extra one being a tick at the very start.
  return [
    none('requests with no folder allowed', 'requests', off.requests, switchingOn.requests),
    none('processes started with no folder allowed', 'processes', off.processes, switchingOn.processes),
    none('writes while idle with a folder allowed', 'requests', on.writes, switchingOn.writes),
    {
      name: 'polls while idle with a folder allowed',
      unit: 'requests',
      value: on.polls,
      reference: { name: 'one in 2 s', value: Math.floor(on.ms / POLL_MS) + 1 },
      aim: { times: 1 },
    },
  ];
}

/** Of the deed, and of the ticks of the worker's own timer that follow it. */
async function costOf({ standIn }: AgentScene, deed: () => Promise<unknown>) {
  const cost = { processes: 0, writes: 0 };
  const started = () => void cost.processes++;
  const began = performance.now();
  // Earlier requests go before the counting starts, so each call reports only its own.
  await standIn.clearRequests();
  subscribe('child_process', started);
  watchEffects(() => void cost.writes++);
  await deed();
  await sleep(POLLS * POLL_MS);
  watchEffects();
  unsubscribe('child_process', started);
  const requests = await standIn.requests({ path: '/agent-control/*' });
  const polls = requests.filter(({ path }) => path.endsWith('/worker')).length;
  return { ...cost, requests: requests.length, polls, ms: performance.now() - began };
}
