/** Long work beside the user's prompts lets the event loop turn every few milliseconds, and stands back for a prompt. */
import { setImmediate as letOthersRun, setTimeout as sleep } from 'node:timers/promises';

/** In bytes. Only a longer reply is taken in with rests, or a prompt's own would stand back for that very prompt. */
export const LONGEST_PROMPT_REPLY = 256 * 1024;

const WORK_MS = 5;
/** Long work has to come to its end too. And what takes a prompt longer than this waits for the service, not for us. */
const LONGEST_REST_MS = 100;
/** A hook asks several things, each as soon as it has the last answer. */
const NEXT_QUESTION_MS = 5;
const SORTED_AT_ONCE = 512;

let workingSince = 0;
let questionsInHand = 0;
let lastQuestionAt = Number.NEGATIVE_INFINITY;
let lastAnswerAt = Number.NEGATIVE_INFINITY;

/** For what a person's prompt waits for: until it is answered, the rests of long work last longer. */
export async function beforeLongWork<Answer>(answer: () => Promise<Answer>): Promise<Answer> {
  questionsInHand++;
  lastQuestionAt = performance.now();
  try {
    return await answer();
  } finally {
    questionsInHand--;
    lastAnswerAt = performance.now();
  }
}

/**
 * Lets others run when the last rest was 5 ms ago; else it costs next to nothing.
 *
 * @example for (const note of notes) { await restWhenDue(); compare(note); }
 */
export function restWhenDue(): Promise<void> | undefined {
  return performance.now() - workingSince < WORK_MS ? undefined : rest();
}

/** The same for work that a prompt waits for: it lets others run, and stands back for nobody. */
export function turnWhenDue(): Promise<void> | undefined {
  return performance.now() - workingSince < WORK_MS ? undefined : turn();
}

async function rest(): Promise<void> {
  const end = performance.now() + LONGEST_REST_MS;
  await letOthersRun();
  while (isPromptWaiting() && performance.now() < end) await sleep(NEXT_QUESTION_MS);
  workingSince = performance.now();
}

async function turn(): Promise<void> {
  await letOthersRun();
  workingSince = performance.now();
}

function isPromptWaiting(): boolean {
  const now = performance.now();
  return (questionsInHand > 0 && now - lastQuestionAt < LONGEST_REST_MS) || now - lastAnswerAt < NEXT_QUESTION_MS;
}

/** The same as `values.map`, with rests. */
export async function mapWithRests<Value, Result>(
  values: Iterable<Value>,
  make: (value: Value, index: number) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const value of values) {
    const resting = restWhenDue();
    if (resting) await resting;
    results.push(make(value, results.length));
  }
  return results;
}

/** The same as `values.toSorted`, with rests. */
export async function sortWithRests<Value>(
  values: readonly Value[],
  compare: (a: Value, b: Value) => number,
): Promise<Value[]> {
  await restWhenDue();
  if (values.length <= SORTED_AT_ONCE) return values.toSorted(compare);
  const first = await sortWithRests(values.slice(0, values.length >> 1), compare);
  const second = await sortWithRests(values.slice(values.length >> 1), compare);
  let [i, j] = [0, 0];
  const firstLeads = () =>
    j === second.length || (i < first.length && compare(first[i] as Value, second[j] as Value) <= 0);
  return mapWithRests(values, () => (firstLeads() ? first[i++] : second[j++]) as Value);
}
