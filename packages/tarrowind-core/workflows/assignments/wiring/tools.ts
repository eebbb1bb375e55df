/** Gives a stage's run its guard and the tools that its persona and its place in the workflow allow. */
import type { ModelTool } from '../../../agent/run-loop/tool.ts';
import type { StepExecutionContext } from '../../results/execution.ts';
import type { ActiveHandoff } from '../active-handoff.ts';
import { connectChats, connectTask } from './chat-tools.ts';
import { childTools } from './child-tools.ts';

export async function bindGuardAndTools(active: ActiveHandoff, stage: StepExecutionContext): Promise<void> {
  const { approval, service } = active.host;
  const { clientRequestId } = stage;
  // The guard is bound ahead of the tools, and just for a stage that carries a native child grant.
  if (stage.nativeGrantChild) service.slots.bindWorkflowGuard(active.slot, clientRequestId, stage.assertCurrent);

  const tools: ModelTool[] = [
    ...connectTask(active, stage),
    ...connectChats(active, stage),
    ...childTools(active, stage),
  ];
  // Stays falsy without a reviewed child policy; otherwise a copy carries the approval's id, so
  // the approval itself is left unchanged.
  const childPolicy = approval.reviewedChildPolicy && { ...approval.reviewedChildPolicy, approvalId: approval.id };
  // With no tools nothing is bound, and the child policy then does not reach the slot either.
  if (tools.length > 0) service.slots.bindWorkflowTools(active.slot, clientRequestId, tools, childPolicy);
}
