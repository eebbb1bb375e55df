import { randomUUID } from 'node:crypto';
import type { IntegrationApplyResult, IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { freezeIntegrationPlan } from './plan.ts';

/** What a preparation captured for a ready plan, and the way to carry that plan out. */
export interface PreparedPlan {
  /** Whether the steps are exactly those that follow from what was captured. Nothing runs unless they are. */
  matchesAllowlist(plan: IntegrationPlan): boolean;
  /** Fails if a check refuses before the first step; a step that fails is a result. */
  apply(plan: IntegrationPlan): Promise<IntegrationApplyResult>;
  /** Releases what was staged. Called once: in place of `apply`, or after it however it ended. */
  discard(): Promise<void>;
}

export interface IssuedPlan {
  plan: IntegrationPlan;
  /** Absent for a blocked plan. */
  prepared?: PreparedPlan;
  /** Why it is blocked. */
  refusal?: Failure;
}

/** Gives a plan its id and freezes it. */
export function issuePlan(draft: Omit<IntegrationPlan, 'id'>, prepared?: PreparedPlan): IssuedPlan {
  return { plan: freezeIntegrationPlan({ id: randomUUID(), ...draft }), ...(prepared && { prepared }) };
}
