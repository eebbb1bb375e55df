/*
 * Decides whether a request still matches an agent's saved model: one selection, the same settings
 * and budget, and token limits no higher than the saved ones.
 */
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { sameRecord } from '../../../records/digests.ts';
import type { NativeRunRequest } from '../../run/run.ts';

/** A workflow's request may lower the saved model's output limit and context window, and change nothing else. */
export function fitsSavedModel(
  request: NativeRunRequest,
  agent: LocalAgentDefinition,
  preference: ModelPreference,
): boolean {
  const [selection, ...more] = request.models;
  if (selection?.endpointId !== preference.endpointId || more.length > 0) return false;
  const { maxOutputTokens, contextWindow } = preference.model;
  const { model } = selection;
  // The saved limits replace the requested ones before the last comparison, so only other
  // differences count there. With 8000 output tokens saved, 4000 passes and 9000 fails. A context
  // window may be left out only if none is saved.
  return (
    request.localOnly === preference.localOnly &&
    request.allowMemoryWrites === (agent.memoryMode === 'read-write') &&
    sameRecord(request.budget, preference.budget) &&
    isAtMost(model.maxOutputTokens, maxOutputTokens) &&
    (model.contextWindow === undefined ? contextWindow === undefined : isAtMost(model.contextWindow, contextWindow)) &&
    sameRecord({ ...model, maxOutputTokens, contextWindow }, preference.model)
  );
}

function isAtMost(tokens: number, limit = Infinity): boolean {
  return Number.isSafeInteger(tokens) && tokens >= 1 && tokens <= limit;
}
