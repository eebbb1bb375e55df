import type {
  DeviceIdentityView,
  IncomingKeyOffer,
  ListedDevice,
  OwnDevice,
  PairingChallenge,
  RemoteAccessView,
  RoleChoice,
  RoleReviewView,
  WorkflowStatusView,
} from '@tarrowind/shared/agent/views/devices.ts';
import type { ProviderKeyStatus } from '@tarrowind/shared/agent/views/models.ts';
import type {
  RecipientPolicyAction,
  RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { PersonaChoices } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { area, ask, asRecord } from '../define.ts';

const aboutFolder = <Answer>() => ask<[cwd: string], Answer>({ shape: asRecord('cwd') });
const inFolder = <Fields, Answer>() => ask<[{ cwd: string } & Fields], Answer>();
const aboutRole = () =>
  ask<[cwd: string, approvalId?: string], WorkflowStatusView>({
    shape: (cwd, approvalId) => [approvalId ? { cwd, approvalId } : { cwd }],
  });

export const devices = area('devices', {
  available: ask<[], { available: boolean }>(),
  status: aboutFolder<OwnDevice>(),
  list: aboutFolder<{ devices: ListedDevice[] }>(),
  pairStart: inFolder<{ label: string }, PairingChallenge>(),
  pairConfirm: inFolder<
    { challengeId: string; confirmationCode: string },
    { paired: true; identity: DeviceIdentityView; fingerprint: string }
  >(),
  trust: inFolder<{ deviceId: string; fingerprint: string }, { trusted: true }>(),
  revoke: inFolder<{ deviceId: string }, { revoked: true }>(),
  renew: aboutFolder<{ deviceId: string; epoch: number; tokenExpiresAt: string }>(),

  keyOffer: inFolder<
    { endpointId: string; recipientDeviceId: string; requestId: string },
    { sent: true; requestId: string }
  >(),
  keyOffers: aboutFolder<{ offers: IncomingKeyOffer[] }>(),
  keyAccept: inFolder<{ offerId: string; endpointId: string }, ProviderKeyStatus>(),

  remoteStatus: aboutFolder<RemoteAccessView>(),
  remoteSet: ask<[cwd: string, enabled: boolean], RemoteAccessView>({ shape: asRecord('cwd', 'enabled') }),

  workflowChoices: aboutFolder<PersonaChoices>(),
  workflowPrepare: inFolder<RoleChoice, RoleReviewView>(),
  workflowApprove: inFolder<{ id: string; actionHash: string }, WorkflowStatusView>(),
  workflowStatus: aboutRole(),
  workflowRetry: aboutRole(),
  workflowDisable: aboutRole(),
  workflowRecipient: inFolder<RecipientPolicyAction, RecipientPolicyState>(),
  workflowChat: inFolder<WorkflowChatRequest, WorkflowChatPage>(),
});
