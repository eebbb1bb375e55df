/*
 * Holds one schema for each device operation and passes the service's replies through it on their
 * way to the devices panel. channels.ts calls checkDeviceReply last, after the request was checked
 * and the service has answered. The type of each reply is derived from its schema, so changing a
 * schema changes what callers may read. Schemas of the workflow operations come from elsewhere,
 * while those for devices, pairing and keys are written out here.
 */
import { int, open, Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { RecipientPolicyState } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { WorkflowChatPage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { z } from 'zod';
import type { DeviceOperation } from '../device-service/request-names.ts';
import { ConfirmationCode, checked, DeviceIdentity, Key, listOf, ShownName, Timestamp } from './fields.ts';
import { PersonaChoices, RoleReview, WorkflowStatus } from './role-replies.ts';

/**
 * For replies that report success only: a false here fails the check.
 */
const True = z.literal(true);

/**
 * `project` may be null but must be present, so a reply that leaves it out is refused.
 */
const RemoteAccess = open({
  enabled: z.boolean(),
  project: open({ id: Uuid, projectId: Uuid, revision: Uuid, name: ShownName, folder: ShownName }).nullable(),
});

/**
 * `satisfies` makes a missing operation a compile error, yet keeps each schema's exact type for
 * DeviceReplies. In `status`, identity and fingerprint are null together or not at all, and a
 * paired device needs both: paired with two nulls is refused, unpaired with two nulls passes.
 */
const REPLIES = {
  workflowRecipient: RecipientPolicyState,
  workflowChat: WorkflowChatPage,
  workflowChoices: PersonaChoices,
  workflowPrepare: RoleReview,
  workflowApprove: WorkflowStatus,
  workflowStatus: WorkflowStatus,
  workflowDisable: WorkflowStatus,
  workflowRetry: WorkflowStatus,
  remoteStatus: RemoteAccess,
  remoteSet: RemoteAccess,
  status: open({ enabled: True, paired: z.boolean(), identity: DeviceIdentity.nullable(), fingerprint: Key.nullable() })
    .refine(({ identity, fingerprint }) => (identity === null) === (fingerprint === null))
    .refine(({ paired, identity }) => !paired || identity !== null),
  list: open({
    devices: listOf(
      DeviceIdentity.extend({
        label: ShownName,
        revoked: z.boolean(),
        trusted: z.boolean(),
        isSelf: z.boolean(),
        fingerprint: Key,
      }),
    ),
  }),
  pairStart: open({
    challengeId: Uuid,
    confirmationCode: ConfirmationCode,
    expiresAt: Timestamp,
    device: DeviceIdentity,
    fingerprint: Key,
  }),
  pairConfirm: open({ paired: True, identity: DeviceIdentity, fingerprint: Key }),
  trust: open({ trusted: True }),
  revoke: open({ revoked: True }),
  renew: open({ deviceId: Uuid, epoch: int(1), tokenExpiresAt: Timestamp }),
  keyOffer: open({ sent: True, requestId: Uuid }),
  keyOffers: open({
    offers: listOf(
      open({
        offerId: Sha256Hex,
        sender: DeviceIdentity,
        endpointId: Uuid,
        fingerprint: Sha256Hex,
        protocol: WireProtocol,
        expiresAt: Timestamp,
      }),
    ),
  }),
  keyAccept: open({ configured: True, provider: WireProtocol, updated_at: Timestamp }),
} satisfies Record<DeviceOperation, z.ZodType>;

/**
 * Uses the schemas' output types, so it describes a reply after parsing.
 */
export type DeviceReplies = { [Operation in DeviceOperation]: z.output<(typeof REPLIES)[Operation]> };

/** A copy of the service's reply, without any member that is not named here: so no secret can slip into a page. */
export function checkDeviceReply<Operation extends DeviceOperation>(
  operation: Operation,
  reply: unknown,
): DeviceReplies[Operation] {
  // The cast is needed because TypeScript doesn't link the schema picked by `operation` to the
  // generic reply type.
  return checked(REPLIES[operation], reply) as DeviceReplies[Operation];
}
