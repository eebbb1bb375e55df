/** Makes a task the next turn of a finished task's conversation. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { endpointFingerprint } from '../../../connections/approval.ts';
import type { RunRequest } from '../../../records/local-agent.ts';
import type { Folder } from '../../access/folders.ts';
import type { Ground } from '../../access/ground.ts';
import type { ModelConnections } from '../../connections/model-connections.ts';
import {
  continuationAllowed,
  fitsHistory,
  followUpKey,
  followUpOf,
  ownedSaved,
  sessionOf,
  turnsThrough,
} from '../../records/continuable.ts';
import { type ContinuedConversation, isUnderWay, runKey, type SavedRun } from '../../run/run.ts';

export interface FollowUp {
  folder: Folder;
  parentRunId: string;
  request: RunRequest;
  /** One of the two. */
  provider: CodingCliId | undefined;
  preference: ModelPreference | undefined;
}

/** From inside the admission queue. Ends by marking the parent as followed up, so that no conversation forks. */
export async function prepareContinuation(
  { runs, policy }: Ground,
  connections: ModelConnections,
  followUp: FollowUp,
): Promise<ContinuedConversation> {
  const { folder, parentRunId, request, provider } = followUp;
  const { store } = folder;
  const parent = await store.read<SavedRun>(runKey(parentRunId));
  // A missing record, another project's task and another agent's task all get this one refusal,
  // which does not say which it was.
  if (!ownedSaved(parent, folder, request.agentId)) {
    throw new AgentRefusal(
      'NATIVE_CONTINUATION_UNAVAILABLE',
      'The previous task is unavailable in this project and agent.',
    );
  }
  // Both are asked: the runs executing in this process, and the state that the parent's record was
  // saved with.
  if (runs.isExecuting(parentRunId) || isUnderWay(parent.snapshot)) {
    throw new AgentRefusal('NATIVE_CONTINUATION_RUNNING');
  }
  if (!(await continuationAllowed(parent, store))) {
    throw new AgentRefusal('NATIVE_CONTINUATION_UNCERTAIN');
  }
  if (parent.request.featureId !== request.featureId) {
    throw codedError(
      'NATIVE_CONTINUATION_FEATURE',
      'Continue with this conversation’s original feature, or start a new task.',
    );
  }
  if (provider && parent.cli?.provider !== provider) {
    throw new AgentRefusal(
      'NATIVE_CONTINUATION_MODEL',
      'Continue with this conversation’s original CLI, or start a new task.',
    );
  }
  // A CLI's conversation is held to its provider, a model's to its connection, so that the history
  // goes on where it began.
  if (!provider && !(await isSameConnection(parent, followUp, connections))) {
    throw new AgentRefusal('NATIVE_CONTINUATION_MODEL');
  }

  const turns = turnsThrough(parent);
  if (!fitsHistory(turns)) throw new AgentRefusal('NATIVE_CONTINUATION_LIMIT');
  const childId = request.clientRequestId;
  // With no follow-up yet, the fallback makes both sides equal and the check passes. If the marker
  // names child A, a repeat with id A passes too, while id B is refused.
  if (((await followUpOf(parentRunId, store)) ?? childId) !== childId) {
    throw new AgentRefusal('NATIVE_CONTINUATION_FORK');
  }
  // The folder is checked afresh, and the policy is asked about the memory setting that the parent
  // ran with.
  policy.assertCapturePolicy(await folder.check(), parent.request.allowMemoryWrites);
  // Written after the last refusal, so a refused request marks nothing, and before the child
  // itself is saved.
  await store.write(followUpKey(parentRunId), { childId });

  // The root is handed down: following A gives root A, and following its child B gives parent B
  // but still root A. The coding workspace likewise falls back to the one that the conversation
  // already had.
  const earlier = parent.localAgent?.conversation;
  const sessionId = sessionOf(parent);
  const codingWorkspace = parent.snapshot.codingWorkspace ?? earlier?.codingWorkspace;
  return {
    parentRunId,
    rootRunId: earlier?.rootRunId ?? parentRunId,
    ...(sessionId && { sessionId }),
    ...(codingWorkspace && { codingWorkspace }),
    turns,
  };
}

async function isSameConnection(
  parent: SavedRun,
  { folder, preference }: FollowUp,
  connections: ModelConnections,
): Promise<boolean> {
  const before = parent.localAgent?.preference;
  if (!before || before.endpointId !== preference?.endpointId) return false;
  if (before.model.model !== preference.model.model || before.model.protocol !== preference.model.protocol)
    return false;
  const { endpoint } = await connections.endpoint(folder.identity, preference.endpointId);
  // The same endpoint id is not enough. The fingerprint was taken when the parent started, so an
  // endpoint whose fingerprint has changed since then no longer counts as the same connection.
  return endpointFingerprint(endpoint) === parent.destinations[0];
}
