/*
 * Supplies engine modules that do no real work, for tests that need only some of them to be real.
 * Each service is a proxy: members given as fixed are returned as they are, and any other reads as
 * an async function that notes its call. The notes of all services go into one shared list, which
 * shows the order of calls across them.
 */
import type { EngineModules } from '../modules.ts';

/**
 * A stand-in for every module, whose services only note their calls as "<service>.<operation>".
 * `effects` adds what a call does, such as failing or waiting.
 */
export function recordingModules(effects: Record<string, () => unknown> = {}) {
  const calls: string[] = [];
  const service = <Service>(name: string, fixed: object = {}) =>
    new Proxy(fixed, {
      // Even "then" reads as a recorded function, so a service must not itself be awaited: that
      // promise would never settle.
      get: (_, member: string) =>
        Reflect.get(fixed, member) ??
        (async () => {
          // Noted before the effect runs, so a call that is made to fail or wait is in the list
          // too.
          calls.push(`${name}.${member}`);
          return effects[`${name}.${member}`]?.() ?? {};
        }),
    }) as Service;
  const family = (prefix: string) => ({ prefix, describeFailure: () => ({ reply: { error: 'withheld' } }) });
  const fail = () => Promise.reject(new Error('/home/robin/secret'));

  const modules: EngineModules = {
    workspaces: () =>
      service('workspaces', {
        registry: service('registry', { list: () => [] }),
        sync: service('sync', { status: () => ({ mode: 'off' }) }),
        resolver: service('resolver'),
      }),
    integrations: () => ({
      manager: service('manager', { inspectAll: async () => [{ hostId: 'codex', vextalVersion: '1.2.3' }] }),
      autoUpdates: service('autoUpdates', { updateOwnership: () => ({ codex: 'tarrowind' }) }),
    }),
    memory: ({ features }) => ({
      watcher: service('watcher'),
      ferylCoordinator: features.memorySync ? service('memorySync') : undefined,
    }),
    sources: () => ({ coordinator: service('sources') }),
    agent: () => service('agent', { methods: { 'agent.status': fail, 'status.get': fail }, family: family('agent.') }),
    devices: ({ features }) => ({
      paired: features.encryptedDevices
        ? service('paired', { methods: {}, family: family('nativeDevices.') })
        : undefined,
      remoteControl: features.remoteControl ? service('remoteControl') : undefined,
    }),
  };
  return { modules, calls };
}

/** For an engine on which only the given modules have to be real. */
export function amongStandIns(real: Partial<EngineModules>): EngineModules {
  // The given modules are spread last and so win. The list of calls is dropped here; a test that
  // needs it uses recordingModules directly.
  return { ...recordingModules().modules, ...real };
}
