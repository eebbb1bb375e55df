/*
 * Gives the engine its access to the paired devices and loads the service behind it on demand.
 * Requests from the control socket and ticks go through `load`, which keeps one promise, so they
 * share one service. Invalidating and shutting down never start a load. `RememberedRoots` is built
 * at once, because a tick asks it whether loading is needed.
 */
import { toDeviceRefusal } from '@tarrowind/shared/agent/device-refusal.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { LocalAgentServices } from '../agent/service/services.ts';
import type { MethodFamily } from '../engine/control-socket/server.ts';
import type { EngineCore } from '../engine/core.ts';
import { includedRuntime } from '../engine/start-options.ts';
import type { RelayPauses } from './device-service/relay-tick.ts';
import { RememberedRoots } from './device-service/remembered-roots.ts';
import type { MakeWorkflowRoles } from './device-service/workflow-roles.ts';
import type { NativeDeviceService } from './native-device-service.ts';
import { deviceOperations } from './requests/request-names.ts';

export interface PairedDeviceSettings {
  loadRoles?: () => Promise<MakeWorkflowRoles>;
  now?: () => number;
  relayPauses?: RelayPauses;
}

const family: MethodFamily = {
  prefix: 'nativeDevices.',
  // The caller gets the message and the code, the log only the code.
  describeFailure(failure) {
    const { message, code } = toDeviceRefusal(failure);
    return { reply: { error: message, code }, logDetail: code };
  },
};

/** The service is loaded at its first request, or at the first tick that has a folder to poll for. */
export function buildPairedDevices(
  core: EngineCore,
  agent: LocalAgentServices | undefined,
  settings: PairedDeviceSettings,
) {
  const directory = userConfigPath('native-devices');
  const roots = new RememberedRoots(directory);
  let service: NativeDeviceService | undefined;
  let loading: Promise<NativeDeviceService> | undefined;
  let stopped = false;

  const create = async () => {
    const [{ NativeDeviceService }, makeRoles, localAgent] = await Promise.all([
      import('./native-device-service.ts'),
      settings.loadRoles?.(),
      agent?.load(),
    ]);
    service = new NativeDeviceService({
      log: core.log,
      directory,
      roots,
      vault: core.options.remoteControlSecrets,
      identity: core.nativeIdentity,
      now: settings.now ?? (() => Date.now()),
      agent: localAgent,
      makeRoles,
      checkRuntime: () => includedRuntime(core.options, 'Included check runtime unavailable.'),
      relayPauses: settings.relayPauses,
    });
    return service;
  };
  const load = async () => {
    // After shutdown no first load can begin, but one that began earlier is still handed out.
    if (stopped && !loading) throw new Error('Encrypted devices are unavailable');
    // Assigned before anything is awaited, so requests that arrive together get the same promise.
    loading ??= create();
    return loading;
  };

  return {
    load,
    family,
    /** The "nativeDevices." methods of the control socket. */
    methods: Object.fromEntries(
      deviceOperations.map((name) => [
        `nativeDevices.${name}`,
        async (body: unknown) => (await load()).handlers[name](body),
      ]),
    ),
    async tick() {
      // Holds for a loaded service too: without a remembered folder neither the relay nor the
      // roles get a tick.
      if (!stopped && (await roots.roots()).length > 0) await (await load()).tick();
    },
    invalidateSession: () => service?.invalidateSession(),
    async shutdown() {
      // Set before the await, so that no load can begin from here on. One already under way is
      // awaited and then shut down; without one there is nothing to do.
      stopped = true;
      await (await loading)?.shutdown();
    },
  };
}
