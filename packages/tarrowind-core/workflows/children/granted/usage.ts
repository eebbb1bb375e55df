import { list, open, SafeCount } from '@tarrowind/shared/contracts/fields.ts';
import type {
  ChildUsageReport,
  DelegationBudgetState,
} from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import type { PublishedPolicy } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import type { OpenedStageResult } from '../../../devices/sealed/workflow-records.ts';

/** An accounting in which every call is confirmed. It comes from another device, so each figure may be anything. */
const CompleteAccounting = open({
  basis: z.literal('local_execution_receipts'),
  originals: list(z.unknown(), 1),
  unconfirmedCalls: z.literal(0),
  partialScopeCalls: z.literal(0),
  unpricedCalls: SafeCount.nullable().catch(null),
  inputTokens: SafeCount.nullable().catch(null),
  outputTokens: SafeCount.nullable().catch(null),
  costUsd: z.number().min(0).nullable().catch(null),
});

/** What a child used of each dimension that the grant limits. For null, the service keeps the child's whole reservation. */
export function grantedChildUsage(
  { execution }: Pick<OpenedStageResult, 'execution'>,
  budget: DelegationBudgetState,
  funding: PublishedPolicy['funding'],
): ChildUsageReport {
  const { turns, tokens, usd_micros } = usedBy(execution.accounting);
  return {
    ...(budget.turns && { turns }),
    ...(budget.tokens && { tokens }),
    ...(budget.usd_micros && funding === 'approved_model_limits' && { usd_micros }),
  };
}

function usedBy(accounting: unknown): ChildUsageReport {
  const complete = CompleteAccounting.safeParse(accounting).data;
  if (!complete) return { turns: null, tokens: null, usd_micros: null };
  const { originals, inputTokens, outputTokens, costUsd, unpricedCalls } = complete;
  return {
    turns: originals.every((call) => isRecord(call) && call.kind === 'native') ? originals.length : null,
    tokens: inputTokens !== null && outputTokens !== null ? inputTokens + outputTokens : null,
    usd_micros: costUsd !== null && unpricedCalls === 0 ? Math.ceil(costUsd * 1_000_000) : null,
  };
}
