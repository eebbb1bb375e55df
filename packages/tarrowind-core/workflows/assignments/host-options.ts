/** What the role manager gives the host of one role. */
import type { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { PublishedPolicy } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type {
  NativeChildDescriptor,
  NativeChildTarget,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { NativeAgentService } from '../../agent/service/native-agent-service.ts';
import type { WorkflowDeviceSession } from '../../devices/device-service/workflow-session.ts';
import type { WorkflowExecutorClient } from '../executor/client.ts';
import type { RoleApproval } from '../role-approval.ts';

export interface AssignmentHostOptions {
  log: Logger;
  approval: RoleApproval;
  client: WorkflowExecutorClient;
  /** Asks as the role's last poll did, and checks nothing anew: only to see whether there is something to poll for. */
  watcher: Pick<WorkflowExecutorClient, 'inbox'>;
  service: NativeAgentService;
  session: Pick<WorkflowDeviceSession, 'crypto' | 'sendMessage'>;
  supportedCapabilities: readonly string[];
  /** False once the role is disabled, replaced or no longer valid. A failure to find out must pass as that failure. */
  authorizeLocal(): Promise<boolean>;
  /** Reports come one at a time, in order. */
  onProgress(activity: WorkflowActivity): Promise<void> | void;
  /** The policy, if this role still receives children under it. */
  recipientPolicy(policyId: string): Promise<PublishedPolicy | undefined>;
  recipientPoliciesAvailable(): Promise<boolean>;
  sameHostTargets(): Promise<NativeChildTarget[]>;
  /** The signal of the parent's stage on this device. Both refuse when there is no such parent at work. */
  sameHostParent(child: NativeChildDescriptor): Promise<AbortSignal>;
  sameHostGrantedParent(claim: GrantedChildClaim): Promise<AbortSignal>;
}
