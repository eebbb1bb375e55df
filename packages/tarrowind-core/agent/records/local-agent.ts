/** A saved local agent, the request that gives it a task, and the draft of that request. */

import { type CodedError, codedError } from '@tarrowind/shared/agent/errors.ts';
import {
  CLI_SELECTION,
  CliSelection,
  optional,
  parseOrRefuse,
  plainText,
  SavedModelRef,
  StrictUuid,
  TaskText,
} from '@tarrowind/shared/agent/fields.ts';
import type * as agents from '@tarrowind/shared/agent/views/agents.ts';
import type * as drafts from '@tarrowind/shared/agent/views/drafts.ts';
import { closed, int } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider, effortHasModel, ReasoningEffort } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { z } from 'zod';

const CliExecution = closed({ kind: z.literal('cli'), provider: CliProvider, ...CLI_SELECTION }).refine(effortHasModel);
export type CliExecution = agents.CliExecution;

/** It runs on a saved model or through a coding CLI, never both. */
const LocalAgentDefinition = closed({
  id: StrictUuid,
  name: plainText(80),
  defaultModel: optional(SavedModelRef),
  execution: optional(CliExecution),
  cliTimeLimitMinutes: optional(int(1, 10_080)),
  paused: z.boolean(),
  maxConcurrentRuns: int(1, 3),
  memoryMode: optional(z.enum(['read', 'read-write'])),
}).refine(({ execution, defaultModel, cliTimeLimitMinutes }) =>
  execution ? !defaultModel : defaultModel !== undefined && cliTimeLimitMinutes === undefined,
);
export type LocalAgentDefinition = agents.LocalAgentDefinition;

export function parseLocalAgentDefinition(value: unknown): LocalAgentDefinition {
  return parseOrRefuse(LocalAgentDefinition, value, 'Invalid local agent definition');
}

const RunRequest = closed({
  cwd: z.string(),
  agentId: StrictUuid,
  task: TaskText.refine((task) => task.trim() !== ''),
  /** Becomes the run's id, so that a request sent twice starts one run. */
  clientRequestId: StrictUuid,
  modelOverride: optional(SavedModelRef),
  reasoningEffortOverride: optional(ReasoningEffort.nullable()),
  cliOverride: optional(CliSelection),
  continueFromRunId: optional(StrictUuid),
  featureId: optional(StrictUuid),
});
export type RunRequest = z.output<typeof RunRequest>;

export function parseRunRequest(value: unknown): RunRequest {
  return parseOrRefuse(RunRequest, value, 'Invalid local agent request');
}

const LocalViewState = closed({
  selectedAgentId: optional(StrictUuid.nullable()),
  selectedRunId: optional(StrictUuid.nullable()),
  draft: TaskText,
  draftMode: z.enum(['new', 'continue']),
  continueFromRunId: optional(StrictUuid),
  featureId: optional(StrictUuid),
  cli: optional(CliSelection),
  model: optional(SavedModelRef),
}).refine(({ draftMode, continueFromRunId }) => (draftMode === 'continue') === (continueFromRunId !== undefined));
export type LocalViewState = drafts.LocalViewState;

export function parseSavedView(value: unknown): LocalViewState {
  return parseOrRefuse(LocalViewState, value, viewUnavailable);
}

function viewUnavailable(): CodedError {
  return codedError('NATIVE_VIEW_UNAVAILABLE', 'Saved view unavailable');
}
