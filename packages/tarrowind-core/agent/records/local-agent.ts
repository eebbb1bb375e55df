/** The checks of a saved local agent, of the request that gives it a task, and of the draft of that request. */

import { type CodedError, codedError } from '@tarrowind/shared/agent/errors.ts';
import { optional, parseOrRefuse, TaskText } from '@tarrowind/shared/agent/fields.ts';
import { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import { ReasoningEffort } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { z } from 'zod';
import { agentTable, anyFolder } from '../service/requests/table.ts';

/**
 * Like the other parsers here, it returns the checked value or throws; this refusal is given as a
 * bare message.
 */
export function parseLocalAgentDefinition(value: unknown): LocalAgentDefinition {
  return parseOrRefuse(LocalAgentDefinition, value, 'Invalid local agent definition');
}

/** A paired device may also choose the effort. */
const RunRequest = agentTable.startLocalAgent.takes.extend({
  ...anyFolder,
  reasoningEffortOverride: optional(ReasoningEffort.nullable()),
});
/**
 * The request as it comes out of the schema, not as a sender may write it.
 */
export type RunRequest = z.output<typeof RunRequest>;

export function parseRunRequest(value: unknown): RunRequest {
  return parseOrRefuse(RunRequest, value, 'Invalid local agent request');
}

/**
 * The draft must pass the same check as a task's text. A run to continue must be named exactly in
 * the mode "continue": that mode without an id compares true with false and is refused, and so is
 * "new" with one. An id that is absent or empty skips the UUID check.
 */
const SavedDraft = LocalViewState.refine(({ draft }) => TaskText.safeParse(draft).success)
  .refine(({ draftMode, continueFromRunId }) => (draftMode === 'continue') === (continueFromRunId !== undefined))
  .refine(({ selectedAgentId, selectedRunId, continueFromRunId, featureId }) =>
    [selectedAgentId, selectedRunId, continueFromRunId, featureId].every((id) => !id || isUuid(id)),
  );

/**
 * The refusal is passed as a function, not called here, because it needs a code beside its
 * message.
 */
export function parseSavedView(value: unknown): LocalViewState {
  return parseOrRefuse(SavedDraft, value, viewUnavailable);
}

function viewUnavailable(): CodedError {
  return codedError('NATIVE_VIEW_UNAVAILABLE', 'Saved view unavailable');
}
