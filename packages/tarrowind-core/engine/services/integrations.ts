import type {
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationLocations,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateCheckReport,
  AutoUpdateHostState,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import type { BackgroundService } from './background-service.ts';

/** The one thing that changes anything in the coding agents. It does one thing at a time, in the order asked. */
export interface IntegrationManagerService {
  /**
   * One record for each agent, always in the same order. They are the caller's to change. `quietly`, an agent's program
   * is started only if its last answer may no longer hold.
   */
  inspectAll(how?: { quietly: boolean }): Promise<IntegrationInspection[]>;
  /** A refusal is a blocked plan. A ready one must end in `applyPlan` or `discardPlan`, given that very object. */
  prepareInstallPlan(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  prepareUpdatePlan(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  /** An update that nobody previews: it is blocked where it would install or migrate. */
  prepareMaintenanceUpdatePlan(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  prepareRepairPlan(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  prepareUninstallPlan(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  /** Once for a plan. Fails when it may not begin; a step that fails is a result. */
  applyPlan(plan: IntegrationPlan): Promise<IntegrationApplyResult>;
  /** Waits for nothing else, and works after `stop`. */
  discardPlan(plan: IntegrationPlan): Promise<void>;
  getExecutableOverrides(): Promise<IntegrationLocations>;
  /** Null forgets the choice. Nothing is saved. */
  setExecutableOverride(hostId: IntegrationHostId, path: string | null): Promise<void>;
  /** Writes the choices to their file, from which the next start reads them. */
  saveLocations(): Promise<void>;
  /** These two ask the service each time. */
  publishedNativeVersion(hostId: 'claude-code' | 'codex'): Promise<string>;
  publishedIntegrationCatalog(): Promise<{ artifacts: readonly { host: string; version: string; sha256: string }[] }>;
  /** Refuses to apply any more plans, and waits until no inspection or plan is under way. */
  stop(): Promise<void>;
}

/** Updates the plugin by itself in each agent for which the user has switched that on. */
export interface PluginAutoUpdates extends BackgroundService {
  /** Nothing before `start` and while stopping. */
  updateOwnership(): DaemonStatus['update_ownership'];
  getState(): Promise<PluginAutoUpdateState>;
  /** A host that is switched on is checked in a moment. */
  setHostEnabled(hostId: IntegrationHostId, enabled: boolean): Promise<PluginAutoUpdateState>;
  /** Switches the host off and forgets its history. */
  prepareHostRemoval(hostId: IntegrationHostId): Promise<PluginAutoUpdateState>;
  /** After a removal that came to nothing: gives the host back what it had before. */
  undoHostRemoval(hostId: IntegrationHostId, before: AutoUpdateHostState): Promise<void>;
  /** Checks the one host, or all, whether due or not. */
  checkNow(hostId?: IntegrationHostId): Promise<AutoUpdateCheckReport>;
  recordManualUpdateSuccess(hostId: IntegrationHostId): Promise<void>;
}

/** The service's plugins in the coding agents. */
export interface IntegrationServices {
  manager: IntegrationManagerService;
  autoUpdates: PluginAutoUpdates;
}
