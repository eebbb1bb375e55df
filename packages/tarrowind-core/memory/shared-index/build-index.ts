/*
 * Turns notes and plans into one index text that stays within the target's byte budget. Plans are
 * placed first, then notes are added one by one, and each attempt measures the complete wrapped
 * text, headings and the count of omitted notes included. The caller's order of notes decides
 * which are kept.
 */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { indexBody } from '@tarrowind/shared/memory-section/index-body.ts';
import { formatNoteLine, formatPlanLine, type IndexNote, type IndexPlan, isMemoryNote } from './index-lines.ts';
import { sanitizeIndexId, sanitizeIndexLine } from './safe-text.ts';
import { type IndexTarget, indexBudget, wrapIndexForTarget } from './targets.ts';

export interface SharedMemoryIndex {
  host: IndexTarget;
  text: string;
  bytes: number;
  maxBytes: number;
  notesIncluded: number;
  notesOmitted: number;
  plansIncluded: number;
  plansOmitted: number;
}

const MOST_PLANS = 5;

/** The newest plans, and as many of the notes, in the order given, as the target's budget holds. */
export function buildSharedMemoryIndex(target: IndexTarget, notes: IndexNote[], plans: IndexPlan[]): SharedMemoryIndex {
  const { maxBytes, maxNotes } = indexBudget(target);
  const distinct = distinctNotes(notes);
  const planLines = plans.toSorted((a, b) => timeOf(b) - timeOf(a)).flatMap((plan) => formatPlanLine(plan) ?? []);

  const listed = planLines.slice(0, MOST_PLANS);
  // Reads the current state of listed, so plans must be settled before notes are tried.
  const textWith = (lines: string[]) =>
    wrapIndexForTarget(target, indexBody(lines, distinct.length - lines.length, listed));
  const fits = (lines: string[]) => Buffer.byteLength(textWith(lines)) <= maxBytes;

  // Drops the oldest listed plan until the index fits without a single note.
  while (listed.length > 0 && !fits([])) listed.pop();
  const included: string[] = [];
  for (const note of distinct.slice(0, maxNotes)) {
    const line = formatNoteLine(note);
    // The first note that does not fit ends the list, even if a shorter one later would, so the
    // notes kept are an unbroken start of the given order.
    if (!line || !fits([...included, line])) break;
    included.push(line);
  }
  if (!fits(included)) throw new Failure(UNEXPLAINED, `Feryl index for ${target} exceeds ${maxBytes} bytes`);

  const text = textWith(included);
  return {
    host: target,
    text,
    bytes: Buffer.byteLength(text),
    maxBytes,
    notesIncluded: included.length,
    notesOmitted: distinct.length - included.length,
    plansIncluded: listed.length,
    plansOmitted: planLines.length - listed.length,
  };
}

/** The notes that give a line, each once. Most are only counted: a title and an id settle that without the body. */
function distinctNotes(notes: IndexNote[]): IndexNote[] {
  const byKey = new Map<string, IndexNote>();
  for (const note of notes.filter(isMemoryNote)) {
    if (!sanitizeIndexLine(note.title) && !formatNoteLine(note)) continue;
    // A note whose id has no usable character is known by its line instead. The first note with a
    // key wins.
    const key = sanitizeIndexId(note.id) || formatNoteLine(note);
    if (key && !byKey.has(key)) byKey.set(key, note);
  }
  return [...byKey.values()];
}

function timeOf({ updatedAt }: IndexPlan): number {
  // A missing or unreadable date becomes 0 and sorts last; NaN would upset the comparison.
  return new Date(updatedAt ?? 0).getTime() || 0;
}
