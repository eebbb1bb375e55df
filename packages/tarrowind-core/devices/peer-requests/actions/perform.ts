/*
 * Carries out one request of a peer on one project, chosen by its action. Settings go to the
 * functions in `agents.ts`, tasks to the native agent's handlers, and workflow requests to the
 * roles, together with the sender. What the roles answer passes through a contract schema before
 * it is returned, because a `FolderStatus` holds more than the peer's `WorkflowStatus`.
 */
import { RecipientPolicyState } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { AgentControlRequest } from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import {
  PersonaChoices,
  RoleApprovalState,
  RoleReview,
} from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { WorkflowChatPage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { remoteRefusal } from '../remote-refusal.ts';
import { readTaskPart } from '../task-reads.ts';
import type { PeerActionContext } from './action.ts';
import { agentCatalogue, prepareAgent, saveAgent } from './agents.ts';
import { remoteStatusOf } from './task-status.ts';

const HISTORY_LIMIT = 30;
/**
 * Keyed by setup action, because `remoteSetup` answers each with a different type; a new action
 * needs its schema here. The transform runs after the parsing, so the schema can't drop the added
 * `roleSetup`.
 */
const SETUP_ANSWERS = {
  choices: PersonaChoices,
  prepare: RoleReview,
  inspect: RoleApprovalState,
  approve: WorkflowStatus.transform((status) => ({ ...status, roleSetup: true })),
};

/** Does what a peer asks of one project, and gives the result. The roles' answers are cut down to what peers may see. */
export async function perform(context: PeerActionContext, request: AgentControlRequest): Promise<unknown> {
  const { access, project } = context;
  const { handlers } = context.agent;
  const { cwd } = project;
  // Asks with this project's `cwd`. Reading and stopping a task go through it as well as showing
  // its status.
  const statusOf = ({ runId }: { runId: string }) => handlers['agent.status']({ cwd, runId });
  // Gives the roles, or refuses with the caller's own words when this service runs without them.
  const roles = (otherwise: string) => {
    if (!context.roles) throw remoteRefusal(otherwise);
    return context.roles;
  };

  switch (request.action) {
    case 'catalog':
      return agentCatalogue(context);
    case 'models':
      // `cwd` follows the spread, here and in the cases below, so that the peer's input can't
      // replace the project's folder.
      return handlers['agent.local.models']({ ...request.input, cwd });
    case 'prepare':
      return prepareAgent(context, request.input);
    case 'save':
      return saveAgent(context, request.input);
    case 'start':
      return handlers['agent.local.start']({ ...request.input, cwd, clientRequestId: request.id });
    case 'history':
      // The limit also follows the spread: a `limit` of 100 in the input would still become 30.
      return handlers['agent.local.history']({ ...request.input, cwd, limit: HISTORY_LIMIT });
    case 'status':
      // `after` is the position from which the peer wants the text; left out, it counts as 0.
      return remoteStatusOf(await statusOf(request.input), request.input.after);
    case 'read':
      return readTaskPart(await statusOf(request.input), request.input);
    case 'stop':
      // A cancel names no folder: this proves that the run is one of this project.
      await statusOf(request.input);
      // The project may have changed while the status was being fetched, so it is checked once
      // more right before the cancel.
      await access.recheck(project);
      return handlers['agent.cancel'](request.input);
    case 'approve':
      return handlers['agent.approval.answer']({ ...request.input, cwd });
    case 'workflow_setup': {
      const answer = await roles('Update Tarrowind to review Workflow roles remotely.').remoteSetup(
        cwd,
        request.input,
        access.sender,
      );
      return SETUP_ANSWERS[request.input.action].parse(answer);
    }
    case 'workflow_native_recipient':
      return RecipientPolicyState.parse(
        await roles('Update Tarrowind to review automatic receiving policies.').recipient(
          cwd,
          request.input,
          access.sender,
        ),
      );
    case 'workflow_chat':
      return WorkflowChatPage.parse(
        await roles('Workflow conversations require an updated Tarrowind.').humanChat(
          cwd,
          request.input,
          access.sender,
        ),
      );
    case 'workflow_status':
      // With roles, the overview has answered it.
      throw remoteRefusal('Workflow monitoring is unavailable on this Tarrowind version.');
    case 'workflow_disable':
    case 'workflow_retry': {
      const action = request.action === 'workflow_retry' ? 'retry' : 'disable';
      const status = await roles('Workflow controls require an updated Tarrowind.').control(
        cwd,
        action,
        request.input.approvalId,
        access.sender,
      );
      // Both flags are added after the parsing, so they don't depend on what the schema keeps.
      return { ...WorkflowStatus.parse(status), roleControls: true, roleSetup: true };
    }
  }
}
