/** Which features each of the service's plans includes. A plan has all that the one before it has. */
import type { AccountPlan } from '../documents/vocabularies.ts';

const FREE = ['thoughts.personal'] as const;
const PRO = [
  ...FREE,
  'thoughts.maps',
  'coordination.work_ledger',
  'coordination.handoffs',
  'coordination.collision',
  'coordination.workstreams',
  'coordination.fleet_dashboard',
  'roles',
  'connectors',
  'multi_repo',
  'governance.audit_replay',
  'governance.data_control',
] as const;
const TEAM = [...PRO, 'coordination.shared_people', 'governance.audit_export'] as const;
const ENTERPRISE = [...TEAM, 'governance.sso_rbac', 'governance.compliance', 'governance.byoc'] as const;

export type PlanFeature = (typeof ENTERPRISE)[number];

export const PLAN_FEATURES: Readonly<Record<AccountPlan, ReadonlySet<PlanFeature>>> = {
  free: new Set(FREE),
  starter: new Set(FREE),
  pro: new Set(PRO),
  team: new Set(TEAM),
  enterprise: new Set(ENTERPRISE),
};
