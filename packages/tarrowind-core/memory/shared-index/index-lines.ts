/** The one line that a note or a plan gets in the index. */
import { clipToUtf8Bytes, sanitizeIndexId, sanitizeIndexLine } from './safe-text.ts';

export interface IndexNote {
  id: string;
  title: string;
  preview?: string | null;
  body?: string | null;
  /** Anything but "memory" is not listed. */
  kind?: string;
  path?: string | null;
}

export interface IndexPlan {
  id: string;
  title: string;
  sourceHost?: string | null;
  updatedAt?: string | Date | null;
  /** Anything but "plan" is not listed. */
  kind?: string;
}

const NOTE_LINE_BYTES = 220;
const PLAN_LINE_BYTES = 160;
const MOST_BODY_UNITS = 2000;
const MOST_HOST_CHARACTERS = 20;
/**
 * Matches a folder called skills or a file called skill.md in any case, such as "x/Skills/y.md",
 * but not "myskills/y.md".
 */
const SKILL_PATH = /(^|\/)(skills\/|skill\.md$)/i;

export function isMemoryNote({ kind = 'memory', path }: IndexNote): boolean {
  return kind === 'memory' && !SKILL_PATH.test(path ?? '');
}

export function formatNoteLine(note: IndexNote): string | undefined {
  if (!isMemoryNote(note)) return undefined;
  // An empty preview still hides the body, since only null and undefined fall through. Cutting
  // first keeps the pattern rules from running over a very long body.
  const text = sanitizeIndexLine((note.preview ?? note.body)?.slice(0, MOST_BODY_UNITS));
  const id = sanitizeIndexId(note.id);
  const words = [sanitizeIndexLine(note.title), text].filter(Boolean).join(': ');
  return listLine(words, id && ` (id ${id})`, NOTE_LINE_BYTES);
}

export function formatPlanLine(plan: IndexPlan): string | undefined {
  const id = sanitizeIndexId(plan.id);
  // Unlike a note, a plan without a usable id gets no line, because the id is what one reads it
  // by.
  if ((plan.kind ?? 'plan') !== 'plan' || !id) return undefined;
  const host = sanitizeIndexLine(plan.sourceHost)
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '')
    .slice(0, MOST_HOST_CHARACTERS);
  const facts = [host, dateLabel(plan.updatedAt), `id ${id}`].filter(Boolean).join(' · ');
  return listLine(sanitizeIndexLine(plan.title) || 'Untitled plan', ` · ${facts}`, PLAN_LINE_BYTES);
}

function dateLabel(value: IndexPlan['updatedAt']): string {
  if (!value) return '';
  const date = new Date(value);
  // The day is that of UTC: 23:30 on March 4 at -02:00 gives 2026-03-05. A value that is no date
  // shows its own first ten characters.
  return (Number.isNaN(date.getTime()) ? sanitizeIndexLine(String(value)) : date.toISOString()).slice(0, 10);
}

/** The words give way, the ending never does: it holds the id. */
function listLine(words: string, ending: string, bytes: number): string | undefined {
  // Measured in bytes, as the ending may hold "·" with two. The longest note id has 64 characters,
  // which leaves 148 of 220 bytes for the words.
  const clipped = clipToUtf8Bytes(words, bytes - Buffer.byteLength(`- ${ending}`));
  return clipped ? `- ${clipped}${ending}` : undefined;
}
