/** All that is settled before a CLI task has any effect: its context, its prompt and the conversation that it continues. */

import type { CliExecution } from '@tarrowind/shared/agent/views/agents.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { RunContext } from '../../context/create-run-context.ts';
import type { FrozenContext } from '../../context/frozen-context.ts';
import type { CliRun, LocalAgentRecord, NativeRun } from '../../run/run.ts';
import { cliPrompt } from './prompt.ts';

export type CliTaskRun = NativeRun & { cli: CliRun; localAgent: LocalAgentRecord };

export interface CliPlan {
  frozen: FrozenContext;
  /** The service's session, to which the turn and its usage are reported. */
  sessionId: string;
  prompt: string;
  execution: CliExecution;
  ownedThreadId: string | undefined;
}

export function isCliTask(run: NativeRun): run is CliTaskRun {
  return run.cli !== undefined && run.localAgent !== undefined;
}

export async function planCliTask(context: RunContext, run: CliTaskRun): Promise<CliPlan> {
  const { snapshot, request, cli, localAgent } = run;
  const frozen = await context.freeze(run);
  const { sessionId, limitedEnrichment = false } = frozen;
  if (!sessionId) throw new Failure(UNEXPLAINED, 'Invalid native session receipt');
  if (limitedEnrichment) snapshot.contextNotice = 'required-only';
  const { task, allowMemoryWrites = false } = request;
  return {
    frozen,
    sessionId,
    prompt: cliPrompt({ task, bundle: frozen.context.bundle, limitedEnrichment, allowMemoryWrites }),
    execution: { ...localAgent.definition.execution, kind: 'cli', provider: cli.provider },
    ownedThreadId: localAgent.conversation?.sessionId,
  };
}
