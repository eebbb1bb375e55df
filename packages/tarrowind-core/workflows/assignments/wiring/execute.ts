/**
 * Has a stage worked by the role's agent, a coding CLI or a model. The agent service asks who is signed in before and
 * after a run; when that meets an outage the request is repeated, which gives the same run and never a second one.
 */
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { executionAccounting, executionStatus } from '../../results/accounting.ts';
import type { StepExecution, StepExecutionContext } from '../../results/execution.ts';
import { agentOf } from '../../role-approval.ts';
import { cliStepRequest, modelStepRequest } from '../../stage/run-requests.ts';
import type { ActiveHandoff } from '../active-handoff.ts';
import { bindingOfRole, canBeRestored } from '../inbox.ts';
import { endpointsOf } from './claim-binding.ts';
import { waitForGrant } from './permission-wait.ts';
import { bindGuardAndTools } from './tools.ts';

export async function executeStage(active: ActiveHandoff, stage: StepExecutionContext): Promise<StepExecution> {
  const { approval, service } = active.host;
  await active.recheck();
  const run = await (approval.cliAgent ? runWithCli : runWithModel)(active, stage, agentOf(approval));
  // The role may have changed while the agent worked. A throw here keeps the finished run from
  // being handed on as a result.
  await active.recheck();
  const { evidence, invocationIds, usage } = await active.retried(() => service.readEvidence(run.id, approval.cwd));
  const accounting = executionAccounting(usage, approval.budget, approval.cliAgent ? 'guided-cli' : 'native');
  // Undefined when the stage got no file tools; the spread below then leaves the key out
  // altogether.
  const workflowFiles = await active.taskFiles?.files();
  const value = {
    ...run,
    text: appendExpiredChildNote(run.text, [...active.expiredChildren]),
    ...(workflowFiles && { workflowFiles }),
  };
  // The status is judged from the run itself, not from the text with the note added.
  return { status: executionStatus(run, accounting), value, evidence, invocationIds, accounting };
}

async function runWithCli(
  active: ActiveHandoff,
  stage: StepExecutionContext,
  agent: LocalAgentDefinition,
): Promise<RunStatus> {
  const { approval, service } = active.host;
  // Built before the wait, so a stage whose request cannot be built fails without the user being
  // asked for a permission.
  const request = cliStepRequest(approval, stage);
  // The wait comes before the tools are bound and the run starts, so the agent does not begin
  // while its children still lack a grant.
  await waitForGrant(active, stage);
  await bindGuardAndTools(active, stage);
  return active.retried(() => service.stageRuns.runLocalAndWait(request, agent, stage.signal, active.slot));
}

async function runWithModel(
  active: ActiveHandoff,
  stage: StepExecutionContext,
  agent: LocalAgentDefinition,
): Promise<RunStatus> {
  const { approval, service } = active.host;
  const { handoffId, leaseId, runId: workflowRunId, claimDigest, signal } = stage;
  const request = modelStepRequest(approval, stage, await endpointsOf(active));
  // A stage that has been through its wait must not enter it again: called without a deadline,
  // `waitForGrant` would allow a whole new waiting period.
  if (!stage.permissionWaitPassed) await waitForGrant(active, stage);
  await bindGuardAndTools(active, stage);
  if (canBeRestored(approval)) {
    const binding = { ...bindingOfRole(active.standing.onDevice), handoffId, leaseId, workflowRunId, claimDigest };
    // Done before the run starts, so the slot is already tied to this lease and claim when the
    // work begins.
    service.slots.bindWorkflowRecovery(active.slot, stage.clientRequestId, binding, stage.assertCurrent);
  }
  const way = stage.recovering ? 'restoreModelAndWait' : 'runModelAndWait';
  // The request is built once, outside `retried`, so every attempt sends the same one and can meet
  // the run that an earlier attempt started.
  return active.retried(() => service.stageRuns[way](request, agent, signal, active.slot));
}

function appendExpiredChildNote(text: string, ids: readonly string[]): string {
  if (ids.length === 0) return text;
  // With the text "Done." and two ids, the result is "Done.", an empty line, and a note that
  // begins with "2 delegated child tasks"; one id gives "1 delegated child task". Without any text
  // the note stands alone.
  const note = `[Vextal] ${ids.length} delegated child task${ids.length === 1 ? '' : 's'} did not return a result: the permission ended before the result was accepted. Not completed: ${ids.join(', ')}.`;
  return text === '' ? note : `${text}\n\n${note}`;
}
