import type { ContextProvenance } from '@tarrowind/shared/agent/views/run-status.ts';
import type { InvocationRecord } from '../../records/journal-records.ts';
import type { AgentLoopOptions, RunSettings } from '../options.ts';
import type { ModelConversation } from './conversation.ts';
import type { BudgetLedger } from './reservation.ts';

/** A run between its opening and its ending, as its steps see it. */
export interface Running {
  options: AgentLoopOptions;
  settings: RunSettings;
  /** Fires when the caller cancels, and when the run has ended. */
  signal: AbortSignal;
  context: ContextProvenance;
  conversation: ModelConversation;
  ledger: BudgetLedger;
  progress: { turns: number; text: string; invalidToolCalls: number };
}

/** A model turn that is recorded, reported and within its budget: one that may be acted on. */
export interface Turn {
  sequence: number;
  reply: InvocationRecord;
}
