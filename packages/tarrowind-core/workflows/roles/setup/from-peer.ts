import {
  PersonaChoices,
  type RoleApprovalState,
  RoleReview,
  type WorkflowSetupAction,
} from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { assertPeer, type RoleSession } from '../sessions.ts';
import { personaChoices } from './personas.ts';
import type { RoleReviews } from './reviews.ts';

/** What a paired device may do before it approves. It sets up only roles that work for itself. */
export function reviewForPeer(
  reviews: RoleReviews,
  session: RoleSession,
  action: Exclude<WorkflowSetupAction, { action: 'approve' }>,
  controller: DeviceIdentity,
  log: Logger,
): Promise<PersonaChoices | RoleReview | RoleApprovalState> {
  const checked = between(async () => {
    await session.authorize();
    await assertPeer(session, controller);
  });
  return checked(async () => {
    if (action.action === 'inspect') return reviews.inspect(session, action, controller);
    if (action.action === 'prepare')
      return RoleReview.parse(
        await reviews.prepare(session, { ...action, peerDeviceId: controller.deviceId }, controller),
      );
    // A check's name may be longer than peers can read: that costs them one persona, not the list.
    const { personas } = await personaChoices(session, log);
    return { personas: personas.filter((persona) => PersonaChoices.safeParse({ personas: [persona] }).success) };
  });
}
