import type { IntegrationAction, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { IssuedPlan } from './prepared-plan.ts';

/** All that differs between the agents. The manager calls a driver from within its queue only. */
export interface HostDriver {
  /**
   * Settles what an earlier run left unfinished, finds the agent (`findAgent`) and reads its plugin's state. A problem
   * of the agent is a text in the record, never a failure.
   */
  inspect(): Promise<IntegrationInspection>;
  /** A refusal is a blocked plan, never a failure. `maintenance` marks an update that nobody will preview. */
  prepare(action: IntegrationAction, maintenance: boolean): Promise<IssuedPlan>;
}
