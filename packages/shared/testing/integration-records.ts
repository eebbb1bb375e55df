import { randomUUID } from 'node:crypto';
import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '../app-records/integrations.ts';

/** An agent that was found, with version 1.0.0 of the plugin in good order. */
export function inspectionOf(
  hostId: IntegrationHostId,
  changes: Partial<IntegrationInspection> = {},
): IntegrationInspection {
  return {
    hostId,
    displayName: hostId,
    executable: `/usr/bin/${hostId}`,
    detected: true,
    cliAvailable: true,
    authentication: 'unknown',
    hostVersion: '2.0.0',
    vextalInstalled: true,
    vextalVersion: '1.0.0',
    vextalEnabled: true,
    marketplaceConfigured: null,
    marketplaceSource: null,
    ...changes,
  };
}

export const NOT_INSTALLED = { vextalInstalled: false, vextalVersion: null, vextalEnabled: null } as const;
export const NOT_DETECTED = { ...NOT_INSTALLED, detected: false, vextalInstalled: null } as const;

/** A ready plan. */
export function planOf(
  hostId: IntegrationHostId,
  action: IntegrationAction,
  changes: Partial<IntegrationPlan> = {},
): IntegrationPlan {
  return { id: randomUUID(), hostId, action, status: 'ready', steps: [], restartRequired: true, ...changes };
}

/** A success. */
export function resultOf(
  { id: planId, hostId, action }: IntegrationPlan,
  changes: Partial<IntegrationApplyResult> = {},
): IntegrationApplyResult {
  return { planId, hostId, action, ok: true, status: 'succeeded', stepResults: [], ...changes };
}
