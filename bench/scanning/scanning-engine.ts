/** The engine as a child process that links, scans and uploads each folder that it is sent, and then watches it. */
import { setTimeout as sleep } from 'node:timers/promises';
import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { WORKER } from './measured-run.ts';

/** Long enough for the watching thread to have gone through the folder. */
const START_OF_WATCHING_MS = 2000;

const localSources = { workerPath: WORKER, systemIdleSeconds: () => 0, onBatteryPower: () => false };
const started = await Engine.start({ notifySink: () => {}, localSources }, modules);
if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
const { coordinator } = started.engine.services.sources;

process.on('message', async (folder: string) => {
  const { planId } = await coordinator.discover(folder);
  const { sources } = await coordinator.confirmLink({
    planId,
    accountId: demo.accountId,
    projectId: demo.projects[0].id,
  });
  const { sourceId } = sources[0]!;
  let status = await coordinator.scan(sourceId);
  for (; status.phase !== 'completed'; status = coordinator.status(sourceId)[0]!) {
    if (status.error) throw new Error(status.error);
    await sleep(50);
  }
  await sleep(START_OF_WATCHING_MS);
  await coordinator.disconnect(sourceId);
  process.send!('done');
});
process.on('disconnect', () => process.exit());
process.send!('ready');
