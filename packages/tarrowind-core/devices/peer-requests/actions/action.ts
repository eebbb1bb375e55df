import type { AgentControlRequest } from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import type { NativeAgentService } from '../../../agent/service/native-agent-service.ts';
import type { RemoteProject } from '../../device-service/remote-projects.ts';
import type { WorkflowRoles } from '../../device-service/workflow-roles.ts';
import type { PeerAccess } from '../peer-access.ts';

/** What an action on one project works with. The project was checked before, and is checked again after. */
export interface PeerActionContext {
  agent: NativeAgentService;
  roles: WorkflowRoles | undefined;
  access: PeerAccess;
  project: RemoteProject;
  now(): number;
}

export type InputOf<Action extends AgentControlRequest['action']> = Extract<
  AgentControlRequest,
  { action: Action }
>['input'];
