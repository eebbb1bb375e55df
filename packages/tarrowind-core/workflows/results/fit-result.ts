/** Makes a result small enough to be sealed. Refusing it instead would throw a whole stage's work away. */
import { isRecord, jsonBytes } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { StepResultPayload } from './execution.ts';

/** With its header and its authenticator, this much still fits the 48,000 characters that the service carries. */
export const MAX_SEALED_RESULT_BYTES = 35_400;
export const SHORTENED_NOTICE =
  '\n\n[Vextal] This result was shortened to fit. The whole of it is in Tarrowind on the computer that ran this stage.';

const KEPT_OUTPUT = 500;
const KEPT_CHECK_NAME = 60;

/** What a result can do without, what matters least first. */
const SAVINGS: ((payload: StepResultPayload) => void)[] = [
  (payload) => {
    payload.evidence = payload.evidence.filter(({ kind }) => kind !== 'tool');
    delete payload.execution.value.timing;
  },
  ({ execution }) => {
    execution.invocationIds = [];
    // A granted child's turns are counted from these; without them its parent pays for the whole reservation.
    Object.assign(execution.accounting, { originals: execution.accounting.originals.map(({ kind }) => ({ kind })) });
  },
  (payload) => shortenOutputs(payload, 0),
  ({ execution: { value } }) => {
    for (const view of ['codingCommands', 'savedFiles', 'memory', 'localTask', 'budgetProgress'] as const)
      delete value[view];
  },
  ({ checks, evidence }) => {
    for (const result of checks) result.check = firstUnits(result.check, KEPT_CHECK_NAME);
    for (const item of evidence) if (isRecord(item.value)) item.value = { exitCode: item.value.exitCode };
  },
];

/** The checks' verdicts, the totals of the usage and the returned files always stay. */
export function fitResult(given: StepResultPayload, maxBytes: number): StepResultPayload {
  if (jsonBytes(given) <= maxBytes) return given;
  const payload = structuredClone(given);
  const { execution } = payload;
  const { value } = execution;

  // The payload lists it a second time.
  execution.evidence = [];
  if (jsonBytes(payload) <= maxBytes) return payload;

  const answer = value.text;
  value.text = SHORTENED_NOTICE;
  shortenOutputs(payload, KEPT_OUTPUT);
  // The records of a long run can take more room than there is. The answer may have half of what the files leave.
  const answersShare = Math.min(jsonBytes(answer), (maxBytes - jsonBytes(value.workflowFiles ?? [])) / 2);
  for (const save of SAVINGS) if (maxBytes - jsonBytes(payload) < answersShare) save(payload);
  value.text = startWithin(answer, maxBytes - jsonBytes(payload)) + SHORTENED_NOTICE;
  return payload;
}

function shortenOutputs({ execution, evidence }: StepResultPayload, length: number): void {
  const outputs: unknown[] = [...(execution.value.codingCommands ?? []), ...evidence.map(({ value }) => value)];
  for (const output of outputs.filter(isRecord)) {
    for (const stream of ['stdout', 'stderr'])
      if (typeof output[stream] === 'string') output[stream] = firstUnits(output[stream], length);
  }
}

/** The longest start of a text that takes at most this many bytes inside a JSON text. */
function startWithin(text: string, bytes: number): string {
  let [fitting, tooLong] = [0, Math.min(text.length, bytes) + 1];
  while (tooLong - fitting > 1) {
    const middle = (fitting + tooLong) >> 1;
    if (jsonBytes(firstUnits(text, middle)) - 2 <= bytes) fitting = middle;
    else tooLong = middle;
  }
  return firstUnits(text, fitting);
}
