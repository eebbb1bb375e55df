import type {
  IntegrationAction,
  IntegrationHostId,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { toldOf } from '../failures.ts';
import { minimumNodeMajor } from '../hosts/host-table.ts';
import { type IssuedPlan, issuePlan } from './prepared-plan.ts';

const NODE_DOWNLOAD_URL = 'https://nodejs.org/en/download';

/** The code tells the windows which remedy to offer; null is for a refusal that has none. */
export function issueBlockedPlan(
  hostId: IntegrationHostId,
  action: IntegrationAction,
  refusal: Failure,
  blockedCode: NonNullable<IntegrationPlan['blockedCode']> | null = 'INSPECTION_REQUIRED',
): IssuedPlan {
  const { plan } = issuePlan({
    hostId,
    action,
    status: 'blocked',
    steps: [],
    restartRequired: false,
    blockedReason: refusal.message,
    sentence: toldOf(refusal),
    ...(blockedCode && { blockedCode }),
    ...(blockedCode === 'NODE_REQUIRED' && {
      prerequisite: {
        id: 'node',
        state: 'missing-or-incompatible',
        minimumMajor: minimumNodeMajor[hostId],
        installerUrl: NODE_DOWNLOAD_URL,
      },
    }),
  });
  return { plan, refusal };
}

/** The user is offered a repair only of a plugin that is switched off. */
export function refuseRepair(hostId: IntegrationHostId): IssuedPlan {
  const reason = 'Tarrowind repair is currently limited to Tarrowind-managed native Cursor plugins.';
  return issueBlockedPlan(hostId, 'repair', new Failure(agentFailures[hostId].turnedOff, reason), null);
}
