/** What the run loop tells its caller: after each turn, and before an ending. */

import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { ContextProvenance, RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import type { TokenUsage } from '../records/model-run.ts';

export interface TurnReport {
  /** `<run id>:invocation:<sequence>` */
  id: string;
  runId: string;
  parentRunId?: string;
  sequence: number;
  model: ModelSpec;
  context: ContextProvenance;
  usage: TokenUsage;
  costUsd: number | null;
  status: 'complete' | 'limited' | 'error' | 'aborted';
}

export interface RunGuardEvent {
  kind:
    | 'turn_limit'
    | 'token_limit'
    | 'cost_limit'
    | 'reconciliation_required'
    | 'invalid_tool'
    | 'permission_denied'
    | 'repeated_tools'
    | 'cancelled';
  runId: string;
  count?: number;
}

/** Where a model turn became uncertain: in asking, in reading the reply, or in saving it. */
export type TurnFailure = NonNullable<RunResult['turnFailure']>;
