import type {
  Actor,
  BundleCitation,
  BundleDocument,
  ModelAttribution,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { firstBytes, firstUnits } from '@tarrowind/shared/text/cut-text.ts';

const TASK_LABEL_MAX_BYTES = 80;

/** Three ASCII characters count as one token, every byte of another character as one. */
export function estimateTokens(text: string): number {
  let ascii = 0;
  for (let index = 0; index < text.length; index++) if (text.charCodeAt(index) < 128) ascii++;
  return Math.ceil(ascii / 3) + Buffer.byteLength(text) - ascii;
}

export function collapseSpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** The task on one line of at most 80 UTF-8 bytes. */
export function bundleTaskLabel(task: string): string {
  const label = collapseSpaces(task);
  if (Buffer.byteLength(label) <= TASK_LABEL_MAX_BYTES) return label;
  return `${firstBytes(label, TASK_LABEL_MAX_BYTES - Buffer.byteLength('…'))}…`;
}

export function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
}

export function escapeAttribute(text: string): string {
  return escapeText(text).replaceAll('"', '&quot;');
}

/** Those of the parts that are set, with a middle dot between them. */
export function dotted(...parts: (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(' · ');
}

/** A value between two texts, or nothing when it is not set: `around(' (', service, ')')`. */
export function around(before: string, value: string | number | null | undefined, after = ''): string {
  return value ? `${before}${value}${after}` : '';
}

/** The line as a block of its own, or no line when it is empty. */
export function lineIfAny(line: string | undefined): string[] {
  return line ? [line] : [];
}

export function pathLabel(citation: BundleCitation): string {
  return citation.path ?? '(no path)';
}

export function similarityLabel(document: BundleDocument): string {
  return document.similarity.toFixed(2);
}

/** The date of an ISO-8601 time. */
export function dateLabel(time: string): string {
  return firstUnits(time, 10);
}

export function sourceLabel({ citation }: BundleDocument): string {
  const author = around(' · ', firstUnits(citation.author_id ?? '', 8));
  return `${pathLabel(citation)} · v${citation.version_number} · ${citation.updated_at}${author}`;
}

/** Who did something, with a separator behind it; empty when that is unknown. */
export function actorLabel({ same_user, session_short, agent_kind }: Actor): string {
  if (same_user) return 'your other session · ';
  return around('', dotted(around('agent ', session_short), agent_kind), ' · ');
}

export function modelAttributionLabel(attribution: ModelAttribution = {}): string | undefined {
  const { provider, model, agent, agent_kind } = attribution;
  return dotted(agent || agent_kind, [provider, model].filter(Boolean).join(':')) || undefined;
}
