import type {
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationLocations,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import type { BackgroundService } from './background-service.ts';

/** The one thing that changes anything in the coding agents. It does one thing at a time, in the order asked. */
export interface IntegrationManagerService {
  /** One record for each agent, always in the same order. They are the caller's to change. */
  inspectAll(): Promise<IntegrationInspection[]>;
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

/** The service's plugins in the coding agents. */
export interface IntegrationServices {
  manager: {
    /** What the last inspection found; empty before the first. */
    lastInspection(): readonly IntegrationInspection[];
    /** Waits until no inspection or plan is under way. */
    stop(): Promise<void>;
    /** Releases what was staged for plans that were previewed and never applied. Works after `stop`. */
    discardPendingPlans(): Promise<void>;
  };
  autoUpdates: BackgroundService & {
    /** Nothing before `start` and while stopping. */
    updateOwnership(): DaemonStatus['update_ownership'];
  };
}
