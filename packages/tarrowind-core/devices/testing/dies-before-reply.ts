/** An engine in the current home that runs the first task a peer starts, and is killed before it can reply. Takes its vault's entries. */
import { setTimeout as sleep } from 'node:timers/promises';
import { isUnderWay } from '../../agent/service/run/run.ts';
import { buildAgentServices } from '../../agent/service/services.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';
import { buildWorkspaceServices } from '../../context/services.ts';
import { Engine } from '../../control-room/engine.ts';
import { amongStandIns } from '../../control-room/testing/recording-modules.ts';
import { buildDeviceServices } from '../services.ts';

const started = await Engine.start(
  {
    // Notifications go nowhere while this process runs.
    notifySink: () => {},
    enableNativeAgent: true,
    enableEncryptedDevices: true,
    disableBackgroundUpdates: true,
    remoteControlSecrets: memoryVault(new Map(JSON.parse(process.argv[2]!))),
  },
  amongStandIns({ workspaces: buildWorkspaceServices, agent: buildAgentServices, devices: buildDeviceServices }),
);
if (started.kind !== 'running') throw new Error('Another engine runs in this home.');

const { handlers } = await started.engine.services.agent!.load();
/**
 * The original handler is taken out before its entry is replaced, since the wrapper still has to
 * call it.
 */
const start = handlers['agent.local.start'];
handlers['agent.local.start'] = async (request) => {
  const reply = await start(request);
  const run = { cwd: (request as { cwd: string }).cwd, runId: reply.runId };
  // The run is over before the kill, so its end has been reached while the peer still waits for an
  // answer.
  while (isUnderWay(await handlers['agent.status'](run))) await sleep(20);
  // SIGKILL can't be caught, so no exit handler or clean-up runs.
  process.kill(process.pid, 'SIGKILL');
  return reply;
};
// Ends this process if the parent goes away first, since the IPC channel closes with it.
process.on('disconnect', () => process.exit());
// `send` exists only in a process that was started with an IPC channel.
process.send!('ready');
