/**
 * Runs one coding task on the real loop, store and tools, without the service around them: to be tried, and killed.
 * Its one argument is a `TaskOrder` as JSON. It prints a JSON line for each piece of text, and last the result.
 */
import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { endOrphanedProcesses } from '@tarrowind/shared/processes/process-notes.ts';
import { ApiClient } from '../../engine/api/client.ts';
import type { CodingApprovalRequest } from '../coding/action/coding-approvals.ts';
import { CodingActionTool } from '../coding/coding-action.ts';
import { worktreesFolder } from '../coding/worktrees-folder.ts';
import { createProviderAdapter } from '../providers/adapter.ts';
import { runAgentLoop } from '../run-loop/run-agent-loop.ts';
import { AgentStore } from '../store/agent-store.ts';
import { OperationJournal } from '../store/operation-journal.ts';
import { memoryVault } from './memory-vault.ts';

export interface TaskOrder {
  runId: string;
  task: string;
  repository: string;
  /** For the store and the worktrees. */
  directory: string;
  /** In base64: the same for each start that is to find the records of the one before. */
  storeKey: string;
  /** Its name is the play. */
  model: ModelSpec;
  baseUrl: string;
  /** The program for commands. */
  runtime: string;
  /** What the user would allow. */
  allowed: CodingApprovalRequest['kind'][];
  /** For the edit broker of the stand-in service. */
  login: { accountId: string; projectId: string; accessToken: string };
}

export type TaskLine = { text: string } | { result: RunResult };

const order: TaskOrder = JSON.parse(process.argv[2]!);
const { runId, model, login } = order;
const print = (line: TaskLine) => console.log(JSON.stringify(line));

const parentDirectory = worktreesFolder(order.directory);
await endOrphanedProcesses(parentDirectory);
const vault = memoryVault(new Map([['native-agent:storage:trial', order.storeKey]]));
const store = new AgentStore(order.directory, vault, 'trial');
const api = new ApiClient({ baseUrl: buildSettings.apiBaseUrl, getAccessToken: () => login.accessToken });
const { tool } = new CodingActionTool({
  repository: order.repository,
  parentDirectory,
  runId,
  store,
  commandRuntime: async () => order.runtime,
  current: async () => ({ ...login, subject: 'trial', captureMode: 'normal', api }),
  approve: async ({ kind }) => order.allowed.includes(kind),
  beforeEffect: async () => {},
  workspace: () => {},
});

const result = await runAgentLoop({
  runId,
  task: order.task,
  model,
  budget: { maxTurns: 20, maxTokens: 1_000_000, maxCostUsd: 10 },
  provider: createProviderAdapter({ protocol: model.protocol, endpoint: order.baseUrl, apiKey: '' }),
  tools: [tool],
  resolve: async () =>
    ({ auditId: null, bundleId: null, manifestHash: 'none', generation: 1, source: 'local' }) as const,
  render: () => '',
  permission: async () => true,
  journal: new OperationJournal(store, runId),
  journalTimeoutMs: 100_000,
  report: async () => {},
  guard: async () => {},
  onText: (text) => print({ text }),
});
print({ result });
