import { deviceCodeOf } from '@tarrowind/shared/agent/device-refusal.ts';
import { memoized, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { RoleNeed } from '../../../agent/service/agents/cli-status.ts';
import type { AgentObservation, WorkflowAgents } from '../../../agent/service/agents/workflow-agents.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { setupRefusal, WorkflowSetupError } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import { coverSkills } from '../../skills.ts';
import { leavesRoomForStage } from '../../stage/assignment-text.ts';
import { assertPeer, type RoleSession } from '../sessions.ts';
import { roleFailureReason } from '../status/attention.ts';
import { FileHashes, MAX_RUNTIME_BYTES, MAX_TEST_FILE_BYTES } from './file-hashes.ts';
import { actionHashOf, hostKeyOf, type RoleGrant } from './grant.ts';

/** Where a check learns how things stand now. */
export interface Surroundings {
  authorize(): Promise<unknown>;
  peer(deviceId: string): Promise<DeviceIdentity>;
  agent(agentId: string): Promise<AgentObservation | undefined>;
}

/** Whether all that the user approved for a role is still so: the sign-in, the agent and its model, the peer, the checks' files. */
export class GrantValidity {
  readonly hashes = new FileHashes();
  readonly #agents: WorkflowAgents;

  constructor(agents: WorkflowAgents) {
    this.#agents = agents;
  }

  valid(session: RoleSession, grant: RoleGrant, now = this.#surroundings(session, 'working')): Promise<void> {
    return withRequestMemo(async () => {
      await assertStands(session, grant, now);
      await this.#assertFiles(grant);
    }).catch(asSetupChange);
  }

  /**
   * For what is asked all day, or around every step of a stage. One answer serves a memo scope for a few seconds, but
   * for the checks' files.
   */
  stillValid(session: RoleSession, grant: RoleGrant, need: RoleNeed = 'idle'): Promise<void> {
    return withRequestMemo(async () => {
      const key = `workflow-role:${hostKeyOf(grant)}:${grant.review.actionHash}:${need}`;
      await memoized(key, () => assertStands(session, grant, this.#surroundings(session, need)));
      await this.#assertFiles(grant);
    }).catch(asSetupChange);
  }

  #surroundings({ authorize, peer, cwd }: RoleSession, need: RoleNeed): Surroundings {
    return { authorize, peer, agent: (agentId) => this.#agents.observeWorkflowAgent(cwd, agentId, need) };
  }

  async #assertFiles({ approval }: RoleGrant): Promise<void> {
    for (const command of approval.commandChecks) await this.#assertPinned(command, approval.cwd);
  }

  async #assertPinned({ cwd, executable, executableSha256, files }: CheckCommand, folder: string): Promise<void> {
    const runtime = await this.hashes.sha256(executable, MAX_RUNTIME_BYTES);
    setupRefusal.need(runtime === executableSha256, 'NATIVE_WORKFLOW_RUNTIME_CHANGED');
    for (const { path, sha256 } of files) {
      const found = await this.hashes.sha256(path, MAX_TEST_FILE_BYTES);
      setupRefusal.need(
        cwd === folder && isSameOrInside(path, folder) && found === sha256,
        'NATIVE_WORKFLOW_CHECK_CHANGED',
      );
    }
  }
}

/** Device failures that name no cause of their own: a phone that was revoked, or an agent that is paused. */
const CAUSELESS = new Set<DeviceCode>(['NATIVE_DEVICE_UNAVAILABLE', 'NATIVE_DEVICE_CHANGED']);

/**
 * What a role was approved with and can't be read any more has changed for it. An outage or a refusal of the service says
 * nothing of that; any other cause that has a sentence, such as a locked keyring, keeps it for whoever chooses Retry.
 * That a coding agent is away stays an outage, by its cause.
 */
function asSetupChange(failure: unknown): never {
  const reason = roleFailureReason(failure);
  if (reason !== 'check_failed' && reason !== 'setup_changed') throw failure;
  const code = deviceCodeOf(failure);
  throw new WorkflowSetupError(CAUSELESS.has(code) ? 'NATIVE_WORKFLOW_SETUP_CHANGED' : code, failure);
}

async function assertStands(session: RoleSession, grant: RoleGrant, now: Surroundings): Promise<void> {
  const { approval } = grant;
  const { inputSender, resultRecipient } = approval;
  await now.authorize();
  setupRefusal.need(isUnaltered(grant) && belongsTo(grant, session));
  setupRefusal.need(coverSkills(approval.skillSnapshots ?? [], approval.persona));
  setupRefusal.need(leavesRoomForStage(approval), 'NATIVE_WORKFLOW_ROLE_TOO_LONG');
  const isAsApproved = isAgentAsApproved(grant, await now.agent(agentOf(approval).id));
  setupRefusal.need(isAsApproved, 'NATIVE_WORKFLOW_SETUP_CHANGED');
  for (const peer of [inputSender, resultRecipient]) await assertPeer(now, peer);
  await now.authorize();
}

function isUnaltered({ approval, model, review }: RoleGrant): boolean {
  return (
    (model ? !approval.cliAgent : approval.cliAgent !== undefined && !approval.modelAgent) &&
    review.actionHash === actionHashOf(approval, model, review.approvalLifetime)
  );
}

function belongsTo({ subject, loginAccountId, approval }: RoleGrant, { identity, cwd, crypto }: RoleSession): boolean {
  return (
    subject === identity.subject &&
    loginAccountId === identity.loginAccountId &&
    approval.cwd === cwd &&
    approval.accountId === identity.accountId &&
    approval.projectId === identity.projectId &&
    approval.nodeId === crypto.identity.deviceId
  );
}

function isAgentAsApproved({ approval, model }: RoleGrant, observed: AgentObservation | undefined): boolean {
  if (!model) return observed !== undefined && sameRecord(observed.agent, approval.cliAgent);
  const { agent, route, preference, destinationFingerprint } = model;
  return sameRecord(
    [observed, approval.modelAgent, approval.routes, approval.budget, approval.localOnly, approval.allowMemoryWrites],
    [
      { agent, model: { preference, destinationFingerprint } },
      agent,
      [route],
      preference.budget,
      preference.localOnly,
      agent.memoryMode === 'read-write',
    ],
  );
}
