/** The tools that a run offers its CLI, and the permission that each use of them needs. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { startTaskMemoryBridge, type TaskMemoryBridge } from '../../../cli/task-memory/bridge.ts';
import type { ModelTool } from '../../../run-loop/tool.ts';
import { localScope } from '../../access/folders.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import { hasCliConsent, savedAgent } from '../../agents/saved-agents.ts';
import type { RunContext } from '../../context/create-run-context.ts';
import type { CliPlan, CliTaskRun } from './plan.ts';

export function openTaskTools(
  { authority, context, log }: { authority: LiveAuthority; context: RunContext; log: Logger },
  run: CliTaskRun,
  { frozen }: CliPlan,
): Promise<TaskMemoryBridge> {
  // Drops the value but not the failure: if the authority check rejects, so does this, and the
  // effect it precedes must not go ahead.
  const beforeEffect = async () => void (await authority.current(run));
  // Reads the agent from the store anew instead of relying on run.localAgent, so an agent that was
  // deleted, moved to another provider or lost its consent during the task is refused at its next
  // call. A missing agent gives an undefined provider, which differs from the run's, so the
  // consent check after it only sees an agent that exists.
  const authorize = async () => {
    const { loginAccountId } = await authority.current(run);
    const place = { store: run.store, scope: localScope(run, run.cwd) };
    const agent = await savedAgent(place, run.localAgent.definition.id);
    if (agent?.execution?.provider !== run.cli.provider || !(await hasCliConsent(place, agent, loginAccountId))) {
      throw new Failure(UNEXPLAINED, 'Task memory permission changed');
    }
  };
  // The bridge authorises before each call, which is the live check that a workflow's tools need.
  const tools: ModelTool[] = [...context.tools(run, frozen, beforeEffect), ...(run.attempt.workflowTools ?? [])];
  // The bridge gets the signal of this attempt's controller, the same one that SessionEvents
  // aborts when the session fails.
  return startTaskMemoryBridge({
    runId: run.snapshot.id,
    signal: run.attempt.controller.signal,
    authorize,
    tools,
    log,
  });
}
