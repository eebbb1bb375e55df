/** From the user's choice to the grant that they are asked to approve. Stores nothing. */
import { randomUUID } from 'node:crypto';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ApprovalLifetime, RoleReview } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { parseLocalAgentDefinition } from '../../../agent/records/local-agent.ts';
import { resolveWorkflowModelRoute, type WorkflowModelRoute } from '../../../agent/records/workflow-model-route.ts';
import type { NativeAgentService } from '../../../agent/service/native-agent-service.ts';
import type { RoleChoice } from '../../../devices/requests/table.ts';
import { publicDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { setupRefusal } from '../../refusals.ts';
import {
  agentOf,
  hasCapability,
  PAIRED_CHILD_POLICY,
  type RoleApproval,
  SAME_HOST_CHILD_POLICY,
} from '../../role-approval.ts';
import type { FileHashes } from '../grants/file-hashes.ts';
import { actionHashOf, type RoleGrant } from '../grants/grant.ts';
import { admitRole } from '../grants/grant-store.ts';
import type { RoleSession } from '../sessions.ts';
import { pinCheckCommands } from './check-commands.ts';
import { chosenPersona } from './personas.ts';

/**
 * Five minutes. `reviewOf` adds it to the service's time, not to this computer's clock.
 */
const REVIEW_LIFE_MS = 300_000;
/** A CLI spends its own subscription, and reports no price. */
const CLI_BUDGET = { maxTurns: 100, maxTokens: 64_000, maxCostUsd: 0 };

/**
 * `pinCheckCommands` takes this same object for its hashes and runtime; the agent service lists
 * the agents and finds the model's route.
 */
export interface DraftSources {
  agent: NativeAgentService;
  hashes: FileHashes;
  checkRuntime(): Promise<string>;
}

/**
 * The checks run one after another and the first failure rejects the whole draft, so their order
 * decides which code the user gets: a changed persona is reported before an unusable check file,
 * and that before an agent that is not ready.
 */
export async function draftGrant(sources: DraftSources, session: RoleSession, choice: RoleChoice): Promise<RoleGrant> {
  const { cwd, identity } = session;
  await admitRole(session, choice.personaId, choice.agentId);
  const acted = await chosenPersona(session, choice.personaId, choice.personaRevision);
  // Without command files the list is empty, which passes only for a persona without checks: two
  // checks and no file compare 0 with 2 and are refused.
  const commandChecks = await pinCheckCommands(sources, cwd, acted.persona.checks, choice.commandFiles ?? []);
  // Decides two things: a persona that delegates always gets the paired child policy in its
  // approval, while children on this computer must also be chosen, and are refused for a persona
  // that can't delegate.
  const delegates = hasCapability(acted, 'agent_delegation');
  setupRefusal.need(delegates || !choice.sameHostChildren);

  const agent = await usableAgent(sources.agent, cwd, choice.agentId);
  const peer = publicDeviceIdentity(await session.peer(choice.peerDeviceId));
  // Taken from the agent alone, so it is true for a read-write agent even if the persona never
  // writes. The reverse is refused: a persona that writes needs such an agent.
  const allowMemoryWrites = agent.memoryMode === 'read-write';
  setupRefusal.need(allowMemoryWrites || !hasCapability(acted, 'vextal_write'), 'NATIVE_WORKFLOW_MEMORY_REQUIRED');
  // Undefined for an agent with its own execution, and the rest follows from that: the approval
  // then names a `cliAgent`, has no routes, takes `CLI_BUDGET` and is not local only.
  const model = agent.execution ? undefined : await resolveWorkflowModelRoute(agent, cwd, sources.agent.handlers);

  // Parts that don't apply are left out instead of being set to false, because `reviewOf` takes
  // the mere presence of a child policy as a yes. One peer is both sender and recipient, so
  // results go back to the device that gives the work.
  const approval: RoleApproval = {
    id: randomUUID(),
    accountId: identity.accountId,
    projectId: identity.projectId,
    nodeId: session.crypto.identity.deviceId,
    cwd,
    ...acted,
    ...(model ? { modelAgent: agent } : { cliAgent: agent }),
    commandChecks,
    ...(choice.sameHostChildren && { reviewedSameHostChildPolicy: SAME_HOST_CHILD_POLICY }),
    routes: model ? [model.route] : [],
    budget: model?.preference.budget ?? CLI_BUDGET,
    localOnly: model?.preference.localOnly ?? false,
    allowMemoryWrites,
    inputSender: peer,
    resultRecipient: peer,
    ...(delegates && { reviewedChildPolicy: PAIRED_CHILD_POLICY }),
  };
  // As `enabled` is false, `canServe` can't let this grant through for its "until revoked"
  // lifetime alone.
  return {
    version: 1,
    subject: identity.subject,
    loginAccountId: identity.loginAccountId,
    enabled: false,
    review: reviewOf(approval, model, choice.approvalLifetime),
    approval,
    ...(model && { model }),
    requestId: randomUUID(),
  };
}

/**
 * A busy agent is as good as a ready one here. An id that is not listed gives undefined, and so
 * the same refusal as a paused agent.
 */
async function usableAgent({ handlers }: NativeAgentService, cwd: string, id: string): Promise<LocalAgentDefinition> {
  const listed = (await handlers['agent.local.list']({ cwd })).agents.find((agent) => agent.id === id);
  setupRefusal.need(
    listed?.availability === 'ready' || listed?.availability === 'busy',
    'NATIVE_WORKFLOW_AGENT_NOT_READY',
  );
  // Availability and tasks belong to the moment of listing. They are taken off so that the
  // approval keeps the agent's definition only.
  const { availability: _, activeTasks: _active, recentTasks: _recent, readinessMessage: _message, ...saved } = listed;
  return parseLocalAgentDefinition(saved);
}

/**
 * Everything shown is read from the approval and the model that go into the grant, and the action
 * hash is made from the same values. A new field that matters to the user has to be added here
 * too, or they approve it unseen.
 */
function reviewOf(
  approval: RoleApproval,
  model: WorkflowModelRoute | undefined,
  approvalLifetime: ApprovalLifetime | undefined,
): RoleReview {
  const { persona } = approval;
  const { id: agentId, name: agentName, execution } = agentOf(approval);
  // A CLI's execution comes first, then the model of the route. With neither there is no provider
  // to show, so the draft is refused.
  const runtime = execution ?? model?.preference.model;
  setupRefusal.need(runtime);
  return {
    ...(approvalLifetime && { approvalLifetime }),
    id: approval.id,
    actionHash: actionHashOf(approval, model, approvalLifetime),
    expiresAt: new Date(serviceNow() + REVIEW_LIFE_MS).toISOString(),
    projectId: approval.projectId,
    folder: approval.cwd,
    agentName,
    agentId,
    personaName: persona.name,
    personaId: persona.id,
    personaRevision: persona.revision,
    agentChat: hasCapability(approval, 'agent_chat'),
    reviewedChildren: approval.reviewedChildPolicy !== undefined,
    reviewedSameHostChildren: approval.reviewedSameHostChildPolicy !== undefined,
    provider: runtime.provider,
    model: runtime.model ?? null,
    effort: execution?.effort ?? null,
    ...(model && { modelPolicy: model.policy }),
    memoryWrites: approval.allowMemoryWrites,
    peer: approval.inputSender,
    checks: persona.checks,
    commands: approval.commandChecks.flatMap(({ check, files, executable, executableSha256 }) =>
      files.map(({ path, sha256 }) => ({ check, file: path, sha256, executable, executableSha256 })),
    ),
  };
}
