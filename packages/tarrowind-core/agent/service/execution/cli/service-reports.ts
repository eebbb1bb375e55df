/** What the service is told of a CLI task: its one turn before it begins, and its usage when it has ended. */
import type { CliExecution, RunState } from '@tarrowind/shared/agent/views/agents.ts';
import type { CliUsageView, ContextProvenance, UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { invocationUuid } from '../../../records/digests.ts';

const MODEL_PROVIDERS = { codex: 'openai', 'claude-code': 'anthropic', cursor: 'endpoint' };
/**
 * States left out here, such as needs_attention, are reported as "error" by the fallback in
 * usageReport.
 */
const RESPONSE_STATUSES: Partial<Record<RunState, 'ok' | 'limited' | 'aborted'>> = {
  completed: 'ok',
  limited: 'limited',
  aborted: 'aborted',
};
/**
 * The largest signed 32-bit integer, about 24.8 days in milliseconds. usageView cuts longer
 * durations down to it.
 */
const MAX_DURATION_MS = 2_147_483_647;

/**
 * The registration and the usage report both spread this in. Their invocation ids come from the
 * same input, the run id plus ":cli", so a change to that text must reach both.
 */
function invocation(runId: string, { bundleId, manifestHash }: ContextProvenance) {
  return {
    invocation_id: invocationUuid(`${runId}:cli`),
    context_bundle_id: bundleId,
    context_manifest_hash: manifestHash,
  };
}

/**
 * With no model chosen, model reads "unknown" while requested_model stays null, so the report
 * still tells a missing choice from a named one.
 */
export function turnRegistration(runId: string, context: ContextProvenance, { provider, model, effort }: CliExecution) {
  return {
    ...invocation(runId, context),
    run_id: runId,
    bound_audit_id: context.auditId,
    provider: MODEL_PROVIDERS[provider],
    model: model ?? 'unknown',
    funding_mode: 'cli',
    execution: { kind: 'cli', provider, requested_model: model ?? null, requested_effort: effort ?? null },
  };
}

/**
 * The fields after the spread win over any of the same name in the receipt. A duration of 1234.6
 * ms is kept as 1235.
 */
export function usageView(usage: UsageReceipt, { model, effort }: CliExecution, durationMs: number): CliUsageView {
  return {
    ...usage,
    requestedModel: model ?? null,
    requestedEffort: effort ?? null,
    durationMs: Math.min(Math.round(durationMs), MAX_DURATION_MS),
    costUsd: null,
    reporting: 'unconfirmed',
  };
}

/**
 * Expects the run's final state: CliRuns calls it after endAs has set that.
 */
export function usageReport(runId: string, context: ContextProvenance, state: RunState, usage: CliUsageView) {
  return {
    ...invocation(runId, context),
    response_status: RESPONSE_STATUSES[state] ?? ('error' as const),
    input_tokens: usage.inputTokens,
    output_tokens: usage.outputTokens,
    cached_input_tokens: usage.cachedInputTokens,
    reasoning_tokens: usage.reasoningTokens,
    cost_usd: null,
    execution_usage: {
      scope: usage.scope,
      source: usage.source,
      reported_models: usage.reportedModels,
      reported_effort: usage.reportedEffort,
      cache_write_input_tokens: usage.cacheWriteInputTokens,
      duration_ms: usage.durationMs,
    },
  };
}
