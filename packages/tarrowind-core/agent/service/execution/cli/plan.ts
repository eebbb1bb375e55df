/** All that is settled before a CLI task has any effect: its context, its prompt and the conversation that it continues. */

import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { CliExecution } from '@tarrowind/shared/agent/views/agents.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import type { RunContext } from '../../context/create-run-context.ts';
import type { FrozenContext } from '../../context/frozen-context.ts';
import { completedForContinuation, ownedSaved } from '../../records/continuable.ts';
import { type CliRun, type LocalAgentRecord, type NativeRun, runKey, type SavedRun } from '../../run/run.ts';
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

export async function planCliTask(context: RunContext, run: CliTaskRun, identity: FolderIdentity): Promise<CliPlan> {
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
    ownedThreadId: await threadToContinue(run, identity),
  };
}

async function threadToContinue(run: CliTaskRun, identity: FolderIdentity): Promise<string | undefined> {
  const { conversation, scope, definition } = run.localAgent;
  if (!conversation) return undefined;
  const parent = await run.store.read<SavedRun>(runKey(conversation.parentRunId));
  const isOwn = ownedSaved(parent, { identity, cwd: run.cwd, scope }, definition.id);
  if (isOwn && parent.cli?.provider === run.cli.provider && completedForContinuation(parent))
    return parent.cli.sessionId;
  throw codedError('NATIVE_CONTINUATION_UNAVAILABLE', 'The previous CLI conversation is unavailable.');
}
