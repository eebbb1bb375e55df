/** Saved agents, the coding CLIs behind them, and the lists of their tasks. */
import type { CodingCliId } from '../../app-records/integrations.ts';
import type { ReasoningEffort } from '../../contracts/workflows/model-settings.ts';
import type { SavedModelRef } from './models.ts';

/** An effort stands only beside a model. */
export interface CliSelection {
  model?: string;
  effort?: string;
}

export interface CliExecution extends CliSelection {
  kind: 'cli';
  provider: CodingCliId;
}

export interface CliStatus {
  provider: CodingCliId;
  state: 'ready' | 'missing' | 'sign-in-required' | 'unavailable';
  message: string;
}

export interface CliRuntime extends CliStatus {
  /** How well tasks of a coding CLI work on this operating system. */
  support: 'supported' | 'limited' | 'unsupported';
}

export interface CliModel {
  id: string;
  label: string;
  efforts: string[];
}

/** Has either a `defaultModel` or an `execution`. */
export interface LocalAgentDefinition {
  id: string;
  name: string;
  defaultModel?: SavedModelRef;
  execution?: CliExecution;
  cliTimeLimitMinutes?: number;
  /** Absent means "read". */
  memoryMode?: 'read' | 'read-write';
  paused: boolean;
  maxConcurrentRuns: number;
}

export type RunState = 'starting' | 'running' | 'completed' | 'limited' | 'aborted' | 'needs_attention' | 'error';

export interface TaskModel extends SavedModelRef {
  reasoningEffort?: ReasoningEffort;
}

export interface LocalTaskSummary {
  runId: string;
  awaitingApproval?: boolean;
  state: RunState;
  label?: string;
  createdAt?: string;
  model?: TaskModel;
  execution?: CliExecution;
  continueFromRunId?: string;
  conversationRootId?: string;
  canContinue?: boolean;
}

export interface ListedAgent extends LocalAgentDefinition {
  availability: 'ready' | 'paused' | 'busy' | 'needs_setup';
  readinessMessage?: string;
  activeTasks: LocalTaskSummary[];
  /** The five newest of those that are not running. */
  recentTasks: LocalTaskSummary[];
}

export interface LocalAgentList {
  agents: ListedAgent[];
  deviceConcurrency: { active: number; limit: number };
}

export interface TaskHistoryPage {
  tasks: LocalTaskSummary[];
  nextCursor: string | null;
}

/** A running task, of whichever folder. */
export interface ActiveTaskEntry {
  cwd: string;
  projectName?: string;
  agentId: string;
  agentName: string;
  runId: string;
  label?: string;
  awaitingApproval: boolean;
  cli: boolean;
}

export interface ProjectFeature {
  id: string;
  title: string;
}
