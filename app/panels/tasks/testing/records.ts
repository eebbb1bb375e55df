/*
 * Fixed records that the task tests share: ids, two agents, the CLI runtimes and the status of a
 * run. The simulated host hands them out as its answers, and tests spread changes over them.
 */
import type { CliRuntime, ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { provider, SHOP } from '../../testing/records.ts';

/**
 * Ids differ only in their last twelve digits, so `idOf(1)` ends in `000000000001` and equal
 * numbers give equal ids.
 */
export const idOf = (number: number) => `0a1b2c3d-0000-4000-8000-${String(number).padStart(12, '0')}`;

export const idle = {
  paused: false,
  maxConcurrentRuns: 1,
  availability: 'ready' as const,
  activeTasks: [],
  recentTasks: [],
};

export const builder: ListedAgent = {
  ...idle,
  id: idOf(1),
  name: 'Builder',
  execution: { kind: 'cli', provider: 'codex' },
};

/**
 * Runs on a model connection, while `builder` runs on a CLI, so the two cover both kinds of
 * runtime.
 */
export const reader: ListedAgent = {
  ...idle,
  id: idOf(2),
  name: 'Reader',
  defaultModel: { endpointId: provider.id, model: 'large' },
};

export const clis: CliRuntime[] = [
  { provider: 'codex', state: 'ready', support: 'supported', message: 'Codex is ready.' },
  { provider: 'claude-code', state: 'sign-in-required', support: 'supported', message: 'Sign in to Claude Code.' },
  { provider: 'cursor', state: 'missing', support: 'supported', message: 'Cursor was not found.' },
];

/** The status of a task of `builder`. */
export function statusOf(id: string, changes: Partial<RunStatus> = {}): RunStatus {
  const task = 'Tidy the checkout';
  const localTask = {
    ...{ agentId: builder.id, agentName: builder.name, execution: builder.execution!, executionDevice: 'Desk' },
    ...{ task, label: task, displayTask: task, conversationRootId: id, canContinue: true },
    ...{ cwd: SHOP, projectId: 'shop', projectName: 'Storefront' },
  };
  // The changes are merged at the top level only: a `localTask` among them replaces the whole
  // record above.
  return { id, state: 'completed', text: 'Done.', results: [], localTask, ...changes };
}
