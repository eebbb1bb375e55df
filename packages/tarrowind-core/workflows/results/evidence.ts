/** What of an execution may be sealed for a peer. */
import { isRecord } from '@tarrowind/shared/json.ts';
import type { EvidenceItem, StepExecution } from './execution.ts';

/** A list holds 128 items, and each of 32 checks may add one. */
const MAX_TOOL_ITEMS = 96;

/** The newest of a long run's tool calls. */
export function newestEvidence(evidence: EvidenceItem[]): EvidenceItem[] {
  return evidence.slice(-MAX_TOOL_ITEMS);
}

/** A tool's item then says that the call was made, not what it read. */
export function stripToolOutputs(evidence: EvidenceItem[]): EvidenceItem[] {
  return evidence.map(({ id, kind, value }) => ({
    id,
    kind,
    value: kind === 'tool' && isRecord(value) ? { operationId: value.operationId } : value,
  }));
}

/** A plain copy without the tools' outputs, the task, and the second copy of the answer. */
export function redactExecution(execution: StepExecution): StepExecution {
  const copy = JSON.parse(JSON.stringify({ ...execution, evidence: stripToolOutputs(execution.evidence) }));
  const { localTask = {}, results } = copy.value;
  delete localTask.task;
  delete localTask.displayTask;
  for (const result of results) delete result.text;
  return copy;
}
