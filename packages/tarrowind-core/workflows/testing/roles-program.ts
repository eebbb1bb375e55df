/** An engine whose roles are at work, in a process of its own, for `spawnEngine`. */
import { buildAgentServices } from '../../agent/service/services.ts';
import type { EngineOrder } from '../../agent/testing/engine-program.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';
import { buildWorkspaceServices } from '../../context/services.ts';
import { Engine } from '../../control-room/engine.ts';
import { amongStandIns } from '../../control-room/testing/recording-modules.ts';
import { buildDeviceServices } from '../../devices/services.ts';
import { loadRoles } from '../load-roles.ts';

/**
 * The order arrives as JSON in the first argument after the script. Its `secrets` are key and
 * value pairs that fill the vault before the engine starts.
 */
const { secrets }: EngineOrder = JSON.parse(process.argv[2]!);
const started = await Engine.start(
  {
    notifySink: () => {},
    enableNativeAgent: true,
    enableEncryptedDevices: true,
    remoteControlSecrets: memoryVault(new Map(secrets)),
  },
  amongStandIns({
    workspaces: buildWorkspaceServices,
    agent: buildAgentServices,
    devices: (core, agent) => buildDeviceServices(core, agent, { loadRoles }),
  }),
);
// Thrown before 'ready' is sent, so the parent never takes this process for a running engine.
if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
// The channel to the parent closes when the parent ends, and this process then goes too instead of
// holding the home.
process.on('disconnect', () => process.exit());
process.send!('ready');
