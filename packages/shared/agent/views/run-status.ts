/** What a run shows of itself: the snapshot that is saved with it, and the status that a poll answers. */
import { z } from 'zod';
import { closed, SafeCount } from '../../contracts/fields.ts';
import type { ACCESS_CHANGES, GUARD_LIMITS, STOP_REASONS } from '../../contracts/workflows/roles/activity.ts';
import type { Sentence } from '../../failures/sentence.ts';
import type { CliExecution, RunState, TaskModel } from './agents.ts';
import type { RunBudget } from './models.ts';

/** The context that a run used. */
export const ContextProvenance = closed({
  auditId: z.string().nullable(),
  bundleId: z.string().nullable(),
  manifestHash: z.string().min(1),
  generation: SafeCount,
  source: z.enum(['hosted', 'local']),
});
export type ContextProvenance = z.output<typeof ContextProvenance>;

/** How one model's run ended. A sum is null when a call did not report its share. */
export interface RunResult {
  runId: string;
  status: Exclude<RunState, 'starting' | 'running'>;
  text: string;
  context: ContextProvenance;
  turns: number;
  inputTokens: number | null;
  outputTokens: number | null;
  costUsd: number | null;
  reason?: string;
  turnFailure?: 'receipt' | 'reply' | 'request';
  invalidToolCalls?: number;
  toolFailure?: 'invalid_calls';
}

export type GuardLimit = (typeof GUARD_LIMITS)[number];

export interface RunStopCause {
  reason: (typeof STOP_REASONS)[number];
  /** Only beside "guard_limit". */
  limit?: GuardLimit;
  /** Only beside "access_changed". */
  detail?: (typeof ACCESS_CHANGES)[number];
}

export interface GuardNotice {
  kind: 'budget_warning' | 'limit_reached' | 'repeated_steps' | 'delegation_refused';
  limit?: GuardLimit;
  count?: number;
  percent?: number;
  at: string;
}

export interface FallbackRouting {
  mode: 'fallback';
  selectedIndex: number | null;
  reason: 'primary_available' | 'fallback_selected' | 'no_available_route';
  skipped: { index: number; reason: 'credential_missing' | 'unhealthy' | 'model_unavailable' }[];
}

export interface RunTiming {
  contextMs?: number;
  checks?: number;
  checksShared?: number;
  /** The last 64 of each. */
  checkMs?: number[];
  reportMs?: number[];
}

export interface MemoryActivity {
  searches: number;
  reads: number;
  queued: number;
  held?: number;
  saved: { documentId: string; title: string; path: string; version: number }[];
  state: 'reading' | 'queued' | 'saved' | 'not-saved';
}

/** The tokens of a CLI's turn. */
export interface UsageReceipt {
  scope: 'unknown' | 'main-agent-turn';
  source: 'unavailable' | 'codex-thread-delta' | 'claude-turn-result';
  reportedModels: string[];
  /** The effort that the command line chose itself. */
  reportedEffort: string | null;
  inputTokens: number | null;
  outputTokens: number | null;
  cachedInputTokens: number | null;
  cacheWriteInputTokens: number | null;
  reasoningTokens: number | null;
}

export interface CliUsageView extends UsageReceipt {
  requestedModel: string | null;
  requestedEffort: string | null;
  durationMs: number;
  costUsd: null;
  reporting: 'unconfirmed' | 'confirmed' | 'local-only';
}

export interface CreditUsageView {
  label: string;
  disclosure: string;
  chargedUsd: number;
  uncertainCalls: number;
  notice?: Sentence;
}

export interface CodingCommandView {
  operationId: string;
  args: string[];
  exitCode: number | null;
  stdout: string;
  stderr: string;
  durationMs: number;
  truncated: boolean;
}

export interface SavedFileView {
  /** "file-" and 16 hex digits, the same for the same path. */
  name: string;
  path: string;
  bytes: number;
  /** Absent when the file is withheld, because its name is that of a credential. */
  sha256?: string;
  mediaType: string;
  operation: 'edit' | 'command';
  withheld?: true;
}

export interface SavedFileCheck {
  name: string;
  state: 'unchanged' | 'changed' | 'unchecked';
}

export interface RunSnapshot {
  id: string;
  state: RunState;
  text: string;
  results: RunResult[];
  error?: Sentence;
  stopCause?: RunStopCause;
  guardNotices?: GuardNotice[];
  routing?: FallbackRouting;
  timing?: RunTiming;
  memory?: MemoryActivity;
  cliUsage?: CliUsageView;
  contextNotice?: 'required-only';
  creditFunding?: CreditUsageView;
  codingWorkspace?: { root: string; branch: string };
  codingCommands?: CodingCommandView[];
  savedFiles?: SavedFileView[];
  savedFilesOmitted?: number;
}

/** A figure is null when it cannot be stated. */
export interface BudgetProgress {
  limits: RunBudget;
  recordedTurns: number | null;
  inputTokens: number | null;
  outputTokens: number | null;
  costUsd: number | null;
}

export interface LocalTaskView {
  agentId: string;
  agentName: string;
  task: string;
  label: string;
  displayTask: string;
  model?: TaskModel;
  execution?: CliExecution;
  continueFromRunId?: string;
  conversationRootId: string;
  canContinue: boolean;
  cwd: string;
  projectId: string;
  featureId?: string;
  projectName?: string;
  projectAccountName?: string;
  executionDevice: string;
}

export type RecoveryView =
  | { state: 'available'; reason: 'interrupted' }
  | {
      state: 'review_required';
      reason:
        | 'cli_not_started'
        | 'uncertain_operation'
        | 'unknown_usage'
        | 'context_expired'
        | 'unsaved_notes'
        | 'notes_not_allowed'
        | 'connection_changed';
    };

export interface WaitingApproval {
  id: string;
  turnId: string;
  tool: string;
  summary: string;
  detail: string | null;
  /** What would be done, in full. */
  action: string;
}

export interface RunStatus extends RunSnapshot {
  budgetProgress?: BudgetProgress;
  localTask?: LocalTaskView;
  recovery?: RecoveryView;
  approval?: WaitingApproval;
}
