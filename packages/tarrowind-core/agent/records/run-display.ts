/** How much of a run is shown, and under what name. */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

const DISPLAY_BYTES = 512_000;
const NOTICE = '\n[Output exceeded the local display limit.]';
/** The most that one UTF-16 unit takes in JSON: an escape such as \u0001. */
const MOST_BYTES_A_UNIT = 6;
const MAX_STEP_BYTES = 65_536;
const MAX_GUARD_NOTICES = 8;

/** The text, or as much of it as fits 512,000 bytes of JSON together with a notice. */
export function clipForDisplay(text: string): string {
  if (text.length * MOST_BYTES_A_UNIT + 2 <= DISPLAY_BYTES) return text;
  if (text.length <= DISPLAY_BYTES && jsonBytes(text) + 2 <= DISPLAY_BYTES) return text;
  let room = DISPLAY_BYTES - 2 - jsonBytes(NOTICE);
  let kept = '';
  // Each stretch is measured once, and only the one that overflows is looked at more closely.
  for (let stretch = 32_768; stretch >= 1; ) {
    const rest = text.slice(kept.length);
    const piece = firstUnits(rest, stretch) || firstUnits(rest, 2);
    const bytes = jsonBytes(piece);
    if (bytes > room) stretch >>= 1;
    else [kept, room] = [kept + piece, room - bytes];
  }
  return kept + NOTICE;
}

export function isClipped(text: string): boolean {
  return text.includes(NOTICE);
}

/** An answer that arrives in pieces, always within the display limit. A piece costs the same however long the answer is. */
export class DisplayedText {
  #text = '';
  #bytes = 2;
  #full = false;

  get text(): string {
    return this.#text;
  }

  append(piece: string): void {
    if (this.#full) return;
    this.#text += piece;
    this.#bytes += jsonBytes(piece);
    if (this.#bytes <= DISPLAY_BYTES) return;
    // The sum is too high where a character came in two halves.
    const clipped = clipForDisplay(this.#text);
    this.#full = clipped !== this.#text;
    this.#text = clipped;
    this.#bytes = jsonBytes(clipped) + 2;
  }
}

export function displayText(snapshot: { text: string; results: readonly { text: string }[] }): string {
  return clipForDisplay(snapshot.text || snapshot.results.map(({ text }) => text).join('\n\n'));
}

export function taskLabel(task: string): string {
  return firstUnits(
    unwrapWorkflowTask(task)
      .replace(/[\s\p{Cc}]+/gu, ' ')
      .trim(),
    120,
  );
}

/** The task inside a workflow's step, or the text itself when it is none. */
export function unwrapWorkflowTask(task: string): string {
  const mayBeStep = task.length <= MAX_STEP_BYTES && /^\s*\{/.test(task) && Buffer.byteLength(task) <= MAX_STEP_BYTES;
  const step = mayBeStep ? parseJson(task) : undefined;
  const inner =
    isRecord(step) && step.kind === 'approved_native_workflow_step' && isRecord(step.input) && step.input.task;
  return typeof inner === 'string' && /[^\s\p{Cc}]/u.test(inner) ? inner : task;
}

/** Keeps the newest notice of each kind and limit, and eight in all. */
export function recordGuardNotice<Notice extends { kind: string; limit?: unknown; at: string }>(
  snapshot: { guardNotices?: Notice[] | undefined },
  notice: Omit<Notice, 'at'>,
): void {
  const others = (snapshot.guardNotices ?? []).filter(
    ({ kind, limit }) => kind !== notice.kind || limit !== notice.limit,
  );
  snapshot.guardNotices = [...others, { ...notice, at: new Date().toISOString() } as Notice].slice(-MAX_GUARD_NOTICES);
}

/** Without the quotes. */
function jsonBytes(text: string): number {
  return Buffer.byteLength(JSON.stringify(text)) - 2;
}
