/*
 * Checks what the devices panel sends before it reaches the device service. Each request is a
 * folder plus the members of its operation, and the two are checked in turn: first the folder,
 * then the rest against that operation's entry in the table. The record type of the table requires
 * an entry for each operation. What comes out is put together from the parsed values, not the
 * page's own object.
 */
import { plainText } from '@tarrowind/shared/agent/fields.ts';
import { closed, int, list, passing, Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { RecipientPolicyAction } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { ApprovalLifetime } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { WorkflowChatRequest } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { Identifier } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { z } from 'zod';
import type { DeviceOperation } from '../device-service/request-names.ts';
import { ConfirmationCode, checked, Key, Label } from './fields.ts';

/**
 * Must let other members through, because they are checked in a second step.
 */
const InFolder = passing({ cwd: z.string().refine(isAbsolutePath) });
/**
 * For operations that take the folder alone.
 */
const Nothing = closed({});
/**
 * The approval may be left out, in which case the service gets no `approvalId`.
 */
const AboutRole = closed({ approvalId: Uuid.optional() });

/** What each request holds beside its folder. */
const MEMBERS: Record<DeviceOperation, z.ZodType<object>> = {
  workflowRecipient: RecipientPolicyAction,
  workflowChat: WorkflowChatRequest,
  workflowChoices: Nothing,
  workflowPrepare: closed({
    agentId: Uuid,
    personaId: Identifier,
    personaRevision: int(1),
    peerDeviceId: Uuid,
    commandFiles: list(closed({ check: plainText(1000), file: plainText(4096) }), 0, 32).optional(),
    sameHostChildren: z.boolean().optional(),
    approvalLifetime: ApprovalLifetime.optional(),
  }),
  workflowApprove: closed({ id: Uuid, actionHash: Sha256Hex }),
  workflowStatus: AboutRole,
  workflowDisable: AboutRole,
  workflowRetry: AboutRole,
  remoteStatus: Nothing,
  remoteSet: closed({ enabled: z.boolean() }),
  status: Nothing,
  list: Nothing,
  pairStart: closed({ label: Label }),
  pairConfirm: closed({ challengeId: Uuid, confirmationCode: ConfirmationCode }),
  trust: closed({ deviceId: Uuid, fingerprint: Key }),
  revoke: closed({ deviceId: Uuid }),
  renew: closed({ requestId: Uuid.optional() }),
  keyOffer: closed({ endpointId: Uuid, recipientDeviceId: Uuid, requestId: Uuid }),
  keyOffers: Nothing,
  keyAccept: closed({ offerId: Sha256Hex, endpointId: Uuid }),
};

/** A copy of what the page sent. A key that the operation does not take refuses it. */
export function checkDeviceRequest(operation: DeviceOperation, request: unknown): { cwd: string } {
  // The folder is split off because the closed schemas would refuse it as an unknown key. For
  // `status`, { cwd: '/a', enabled: true } passes this line, then fails on the next, since
  // `enabled` is left over.
  const { cwd, ...members } = checked(InFolder, request);
  return { cwd, ...checked(MEMBERS[operation], members) };
}
