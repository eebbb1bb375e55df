import { effortAllowedForProtocol, ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { ContextProvenance } from '@tarrowind/shared/agent/views/run-status.ts';
import { int, JsonObject, list, open, text, trimmedText, unique } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { LONGEST_LEASE_MS } from '../outages.ts';
import type { ProviderAdapter } from '../providers/contract.ts';
import { ToolCall } from '../records/model-run.ts';
import type { OperationJournal } from '../store/operation-journal.ts';
import type { RunGuardEvent, TurnReport } from './outcomes.ts';
import { AgentRunError } from './run-error.ts';
import type { ModelTool } from './tool.ts';

export interface PriorMessage {
  role: 'user' | 'assistant';
  content: string;
}

export interface AgentLoopOptions<Context extends ContextProvenance = ContextProvenance> {
  /** The key of all that is journalled: started again under it, the run replays instead of repeating. */
  runId: string;
  parentRunId?: string;
  task: string;
  priorMessages?: readonly PriorMessage[];
  model: ModelSpec;
  budget: RunBudget;
  provider: ProviderAdapter;
  tools: readonly ModelTool[];
  resolve(task: string, signal: AbortSignal): Promise<Context>;
  render(context: Context): string;
  permission(tool: ModelTool, data: unknown): Promise<boolean>;
  journal: Pick<OperationJournal, 'prepare' | 'complete'>;
  /** Must succeed for the run to go on. Replayed turns are reported again, and so is a cancelled one. */
  report(turn: TurnReport): Promise<void>;
  guard(event: RunGuardEvent): Promise<void>;
  reportTimeoutMs?: number;
  journalTimeoutMs?: number;
  signal?: AbortSignal;
  onText?(piece: string): void;
}

/** For a step that asks the service. It may wait out an outage before it does its work. */
export const LONGEST_STEP_MS = LONGEST_LEASE_MS + 120_000;

const Timeout = int(1, LONGEST_STEP_MS).default(5_000);

const Settings = open({
  runId: trimmedText(1, 200),
  parentRunId: text(1, 200).optional(),
  task: z.string().refine((task) => task.trim().length > 0 && task.trim().length <= 1_000_000),
  model: ModelSpec.refine(effortAllowedForProtocol),
  budget: RunBudget,
  tools: unique(
    list(open({ name: ToolCall.shape.name, description: text(0, 16_000), inputSchema: JsonObject }), 0, 64),
    (tool) => tool.name,
    'must have distinct names',
  ),
  reportTimeoutMs: Timeout,
  journalTimeoutMs: Timeout,
});

/** The plain data among the options, with each tool as the model sees it. */
export type RunSettings = z.output<typeof Settings>;

/** A copy, so that nothing the caller changes later can change a digest. */
export function checkSettings(options: AgentLoopOptions): RunSettings {
  const settings = Settings.safeParse(options);
  if (!settings.success) throw new AgentRunError('invalid_options');
  return structuredClone(settings.data);
}
