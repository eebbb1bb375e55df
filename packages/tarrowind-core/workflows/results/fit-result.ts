/** Makes a result small enough to be sealed. Refusing it instead would throw a whole stage's work away. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { StepResultPayload } from './execution.ts';

/** With its header and its authenticator, this much still fits the 48,000 characters that the service carries. */
export const MAX_SEALED_RESULT_BYTES = 35_400;
export const SHORTENED_NOTICE =
  '\n\n[Vextal] This result was shortened to fit. The whole of it is in Tarrowind on the computer that ran this stage.';

const KEPT_OUTPUT = 500;

/** Leaves out what matters least first. The checks' verdicts and the returned files always stay. */
export function fitResult(given: StepResultPayload, maxBytes: number): StepResultPayload {
  if (jsonBytes(given) <= maxBytes) return given;
  const payload = structuredClone(given);
  const { execution } = payload;
  const { value } = execution;
  const fits = () => jsonBytes(payload) <= maxBytes;

  // The payload lists it a second time.
  execution.evidence = [];
  if (fits()) return payload;

  const answer = value.text;
  value.text += SHORTENED_NOTICE;
  const outputs: unknown[] = [...(value.codingCommands ?? []), ...payload.evidence.map((item) => item.value)];
  const shorten = (length: number) => {
    for (const output of outputs.filter(isRecord)) {
      for (const stream of ['stdout', 'stderr'])
        if (typeof output[stream] === 'string') output[stream] = firstUnits(output[stream], length);
    }
  };
  shorten(KEPT_OUTPUT);
  if (fits()) return payload;

  // The records of a long run can take more room than there is. The answer gets at least half before they get any.
  if (jsonBytes(payload) - jsonBytes(value.text) > maxBytes / 2) {
    shorten(0);
    payload.evidence = payload.evidence.filter(({ kind }) => kind !== 'tool');
    execution.accounting.originals = [];
    delete value.timing;
    delete value.savedFiles;
  }
  value.text = SHORTENED_NOTICE;
  value.text = startWithin(answer, maxBytes - jsonBytes(payload)) + SHORTENED_NOTICE;
  return payload;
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

function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
