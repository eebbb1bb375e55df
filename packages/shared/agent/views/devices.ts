/** What the devices panel is told. Every time is in UTC. */
import type { WireProtocol } from '../../contracts/workflows/model-settings.ts';
import type { WorkflowActivity } from '../../contracts/workflows/roles/activity.ts';
import type { ApprovalLifetime, RoleReview } from '../../contracts/workflows/roles/role-setup.ts';
import type { WindowRoles, WorkflowStatus } from '../../contracts/workflows/roles/role-status.ts';

export interface DeviceIdentityView {
  accountId: string;
  deviceId: string;
  epoch: number;
  publicKey: string;
}

/** This computer has an identity from the moment that pairing begins. */
export interface OwnDevice {
  enabled: true;
  paired: boolean;
  identity: DeviceIdentityView | null;
  fingerprint: string | null;
}

export interface ListedDevice extends DeviceIdentityView {
  label: string;
  revoked: boolean;
  /** This computer has approved that device's present identity. */
  trusted: boolean;
  isSelf: boolean;
  /** Made from what the service says. Never show it: approving means reading it off the other device. */
  fingerprint: string;
}

export interface PairingChallenge {
  challengeId: string;
  confirmationCode: string;
  expiresAt: string;
  device: DeviceIdentityView;
  fingerprint: string;
}

export interface RemoteAccessView {
  enabled: boolean;
  project: { id: string; projectId: string; revision: string; name: string; folder: string } | null;
}

export interface IncomingKeyOffer {
  offerId: string;
  sender: DeviceIdentityView;
  endpointId: string;
  /** Of the connection, not of a device. */
  fingerprint: string;
  protocol: WireProtocol;
  expiresAt: string;
}

export interface RoleChoice {
  agentId: string;
  personaId: string;
  personaRevision: number;
  peerDeviceId: string;
  commandFiles?: { check: string; file: string }[];
  sameHostChildren?: boolean;
  approvalLifetime?: ApprovalLifetime;
}

export type RoleReviewView = Omit<RoleReview, 'agentId'>;

export interface WorkflowStatusView extends Pick<WorkflowStatus, 'configurations' | 'peerChat' | 'enabled' | 'state'> {
  roles?: WindowRoles | undefined;
  credentialExpiresAt: string | null;
  review: RoleReviewView | null;
  activity?: Omit<WorkflowActivity, 'needsLocalApproval'>[] | undefined;
}
