/** What the devices need of the workflow roles, which stand on them in turn. */
import type {
  RecipientPolicyAction,
  RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type {
  PersonaChoices,
  RoleApprovalState,
  RoleReview,
  WorkflowSetupAction,
} from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type { WindowRoles, WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { NativeAgentService } from '../../agent/service/native-agent-service.ts';
import type { RoleChoice } from '../requests/table.ts';
import type { RelayMessage } from '../sealed/envelope.ts';
import type { DeviceIdentity } from '../sealed/identity.ts';
import type { WorkflowDeviceSession } from './workflow-session.ts';

/** As this computer's own window gets it. A peer gets what `WorkflowStatus` keeps of it. */
export interface FolderStatus extends WorkflowStatus {
  roles?: WindowRoles;
  credentialExpiresAt: string | null;
  review: RoleReview | null;
}

/** With a sender, a paired device asks. */
export interface WorkflowRoles {
  choices(cwd: string): Promise<PersonaChoices>;
  prepare(cwd: string, choice: RoleChoice): Promise<RoleReview>;
  approve(cwd: string, id: string, actionHash: string): Promise<FolderStatus>;
  recipient(cwd: string, action: RecipientPolicyAction, sender?: DeviceIdentity): Promise<RecipientPolicyState>;
  humanChat(cwd: string, request: WorkflowChatRequest, sender?: DeviceIdentity): Promise<WorkflowChatPage>;
  status(cwd: string, approvalId?: string): Promise<FolderStatus>;
  retry(cwd: string, approvalId: string | undefined): Promise<FolderStatus>;
  disable(cwd: string, approvalId: string | undefined): Promise<FolderStatus>;

  /** Acts only for the sender that the role takes its input from. */
  control(cwd: string, action: 'disable' | 'retry', approvalId: string, sender: DeviceIdentity): Promise<FolderStatus>;
  remoteSetup(
    cwd: string,
    action: WorkflowSetupAction,
    sender: DeviceIdentity,
  ): Promise<PersonaChoices | RoleReview | RoleApprovalState | FolderStatus>;
  /** Of the enabled roles that work for this peer. Fails when there is none. */
  pairedStatus(cwd: string, sender: DeviceIdentity): Promise<FolderStatus>;

  /** True when a running stage took the message. */
  receivePage(message: RelayMessage): Promise<boolean>;
  receiveChat(message: RelayMessage): Promise<boolean>;

  tick(): Promise<void>;
  /** The user signed out. */
  invalidate(): void;
  shutdown(): Promise<void>;
}

export interface WorkflowRoleOptions {
  log: Logger;
  agent: NativeAgentService;
  roots(): Promise<readonly string[]>;
  rememberRoot(folder: string): Promise<void>;
  session(cwd: string): Promise<WorkflowDeviceSession>;
  /** The program that runs a stage's checks. */
  checkRuntime(): Promise<string>;
}

export type MakeWorkflowRoles = (options: WorkflowRoleOptions) => WorkflowRoles;
