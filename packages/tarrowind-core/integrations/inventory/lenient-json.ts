/** Finds the JSON in what an agent's command printed, among banners and warnings, and searches it in any nesting. */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';

/** A parse that fails is slow, and two megabytes of garbage would hold the event loop with a million of them. */
const MAX_CANDIDATES = 1000;

/** The text to read a command's answer from: standard output alone if that holds JSON, else both streams. */
export function inventoryText({ stdout, stderr }: { stdout: string; stderr: string }): string {
  return parseJsonLenient(stdout) === undefined ? `${stdout}\n${stderr}` : stdout;
}

/** The first JSON value in a text, or undefined. */
export function parseJsonLenient(text: string): unknown {
  for (const candidate of candidatesIn(text.trim()).take(MAX_CANDIDATES)) {
    const value = parseJson(candidate);
    if (value !== undefined) return value;
  }
  return undefined;
}

/** An indented line is most likely a piece of a longer value, so it comes last. */
function* candidatesIn(text: string): Generator<string> {
  yield text;
  const lines = text.split(/\r?\n/);
  yield* lines.filter((line) => /^[[{]/.test(line));
  yield* findJsonSpans(text);
  yield* lines.filter((line) => /^\s+[[{]/.test(line));
}

/** The stretches from a bracket to its partner, left to right. */
function* findJsonSpans(text: string): Generator<string> {
  const hopeless = new Uint8Array(text.length);
  for (let start = 0; start < text.length; start++) {
    if ((text[start] !== '{' && text[start] !== '[') || hopeless[start]) continue;
    const end = closeSpan(text, start, hopeless);
    if (end === undefined) continue;
    yield text.slice(start, end + 1);
    start = end;
  }
}

/** Brackets still open at a failure would fail the same way; noting them keeps garbage from costing quadratic time. */
function closeSpan(text: string, start: number, hopeless: Uint8Array): number | undefined {
  const open: number[] = [];
  let inString = false;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (inString) {
      if (character === '\\') at++;
      else if (character === '"') inString = false;
    } else if (character === '"') {
      inString = true;
    } else if (character === '\\') {
      // No JSON has one here. It is escaped JSON, in which a string would begin after every bracket and never end.
      break;
    } else if (character === '{' || character === '[') {
      if (hopeless[at]) break;
      open.push(at);
    } else if (character === '}' || character === ']') {
      if (text[open.at(-1) ?? start] !== (character === '}' ? '{' : '[')) break;
      open.pop();
      if (open.length === 0) return at;
    }
  }
  for (const at of open) hopeless[at] = 1;
  return undefined;
}

/**
 * What `pick` takes of a parsed value and all within it, depth first and to any depth. What was taken is not searched
 * further. `key` is the name under which a value stands in an object.
 */
export function* searchJson<T>(root: unknown, pick: (value: unknown, key?: string) => T | undefined): Generator<T> {
  const waiting: [key: string | undefined, value: unknown][] = [[undefined, root]];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [key, value] = next;
    const picked = pick(value, key);
    if (picked !== undefined) yield picked;
    else if (Array.isArray(value)) for (const item of value.toReversed()) waiting.push([undefined, item]);
    else if (isRecord(value)) for (const entry of Object.entries(value).reverse()) waiting.push(entry);
  }
}
