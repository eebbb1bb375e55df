/** A stage as a request to the local agent. */

import type { CliSelection } from '@tarrowind/shared/agent/views/agents.ts';
import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { sameRecord } from '../../agent/records/digests.ts';
import type { RunRequest } from '../../agent/records/local-agent.ts';
import type { NativeRunRequest } from '../../agent/service/run/run.ts';
import { unavailable } from '../refusals.ts';
import type { StepAssignment } from '../results/execution.ts';
import { agentOf, type RoleApproval } from '../role-approval.ts';
import { stepAssignmentText } from './assignment-text.ts';
import { isPlainExternalStep, stepModelRoutes, writesMemoryAsItsAgent } from './model-routes.ts';

/** The model and effort of a step that binds exactly the role's coding CLI, as its agent is saved. */
export function stepCliSelection(approval: RoleApproval, step: WorkflowStep): CliSelection {
  const { cliAgent: agent, nodeId } = approval;
  // The role must be purely a CLI role: one approved model route, a local-only approval or a
  // paused agent is enough to refuse it.
  unavailable.need(
    agent?.execution &&
      !agent.paused &&
      approval.routes.length === 0 &&
      !approval.localOnly &&
      writesMemoryAsItsAgent(approval),
  );
  unavailable.need(step.kind === 'task' && isPlainExternalStep(step) && !step.model_binding);
  // `kind` is dropped, and `provider` is only compared. What remains in `selection` is both
  // compared with the step's binding and returned as the override.
  const { kind, provider, ...selection } = agent.execution;
  // The expected binding is built from the approval and its agent, never from the step, so a step
  // that names another node, agent, provider or funding is refused.
  unavailable.need(
    sameRecord(step.cli_binding, {
      provider,
      funding: 'subscription',
      node_id: nodeId,
      agent_id: agent.id,
      ...selection,
    }),
  );
  return selection;
}

/**
 * The selection is checked before the text is made, so a step that does not match gives no
 * request. An empty or absent `featureId` is left out entirely.
 */
export function cliStepRequest(approval: RoleApproval, assignment: StepAssignment): RunRequest {
  const { clientRequestId, featureId } = assignment;
  const cliOverride = stepCliSelection(approval, assignment.step);
  const task = stepAssignmentText(approval, assignment);
  return {
    cwd: approval.cwd,
    task,
    agentId: agentOf(approval).id,
    clientRequestId,
    ...(featureId && { featureId }),
    cliOverride,
  };
}

/**
 * Unlike the CLI request, this one carries the approval's own budget, `localOnly` and
 * `allowMemoryWrites`. The budget is spread into a new object, so setting a field on the request's
 * budget leaves the approval as it was.
 */
export function modelStepRequest(
  approval: RoleApproval,
  assignment: StepAssignment,
  endpoints: readonly ListedEndpoint[],
): NativeRunRequest {
  const { cwd, budget, localOnly, allowMemoryWrites } = approval;
  const { clientRequestId, featureId } = assignment;
  const task = stepAssignmentText(approval, assignment);
  const models = stepModelRoutes(approval, assignment.step, endpoints);
  return {
    cwd,
    task,
    models,
    routingMode: 'fallback',
    budget: { ...budget },
    clientRequestId,
    ...(featureId && { featureId }),
    localOnly,
    allowMemoryWrites,
  };
}
