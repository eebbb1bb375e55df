import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import type { BackgroundService } from './background-service.ts';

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
