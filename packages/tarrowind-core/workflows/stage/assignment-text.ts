/** The task that a role's agent gets for a stage: who assigned it, the persona, the step and the peer's input. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sameRecord } from '../../agent/records/digests.ts';
import { unavailable } from '../refusals.ts';
import type { StepAssignment } from '../results/execution.ts';
import { agentOf, hasCapability, onlyReadsMemory, type RoleApproval } from '../role-approval.ts';
import { coverSkills } from '../skills.ts';
import { assignmentInstructions as told } from './assignment-instructions.ts';

const MAX_LENGTH = 32_000;
/**
 * Holds for roles with a cliAgent. The length is that of the JSON string, so a line break inside a
 * text counts as two characters.
 */
const MAX_CLI_LENGTH = 30_000;
/** A sentence or two. A role that leaves less could only refuse its stages. */
const SHORTEST_STAGE = 200;

/** Whether an input says that its stage must wait until the user has granted it children. */
export function asksForPermission(input: unknown): boolean {
  // The input may be anything, null included, so it must be a record before its member is read;
  // otherwise the answer is false.
  return isRecord(input) && sameRecord(input.native_grant_setup, { version: 1, wait_for_permission: true });
}

/** One that is too long is refused, not cut. */
export function stepAssignmentText(approval: RoleApproval, assignment: StepAssignment): string {
  const { step, persona } = assignment;
  // A step without an executor binding passes, because the approval's own id stands in for the
  // missing one. A step bound to another approval is refused.
  unavailable.need(
    sameRecord(persona, approval.persona) && (step.executor_binding?.approval_id ?? approval.id) === approval.id,
  );
  // All of these must hold before any text is written. A role without snapshots passes the skill
  // test only if its persona binds no skills.
  unavailable.need(
    mayWaitAsAsked(approval, assignment) &&
      isChildAsClaimed(approval, assignment) &&
      isGrantedAsClaimed(approval, assignment) &&
      coverSkills(approval.skillSnapshots ?? [], approval.persona),
  );

  const text = writeAssignment(approval, assignment);
  unavailable.need(text.length <= longestFor(approval));
  return text;
}

/**
 * A CLI role whose own text takes 29,850 characters leaves 150, which is under 200, so the answer
 * is false.
 */
export function leavesRoomForStage(approval: RoleApproval): boolean {
  return roomForStage(approval) >= SHORTEST_STAGE;
}

/** What is left at most for a stage's instructions and its input, beside all that the role itself says. */
export function roomForStage(approval: RoleApproval): number {
  // Writes a stage with an empty task and empty instructions through the same function as a real
  // one and subtracts its length from the limit. The approval's id stands in for the other ids, so
  // the figure holds for ids of that length. It is negative when the role's own text is already
  // over the limit.
  const { persona, cliAgent, nodeId } = approval;
  // Without an execution this stays undefined, and the runtime is then left out of the JSON.
  const cli_binding = cliAgent?.execution && {
    ...cliAgent.execution,
    funding: 'subscription' as const,
    node_id: nodeId,
    agent_id: cliAgent.id,
  };
  const id = approval.id;
  const step = { id, kind: 'task', instructions: '', cli_binding } as StepAssignment['step'];
  const stage = {
    handoffId: id,
    runId: id,
    clientRequestId: id,
    step,
    persona,
    input: { task: '' },
  };
  return longestFor(approval) - writeAssignment(approval, stage).length;
}

function longestFor({ cliAgent }: RoleApproval): number {
  return cliAgent ? MAX_CLI_LENGTH : MAX_LENGTH;
}

/**
 * Spreading false or undefined adds nothing, so a member whose condition fails is absent rather
 * than null. A private child gets neither delegation nor conversation instructions, while a
 * granted child loses only delegation. The stage measured by roomForStage has no child claim and
 * no task connection, so the instructions for those come out of the room it reports.
 */
