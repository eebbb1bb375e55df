import type {
  ActiveTaskEntry,
  CliModel,
  CliRuntime,
  CliSelection,
  LocalAgentDefinition,
  LocalAgentList,
  ProjectFeature,
  TaskHistoryPage,
} from '@tarrowind/shared/agent/views/agents.ts';
import type { LocalViewState, SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import type {
  EndpointDraft,
  EndpointHealth,
  ListedEndpoint,
  ModelEndpoint,
  ModelPreference,
  ProviderKeyStatus,
  SavedModelRef,
} from '@tarrowind/shared/agent/views/models.ts';
import type { AgentAccounts, AgentReadiness, AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import type { CancelAnswer, RunStatus, SavedFileCheck } from '@tarrowind/shared/agent/views/run-status.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { area, ask, asRecord, reply } from '../define.ts';

export interface AgentPreviewState {
  enabled: boolean;
  /** Whether it was enabled when the app started. */
  active: boolean;
  restartRequired: boolean;
}

export const agentPreview = area('agent-preview', {
  preview: ask<[], AgentPreviewState>({ name: 'get' }),
  setPreview: ask<[enabled: boolean], AgentPreviewState>({ name: 'set' }),
  restartPreview: ask<[], { restarting: boolean }>({ name: 'restart' }),
});

/** What the shell itself does for the agent panels. */
export const agentPage = area('agent-page', {
  /** Whether any task works or waits for an approval. It asks no service and loads nothing. */
  hasActiveTasks: ask<[], boolean>(),
  copyText: ask<[text: string], { copied: true }>(),
  /**
   * The window is about to close: the callback saves the task draft. Only a result whose `saved` is exactly true counts
   * as saved; a callback that fails does not.
   */
  onFlushLocalView: reply<{ saved: boolean }, { accepted: boolean }>((requestId, result) => [
    { requestId, saved: isRecord(result) && result.saved === true },
  ]),
});

export interface LocalTask {
  agentId: string;
  task: string;
  /** Becomes the run's id, so that the same request sent again starts nothing. */
  clientRequestId: string;
  modelOverride?: SavedModelRef;
  cliOverride?: CliSelection;
  featureId?: string;
  continueFromRunId?: string;
}

export interface LocalViewChange {
  agentId?: string;
  state: LocalViewState;
  expectedRevision: number;
  expectedScopeKey: string;
}

export interface ApprovalAnswer {
  runId: string;
  approvalId: string;
  turnId: string;
  decision: 'allow' | 'deny';
}

/** Not saved means that the user declined the dialog. */
export type SavedAgent = { saved: true; agent: LocalAgentDefinition } | { saved: false };

const aboutFolder = <Answer>(name: string) => ask<[cwd: string], Answer>({ name, shape: asRecord('cwd') });
const inFolder = <Fields, Answer>(name: string) => ask<[{ cwd: string } & Fields], Answer>({ name });

export const agent = area('agent', {
  available: ask<[], { available: boolean }>(),
  readiness: aboutFolder<AgentReadiness>('readiness'),
  projectCatalog: ask<[], AgentAccounts>({ name: 'project-catalog' }),
  workspaces: ask<[], AgentWorkspace[]>(),
  selectedWorkspace: ask<[], { root: string | null }>({ name: 'workspace.get' }),
  selectWorkspace: aboutFolder<{ saved: true }>('workspace.set'),

  localFeatures: aboutFolder<{ features: ProjectFeature[] }>('local.features'),
  localAgents: aboutFolder<LocalAgentList>('local.list'),
  saveLocalAgent: inFolder<{ agent: LocalAgentDefinition }, SavedAgent>('local.save'),
  localModels: ask<[cwd: string, provider: CodingCliId], { models: CliModel[] }>({
    name: 'local.models',
    shape: asRecord('cwd', 'provider'),
  }),
  localRuntimes: ask<[cwd: string, recheck?: CodingCliId], { runtimes: CliRuntime[] }>({
    name: 'local.runtimes',
    shape: (cwd, recheck) => [recheck ? { cwd, recheck } : { cwd }],
  }),
  signInLocalRuntime: inFolder<{ provider: CodingCliId }, { opened: boolean }>('local.sign-in'),

  getLocalView: inFolder<{ agentId?: string }, SavedView>('local.view.get'),
  saveLocalView: inFolder<LocalViewChange, { saved: true; revision: number }>('local.view.set'),
  localHistory: inFolder<{ agentId: string; beforeRunId?: string; limit?: number }, TaskHistoryPage>('local.history'),
  startLocalAgent: inFolder<LocalTask, { runId: string }>('local.start'),
  resumeLocalAgent: inFolder<{ agentId: string; runId: string }, { runId: string }>('local.resume'),
  activeTasks: ask<[], { tasks: ActiveTaskEntry[] }>({ name: 'local.active' }),
  status: ask<[runId: string, cwd: string], RunStatus>({ shape: asRecord('runId', 'cwd') }),
  answerApproval: inFolder<ApprovalAnswer, { accepted: true }>('approval.answer'),
  cancel: ask<[runId: string], CancelAnswer>({ shape: asRecord('runId') }),
  revealSavedFile: ask<[{ runId: string; name: string; cwd?: string }], { revealed: true }>({
    name: 'saved-file.reveal',
  }),
  checkSavedFiles: ask<[{ runId: string; cwd?: string }], { files: SavedFileCheck[] }>({ name: 'saved-files.check' }),

  preferences: aboutFolder<{ preferences: ModelPreference[] }>('preferences.get'),
  savePreference: inFolder<{ preference: ModelPreference }, { saved: true }>('preferences.set'),
  endpoints: aboutFolder<{ endpoints: ListedEndpoint[] }>('endpoints'),
  sync: aboutFolder<{ endpoints: ListedEndpoint[] }>('endpoints.sync'),
  discover: aboutFolder<{ endpoints: ModelEndpoint[] }>('endpoints.discover'),
  publish: inFolder<{ endpointId: string }, { synced: true }>('endpoint.publish'),
  approve: inFolder<{ endpoint: EndpointDraft }, { approved: boolean }>('endpoint.approve'),
  probe: inFolder<{ endpointId: string }, EndpointHealth>('endpoint.probe'),
  keyStatus: inFolder<{ endpointId: string }, ProviderKeyStatus>('key-status'),
  /** Never carries a key: the shell asks for it in a prompt of its own. */
  setupKey: inFolder<{ endpointId: string }, ProviderKeyStatus>('key-prompt'),
});
