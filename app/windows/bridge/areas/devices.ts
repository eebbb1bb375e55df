import { area, ask, asRecord } from '../define.ts';

interface RoleRequest {
  agentId: string;
  personaId: string;
  personaRevision: unknown;
  peerDeviceId: string;
  commandFiles?: unknown;
  sameHostChildren?: unknown;
  approvalLifetime?: unknown;
}

const aboutFolder = () => ask<[cwd: string], unknown>({ shape: asRecord('cwd') });
const inFolder = <Fields>() => ask<[{ cwd: string } & Fields], unknown>();
const aboutRole = () =>
  ask<[cwd: string, approvalId?: string], unknown>({
    shape: (cwd, approvalId) => [approvalId ? { cwd, approvalId } : { cwd }],
  });

export const devices = area('devices', {
  available: ask<[], { available: boolean }>(),
  status: aboutFolder(),
  list: aboutFolder(),
  pairStart: inFolder<{ label: string }>(),
  pairConfirm: inFolder<{ challengeId: string; confirmationCode: string }>(),
  trust: inFolder<{ deviceId: string; fingerprint: string }>(),
  revoke: inFolder<{ deviceId: string }>(),
  renew: aboutFolder(),

  keyOffer: inFolder<{ endpointId: string; recipientDeviceId: string; requestId: string }>(),
  keyOffers: aboutFolder(),
  keyAccept: inFolder<{ offerId: string; endpointId: string }>(),

  remoteStatus: aboutFolder(),
  remoteSet: ask<[cwd: string, enabled: boolean], unknown>({ shape: asRecord('cwd', 'enabled') }),

  workflowChoices: aboutFolder(),
  workflowPrepare: inFolder<RoleRequest>(),
  workflowApprove: inFolder<{ id: string; actionHash: string }>(),
  workflowStatus: aboutRole(),
  workflowRetry: aboutRole(),
  workflowDisable: aboutRole(),
  workflowRecipient: inFolder<Record<string, unknown>>(),
  workflowChat: inFolder<Record<string, unknown>>(),
});
