/** The requests about devices with their replies. Each is declared here alone; `request-names.ts` holds its name. */
import type { Exchange, Taken, Told } from '@tarrowind/shared/agent/exchange.ts';
import { plainText, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import { closed, int, list, oneOf, open, Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import {
  RecipientPolicyState,
  recipientPolicyActions,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { ApprovalLifetime } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { Identifier } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { z } from 'zod';
import {
  ConfirmationCode,
  DeviceIdentityView,
  DeviceLabel,
  FolderPath,
  Key,
  listOf,
  ShownName,
  Timestamp,
} from './fields.ts';
import type { deviceRequests } from './request-names.ts';
import { PersonaChoicesView, RoleReviewView, WorkflowStatusView } from './roles.ts';

const True = z.literal(true);

const InFolder = open({ cwd: FolderPath });
const AboutRole = open({ cwd: FolderPath, approvalId: StrictUuid.optional() });

const RemoteAccess = open({
  enabled: z.boolean(),
  project: open({ id: Uuid, projectId: Uuid, revision: Uuid, name: ShownName, folder: ShownName }).nullable(),
});
export type RemoteAccess = z.output<typeof RemoteAccess>;

const DeviceRecord = DeviceIdentityView.extend({
  label: ShownName,
  revoked: z.boolean(),
  /** This computer has approved that device's present identity. */
  trusted: z.boolean(),
  isSelf: z.boolean(),
  /** Made from what the service says. Never show it: approving means reading it off the other device. */
  fingerprint: Key,
});
export type DeviceRecord = z.output<typeof DeviceRecord>;

const IncomingKeyOffer = open({
  offerId: Sha256Hex,
  sender: DeviceIdentityView,
  endpointId: Uuid,
  /** Of the connection, not of a device. */
  fingerprint: Sha256Hex,
  protocol: WireProtocol,
  expiresAt: Timestamp,
});
export type IncomingKeyOffer = z.output<typeof IncomingKeyOffer>;

/** A window may send nothing but what a request takes. Of the control socket's, only a `closed` one refuses the rest. */
export const deviceTable = {
  available: { takes: closed({}).optional(), gives: open({ available: z.boolean() }) },

  workflowRecipient: {
    takes: oneOf('action', recipientPolicyActions, { cwd: FolderPath }),
    gives: RecipientPolicyState,
  },
  workflowChat: { takes: WorkflowChatRequest.extend({ cwd: FolderPath }), gives: WorkflowChatPage },
  workflowChoices: { takes: InFolder, gives: PersonaChoicesView },
  workflowPrepare: {
    takes: open({
      cwd: FolderPath,
      agentId: StrictUuid,
      personaId: Identifier,
      personaRevision: int(1),
      peerDeviceId: StrictUuid,
      commandFiles: list(closed({ check: plainText(1000), file: plainText(4096) }), 0, 32).optional(),
      sameHostChildren: z.boolean().optional(),
      approvalLifetime: ApprovalLifetime.optional(),
    }),
    gives: RoleReviewView,
  },
  workflowApprove: {
    takes: open({ cwd: FolderPath, id: StrictUuid, actionHash: Sha256Hex }),
    gives: WorkflowStatusView,
  },
  workflowStatus: { takes: AboutRole, gives: WorkflowStatusView },
  workflowDisable: { takes: AboutRole, gives: WorkflowStatusView },
  workflowRetry: { takes: AboutRole, gives: WorkflowStatusView },

  remoteStatus: { takes: InFolder, gives: RemoteAccess },
  remoteSet: { takes: closed({ cwd: FolderPath, enabled: z.boolean() }), gives: RemoteAccess },

  status: {
    takes: InFolder,
    // This computer has an identity from the moment that pairing begins.
    gives: open({
      enabled: True,
      paired: z.boolean(),
      identity: DeviceIdentityView.nullable(),
      fingerprint: Key.nullable(),
    })
      .refine(({ identity, fingerprint }) => (identity === null) === (fingerprint === null))
      .refine(({ paired, identity }) => !paired || identity !== null),
  },
  list: { takes: InFolder, gives: open({ devices: listOf(DeviceRecord) }) },
  pairStart: {
    takes: open({ cwd: FolderPath, label: DeviceLabel }),
    gives: open({
      challengeId: Uuid,
      confirmationCode: ConfirmationCode,
      expiresAt: Timestamp,
      device: DeviceIdentityView,
      fingerprint: Key,
    }),
  },
  pairConfirm: {
    takes: open({ cwd: FolderPath, challengeId: StrictUuid, confirmationCode: ConfirmationCode }),
    gives: open({ paired: True, identity: DeviceIdentityView, fingerprint: Key }),
  },
  trust: { takes: open({ cwd: FolderPath, deviceId: StrictUuid, fingerprint: Key }), gives: open({ trusted: True }) },
  revoke: { takes: open({ cwd: FolderPath, deviceId: StrictUuid }), gives: open({ revoked: True }) },
  renew: {
    takes: open({ cwd: FolderPath, requestId: StrictUuid.optional() }),
    gives: open({ deviceId: Uuid, epoch: int(1), tokenExpiresAt: Timestamp }),
  },

  keyOffer: {
    takes: open({ cwd: FolderPath, endpointId: StrictUuid, recipientDeviceId: StrictUuid, requestId: StrictUuid }),
    gives: open({ sent: True, requestId: Uuid }),
  },
  keyOffers: { takes: InFolder, gives: open({ offers: listOf(IncomingKeyOffer) }) },
  keyAccept: {
    takes: open({ cwd: FolderPath, offerId: Sha256Hex, endpointId: StrictUuid }),
    gives: open({ configured: True, provider: WireProtocol, updated_at: Timestamp }),
  },
} satisfies Record<keyof typeof deviceRequests, Exchange>;
export type DeviceTable = typeof deviceTable;
export type DeviceOperation = Exclude<keyof DeviceTable, 'available'>;

export type OwnDeviceStatus = Told<DeviceTable['status']>;
export type PairingChallenge = Told<DeviceTable['pairStart']>;
export type RoleChoice = Omit<Taken<DeviceTable['workflowPrepare']>, 'cwd'>;
