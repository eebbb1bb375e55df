import type { CheckStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { assertNotCancelled, unlessCancelled } from '../refusals.ts';
import type { CheckResult, EvidenceItem, StepExecution } from '../results/execution.ts';

export interface CheckCall {
  /** The check's place among the persona's. */
  index: number;
  /** The id of the agent's run. */
  executionId: string;
  signal: AbortSignal;
}

export interface CheckOutcome {
  status: CheckStatus;
  evidence: EvidenceItem[];
}

export type CheckRunner = (call: CheckCall) => Promise<CheckOutcome>;

/** One after another. A check that has no runner, whose runner fails or that shows no evidence counts as not run. */
export async function runRequiredChecks(
  required: readonly string[],
  execution: StepExecution,
  runners: ReadonlyMap<string, CheckRunner>,
  signal: AbortSignal,
  onStatus: (status: CheckStatus) => void,
): Promise<{ checks: CheckResult[]; evidence: EvidenceItem[] }> {
  const [checks, evidence]: [CheckResult[], EvidenceItem[]] = [[], [...execution.evidence]];
  for (const [index, check] of required.entries()) {
    assertNotCancelled(signal);
    const runner = execution.status === 'completed' ? runners.get(check) : undefined;
    const running = runner?.({ index, executionId: execution.value.id, signal }).catch(() => undefined);
    const outcome = (running && (await unlessCancelled(running, signal))) ?? { status: 'not_run', evidence: [] };
    const status = outcome.status === 'passed' && outcome.evidence.length === 0 ? 'not_run' : outcome.status;
    checks.push({ check, status, evidence_ids: outcome.evidence.map(({ id }) => id) });
    evidence.push(...outcome.evidence);
    onStatus(status);
  }
  return { checks, evidence };
}
