import type { IntegrationLocations } from '@tarrowind/shared/app-records/integrations.ts';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { NoticeSink } from '@tarrowind/shared/logging/notifier.ts';

/** The state of the Node that the app carries for the agents' plugins. */
export type ManagedRuntimeStatus =
  | { state: 'ready'; executable: string; version: string }
  | { state: 'repair-required' | 'unsupported-platform'; message: Sentence };

/** What the shell hands the engine. All is optional, so that a script can start the engine by itself. */
export interface EngineStartOptions {
  logger?: Logger;
  /** The version with which this instance meets one that is already running; the build's unless given. */
  version?: string;
  /** Whether an instance that keeps running in place of this one is asked to show its window. */
  requestIncumbentOpen?: boolean;
  notifySink?: NoticeSink;
  /** Called after a request over the control socket has stopped the engine. Without it the process ends. */
  onShutdownRequest?(reason: string): void;
  /** Another start of the app asks this one to show its window. */
  onOpenRequest?(): void;

  enableNativeAgent?: boolean;
  enableEncryptedDevices?: boolean;
  disableBackgroundUpdates?: boolean;
  remoteControlSecrets?: SecretVault;

  // The rest is for the modules, which find it in `EngineCore.options`.
  integrationLocationsPath?: string;
  integrationExecutableOverrides?: IntegrationLocations;
  integrationDiscoveryHome?: string;
  managedRuntime?(): Promise<ManagedRuntimeStatus>;
  managedCatalogBase?: string;
  localSources?: { workerPath: string; systemIdleSeconds(): number; onBatteryPower(): boolean };
  /** An automatic update has changed the plugin in a coding agent. */
  onPluginsUpdated?(): void;
  onNativeMemoryState?(state: NativeMemoryState): void;
  onFerylReport?(report: FerylSyncReport): void;
}

/** Which of the services that can be switched off are to run. */
export interface EngineFeatures {
  nativeAgent: boolean;
  encryptedDevices: boolean;
  pluginAutoUpdates: boolean;
  remoteControl: boolean;
  memorySync: boolean;
}

export function enabledFeatures(options: EngineStartOptions, env: NodeJS.ProcessEnv): EngineFeatures {
  return {
    nativeAgent: options.enableNativeAgent ?? env.VEXTAL_NATIVE_AGENT_LOCAL === '1',
    encryptedDevices: options.enableEncryptedDevices ?? env.VEXTAL_NATIVE_ENCRYPTED_DEVICES === '1',
    pluginAutoUpdates: !options.disableBackgroundUpdates,
    remoteControl: options.remoteControlSecrets !== undefined && !options.disableBackgroundUpdates,
    memorySync: env.VEXTAL_FERYL_SYNC !== '0',
  };
}

/** The program of the included runtime, or the given refusal while it is not ready. */
export async function includedRuntime({ managedRuntime }: EngineStartOptions, otherwise: string): Promise<string> {
  const runtime = await managedRuntime?.();
  if (runtime?.state !== 'ready') throw new Error(otherwise);
  return runtime.executable;
}
