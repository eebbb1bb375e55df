/** What the role manager lends the registry of receiving policies for one call. */
import { DeviceFailure } from '@tarrowind/shared/agent/device-refusal.ts';
import type { PolicyPublication } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { type DeviceCode, deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import type { RoleApproval } from '../../role-approval.ts';

export const policyChanged: Refusal<DeviceCode> = refusal(
  (code = 'NATIVE_RECEIVING_CHANGED') => new DeviceFailure(deviceCodeMessages.NATIVE_RECEIVING_CHANGED, code),
);

/** A role that is enabled and whose executor is registered. */
export interface RoleEntry {
  approval: RoleApproval;
  executorId: string;
  /** The action hash of its approved review. */
  approvalHash: string;
}

export interface RecipientPorts {
  identity: DeviceIdentity;
  projectId: string;
  /** Names the account, the project and the folder. */
  scope: string;
  store: Persistence;
  /** Fails when the manager has stopped, or the session may no longer do this. */
  current(): Promise<unknown>;
  /** Fails unless that device is an approved peer. */
  peer(deviceId: string): Promise<DeviceIdentity>;
  /** How many tasks this device runs at once. */
  capacity(): Promise<number>;
  /** That role must drop a task that runs under the policy. */
  withdrew(policyId: string, approvalId: string): void;
  /** An outage must pass as that failure: "no such role" ends a child that is at work. */
  role(approvalId: string): Promise<RoleEntry | undefined>;
  roles(): Promise<RoleEntry[]>;
  publish(role: RoleEntry, publication: PolicyPublication): Promise<unknown>;
}
