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
  copyText: ask<[text: string], { copied: true }>(),
  /**
   * The window is about to close: the callback saves the task draft. Only a result whose `saved` is exactly true counts
   * as saved; a callback that fails does not.
   */
  onFlushLocalView: reply<{ saved: boolean }, { accepted: boolean }>((requestId, result) => [
    { requestId, saved: isRecord(result) && result.saved === true },
  ]),
});

interface LocalTask {
  agentId: string;
  task: string;
  clientRequestId: string;
  modelOverride?: unknown;
  cliOverride?: unknown;
  featureId?: string;
  continueFromRunId?: string;
}

interface LocalViewChange {
  agentId?: string;
  state: unknown;
  expectedRevision: unknown;
  expectedScopeKey: unknown;
}

const aboutFolder = (name: string) => ask<[cwd: string], unknown>({ name, shape: asRecord('cwd') });
const inFolder = <Fields>(name: string) => ask<[{ cwd: string } & Fields], unknown>({ name });

export const agent = area('agent', {
  available: ask<[], { available: boolean }>(),
  readiness: aboutFolder('readiness'),
  projectCatalog: ask<[], { defaultAccountId: string | null; accounts: { id: string; name: string }[] }>({
    name: 'project-catalog',
  }),
  workspaces: ask<[], unknown>(),
  selectedWorkspace: ask<[], unknown>({ name: 'workspace.get' }),
  selectWorkspace: aboutFolder('workspace.set'),

  localFeatures: aboutFolder('local.features'),
  localAgents: aboutFolder('local.list'),
  saveLocalAgent: inFolder<{ agent: unknown }>('local.save'),
  localModels: ask<[cwd: string, provider: CodingCliId], unknown>({
    name: 'local.models',
    shape: asRecord('cwd', 'provider'),
  }),
  localRuntimes: ask<[cwd: string, recheck?: CodingCliId], unknown>({
    name: 'local.runtimes',
    shape: (cwd, recheck) => [recheck ? { cwd, recheck } : { cwd }],
  }),
  signInLocalRuntime: inFolder<{ provider: CodingCliId }>('local.sign-in'),

  getLocalView: inFolder<{ agentId?: string }>('local.view.get'),
  saveLocalView: inFolder<LocalViewChange>('local.view.set'),
  localHistory: inFolder<{ agentId: string; beforeRunId?: string; limit?: number }>('local.history'),
  startLocalAgent: inFolder<LocalTask>('local.start'),
  resumeLocalAgent: inFolder<{ agentId: string; runId: string }>('local.resume'),
  activeTasks: ask<[], unknown>({ name: 'local.active' }),
  status: ask<[runId: string, cwd: string], unknown>({ shape: asRecord('runId', 'cwd') }),
  answerApproval: inFolder<{ runId: string; approvalId: string; turnId: string; decision: string }>('approval.answer'),
  cancel: ask<[runId: string], unknown>({ shape: asRecord('runId') }),
  revealSavedFile: ask<[{ runId: string; name: string; cwd?: string }], unknown>({ name: 'saved-file.reveal' }),
  checkSavedFiles: ask<[{ runId: string; cwd?: string }], unknown>({ name: 'saved-files.check' }),

  preferences: aboutFolder('preferences.get'),
  savePreference: inFolder<Record<string, unknown>>('preferences.set'),
  endpoints: aboutFolder('endpoints'),
  sync: aboutFolder('endpoints.sync'),
  discover: aboutFolder('endpoints.discover'),
  publish: inFolder<Record<string, unknown>>('endpoint.publish'),
  approve: inFolder<{ endpoint: { baseUrl: string; name: string } }>('endpoint.approve'),
  probe: inFolder<Record<string, unknown>>('endpoint.probe'),
  keyStatus: inFolder<Record<string, unknown>>('key-status'),
  /** Never carries a key: the shell asks for it in a prompt of its own. */
  setupKey: inFolder<{ endpointId: string }>('key-prompt'),
});
