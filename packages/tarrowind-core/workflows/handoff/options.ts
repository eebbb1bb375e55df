/** What binds a handoff's runner to its role. */
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { RetryPolicy } from '../../agent/retry.ts';
import type { WorkflowOwnershipLease } from '../../agent/service/workflow/saved-stages.ts';
import type { DeviceCryptoContext } from '../../devices/sealed/crypto-context.ts';
import type { DeviceIdentity } from '../../devices/sealed/identity.ts';
import type { GrantedChildBinding } from '../children/granted/mailbox.ts';
import type { WorkflowExecutorClient } from '../executor/client.ts';
import type { StepExecution, StepExecutionContext } from '../results/execution.ts';
import type { CheckRunner } from '../stage/required-checks.ts';

/** Who stands behind a handoff. */
export interface HandoffAuthority {
  persona: PersonaDefinition;
  inputSender: DeviceIdentity;
  resultRecipient: DeviceIdentity;
  nativeGrant?: GrantedChildBinding;
}

/** Whose handoffs they are: enough to find their records, and to tell whether a wait in them is this role's. */
export interface RoleOnDevice {
  crypto: Omit<DeviceCryptoContext, 'authorize'>;
  projectId: string;
  hostEvidence: { approvalId: string; approvalDigest: string };
}

/** Only a model's role that delegates has this: its stages outlive a restart, so one process at a time must own each. */
export interface Restoring {
  acquireOwnership(): Promise<WorkflowOwnershipLease>;
  /** Whether the agent's run of an interrupted handoff can go on in this process. */
  canRestore(clientRequestId: string, leaseId: string, claimDigest: string): Promise<boolean>;
  /** Resolves once the user has granted children. */
  waitForPermission(context: StepExecutionContext, deadline: number): Promise<void>;
}

export interface HandoffRunnerOptions extends RoleOnDevice {
  client: Pick<WorkflowExecutorClient, 'claim' | 'renew' | 'complete'>;
  namedAgentId: string;
  /** Refuses a claim that is not for this role. */
  authorize(claim: ClaimedHandoff): Promise<HandoffAuthority>;
  /** Fails when the role's approval no longer holds. */
  revalidate(): Promise<void>;
  revalidateGranted(grant: GrantedChildBinding): Promise<void>;
  /** Gives what frees the capacity again, or nothing when there is none. */
  acquireCapacity(clientRequestId: string): Promise<(() => void) | undefined>;
  execute(context: StepExecutionContext): Promise<StepExecution>;
  /** By the check's text. */
  checks: ReadonlyMap<string, CheckRunner>;
  onProgress(activity: WorkflowActivity): void;
  restoring?: Restoring | undefined;
  /** Of a lease's renewal. */
  waitRetry?: RetryPolicy | undefined;
}

export function timeOn({ crypto }: Pick<RoleOnDevice, 'crypto'>): number {
  return crypto.now();
}
