/** The agent form as one record, and what follows from it. */

import type { CliRuntime, CliSelection, LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelEndpoint, SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { cliSelection } from '../workspace/cli-models.ts';
import { cliName, dotted, type ModelSource, modelSource } from '../workspace/runtime-labels.ts';

export type Runtime = 'cli' | ModelSource;

export interface AgentDraft {
  id: string;
  /** The name under which the agent is saved; null for a new one. */
  savedName: string | null;
  name: string;
  runtime: Runtime;
  provider: CodingCliId;
  cli: CliSelection;
  /** The default model last chosen under each runtime, so that switching back restores it. */
  models: Partial<Record<ModelSource, SavedModelRef>>;
  timeLimit: string;
  tasksAtOnce: string;
  paused: boolean;
  remembers: boolean;
}

const STATE_NOTES: Record<CliRuntime['state'], string> = {
  ready: 'CLI ready',
  missing: 'CLI not found',
  'sign-in-required': 'CLI found, sign-in needed',
  unavailable: 'CLI could not be checked',
};

export function newDraft(id: string, clis: readonly CliRuntime[]): AgentDraft {
  return {
    id,
    savedName: null,
    name: '',
    runtime: clis.some(({ state }) => state === 'ready') ? 'cli' : 'api',
    provider: 'codex',
    cli: {},
    models: {},
    timeLimit: '',
    tasksAtOnce: '1',
    paused: false,
    remembers: false,
  };
}

export function draftOf(agent: LocalAgentDefinition, connections: readonly ModelEndpoint[]): AgentDraft {
  const { execution, defaultModel } = agent;
  const runtime = defaultModel ? modelSource(defaultModel, connections) : 'cli';
  return {
    id: agent.id,
    savedName: agent.name,
    name: agent.name,
    runtime,
    provider: execution?.provider ?? 'codex',
    cli: cliSelection(execution?.model, execution?.effort),
    models: defaultModel ? { [runtime]: defaultModel } : {},
    timeLimit: String(agent.cliTimeLimitMinutes ?? ''),
    tasksAtOnce: String(agent.maxConcurrentRuns),
    paused: agent.paused,
    remembers: agent.memoryMode === 'read-write',
  };
}

/** The first of the runtime's saved models until one is chosen; none when the chosen one is gone. */
export function defaultModelOf(draft: AgentDraft, choices: readonly SavedModelRef[]): SavedModelRef | undefined {
  if (draft.runtime === 'cli') return undefined;
  const wanted = draft.models[draft.runtime];
  if (!wanted) return choices[0];
  return choices.find(({ endpointId, model }) => endpointId === wanted.endpointId && model === wanted.model);
}

/** @param defaultModel absent for an agent that runs a CLI */
export function definitionOf(draft: AgentDraft, defaultModel: SavedModelRef | undefined): LocalAgentDefinition {
  const cli = {
    execution: { kind: 'cli' as const, provider: draft.provider, ...draft.cli },
    ...(draft.timeLimit && { cliTimeLimitMinutes: Number(draft.timeLimit) }),
  };
  return {
    id: draft.id,
    name: draft.name.trim(),
    ...(defaultModel ? { defaultModel } : cli),
    paused: draft.paused,
    memoryMode: draft.remembers ? 'read-write' : 'read',
    maxConcurrentRuns: Number(draft.tasksAtOnce),
  };
}

export function cliEntryLabel(provider: CodingCliId, cli: CliRuntime | undefined): string {
  const note = cli?.support === 'unsupported' ? 'not supported on this computer yet' : cli && STATE_NOTES[cli.state];
  return dotted(cliName(provider), note);
}

/** Which ways of setting a CLI up are offered. */
export function cliOffers(cli: CliRuntime | undefined): Record<'signIn' | 'locate' | 'install', boolean> {
  const isFound = cli?.state === 'ready' || cli?.state === 'sign-in-required';
  const canWork = cli?.support !== 'unsupported';
  return {
    signIn: isFound && cli.support === 'supported',
    locate: canWork && !isFound,
    install: canWork && cli?.state === 'missing',
  };
}
