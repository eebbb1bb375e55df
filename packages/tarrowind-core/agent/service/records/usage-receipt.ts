/** What is kept of a usage report until the service has confirmed it, and after. */
import { invocationUuid } from '../../records/digests.ts';
import type { TurnReport } from '../../run-loop/outcomes.ts';

export interface UsageReport {
  invocation_id: string;
  context_manifest_hash: string;
  context_bundle_id: string | null;
  response_status: 'ok' | 'limited' | 'aborted' | 'error';
  input_tokens: number | null;
  output_tokens: number | null;
  cached_input_tokens: number | null;
  reasoning_tokens: number | null;
  /** Null for a coding CLI. */
  cost_usd: number | null;
  /** Of a model's call. */
  duration_ms?: number;
  /** Of a coding CLI's task. */
  execution_usage?: Record<string, unknown>;
}

export interface UsageReceiptRecord {
  sessionId: string;
  /** Of a model's call: its endpoint, and that endpoint's fingerprint then. */
  endpointId?: string;
  destination?: string;
  body: UsageReport;
  confirmed?: boolean;
}

export function modelReceiptKey(invocationId: string): string {
  return `native-usage:${invocationId}`;
}

export function cliReceiptKey(runId: string): string {
  return `cli-usage:${runId}`;
}

export function isReceiptOf({ body }: UsageReceiptRecord, { id, usage, costUsd }: TurnReport): boolean {
  const hasCounts = body.input_tokens === usage.inputTokens && body.output_tokens === usage.outputTokens;
  return body.invocation_id === invocationUuid(id) && hasCounts && body.cost_usd === costUsd;
}