function writeAssignment(approval: RoleApproval, assignment: StepAssignment): string {
  const { step, persona, input, nativeChild, nativeGrantChild } = assignment;
  const isPrivate = nativeChild?.privateResult !== undefined;
  return JSON.stringify({
    kind: 'approved_native_workflow_step',
    execution_context: executionContext(approval, assignment),
    ...(input.task_connection === 1 && { task_connection: { instructions: told.taskConnection } }),
    persona: { id: persona.id, revision: persona.revision, instructions: persona.instructions, checks: persona.checks },
    skills: approval.skillSnapshots ?? [],
    ...(nativeGrantChild && {
      privateNativeGrant: { mode: 'native_parent_only', instructions: told.privateNativeGrant },
    }),
    ...(isPrivate && { privateResult: { mode: 'human_only', instructions: told.privateResult } }),
    step: { id: step.id, kind: step.kind, instructions: step.instructions, condition: step.condition },
    input,
    ...(approval.reviewedChildPolicy &&
      !isPrivate &&
      !nativeGrantChild && { childDelegation: { instructions: told.childDelegation } }),
    ...(hasCapability(approval, 'agent_chat') && !isPrivate && { conversation: { instructions: told.conversation } }),
  });
}

/**
 * Account, project, node and workspace come from the approval; only the run, the handoff and the
 * step with its runtime come from the assignment. A model or effort that is not set is written as
 * null, so its key stays in the text.
 */
function executionContext(approval: RoleApproval, { runId, handoffId, step }: StepAssignment) {
  const cli = step.cli_binding;
  return {
    version: 1,
    source: 'tarrowind_verified_assignment',
    workflow_run_id: runId,
    handoff_id: handoffId,
    step_id: step.id,
    account_id: approval.accountId,
    project_id: approval.projectId,
    node_id: approval.nodeId,
    workspace: approval.cwd,
    runtime: cli && {
      kind: 'cli',
      agent_id: cli.agent_id,
      agent_name: approval.cliAgent?.name,
      provider: cli.provider,
      model: cli.model ?? null,
      effort: cli.effort ?? null,
      funding: cli.funding,
    },
    handling: told.handling,
  };
}

/**
 * An input without the member passes at once. Any other value, even a malformed one, must be the
 * exact request, made to a role that may delegate and only reads memory, for a stage that is not
 * itself a child.
 */
function mayWaitAsAsked(approval: RoleApproval, { input, nativeChild, nativeGrantChild }: StepAssignment): boolean {
  if (input.native_grant_setup === undefined) return true;
  const isParent =
    approval.reviewedChildPolicy !== undefined &&
    hasCapability(approval, 'agent_delegation') &&
    onlyReadsMemory(approval);
  return asksForPermission(input) && isParent && !nativeChild && !nativeGrantChild;
}

/** The service says in the clear whose child this is; the sealed input must say the same. */
function isChildAsClaimed(approval: RoleApproval, { input, nativeChild }: StepAssignment): boolean {
  // Without a claim in the clear, the sealed input may not name a child either.
  if (!nativeChild) return input.native_child === undefined;
  // Taken out before the comparison, so the sealed claim is matched against the remaining members.
  const { sameHost, ...named } = nativeChild;
  if (
    !sameRecord(input.native_child, named) ||
    named.approvalId !== approval.id ||
    named.agentId !== agentOf(approval).id
  )
    return false;
  // An ordinary child passes here. A private one also needs a role that writes no memory and a
  // task whose hash is the one in the claim.
  return !named.privateResult || (!approval.allowMemoryWrites && hashOf(input.task) === named.taskHash);
}

/**
 * Unlike an ordinary child, a granted one is refused for any role that writes memory. The claim is
 * compared whole, its recipient must be this role and agent, and it cannot come together with a
 * nativeChild claim.
 */
function isGrantedAsClaimed(
  approval: RoleApproval,
  { input, nativeChild, nativeGrantChild: claim }: StepAssignment,
): boolean {
  if (!claim) return input.native_grant_child === undefined;
  const { approval_id, agent_id } = claim.policy.recipient;
  const isRecipient = approval_id === approval.id && agent_id === agentOf(approval).id && !approval.allowMemoryWrites;
  return (
    isRecipient && !nativeChild && sameRecord(input.native_grant_child, claim) && hashOf(input.task) === claim.task_hash
  );
}

/**
 * A task that is not a string has no hash, so it cannot match a claimed one.
 */
function hashOf(task: unknown): string | undefined {
  return typeof task === 'string' ? sha256Hex(task) : undefined;
}
