/** Whether the sources that a document cites have changed since it was saved. */
import { isPlainObject } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

const STATUSES = ['changed', 'current', 'partly_checked', 'unchecked', 'unverified', 'unavailable'] as const;
const REASONS = ['edited', 'retracted', 'access_revoked'] as const;
/**
 * Applied after runs of whitespace are collapsed, so that blanks do not use up the summary's room.
 */
const MAX_SUMMARY_LENGTH = 300;

export interface SourceCurrency {
  status: (typeof STATUSES)[number];
  changed: number;
  checked: number;
  unchecked: number;
  unverified: number;
  reasons?: (typeof REASONS)[number][];
  changed_at?: string;
  summary: string;
}

/**
 * Stands in for a report that is absent or that `normalizeSourceCurrency` refuses.
 */
export const UNAVAILABLE_SOURCE_CURRENCY: SourceCurrency = {
  status: 'unavailable',
  changed: 0,
  checked: 0,
  unchecked: 0,
  unverified: 0,
  summary: 'The cited sources could not be checked; do not assume this is current',
};

/**
 * Refuses a report whose status, summary or counts are unsound, but only leaves out unsound
 * details such as `reasons` and `changed_at`. The result is built anew, so unknown keys do not
 * pass through.
 */
export function normalizeSourceCurrency(value: unknown): SourceCurrency | undefined {
  if (!isPlainObject(value)) return undefined;
  const { changed, checked, unchecked, unverified, changed_at } = value;
  const status = STATUSES.find((known) => known === value.status);
  if (!status || typeof value.summary !== 'string') return undefined;
  if (!isCount(changed) || !isCount(checked) || !isCount(unchecked) || !isCount(unverified)) return undefined;
  const hasChanged = changed > 0;
  // Status and count must tell the same story: "current" with 2 changed sources is refused, and so
  // is "changed" with 0.
  if (hasChanged !== (status === 'changed')) return undefined;
  // Filtering the known reasons drops unknown and repeated ones and fixes the order: "retracted",
  // "other", "edited" becomes "edited", "retracted".
  const reasons = REASONS.filter((reason) => Array.isArray(value.reasons) && value.reasons.includes(reason));
  return {
    status,
    changed,
    checked,
    unchecked,
    unverified,
    ...(hasChanged && reasons.length > 0 && { reasons }),
    ...(hasChanged && typeof changed_at === 'string' && !Number.isNaN(Date.parse(changed_at)) && { changed_at }),
    summary: firstUnits(value.summary.replace(/\s+/g, ' '), MAX_SUMMARY_LENGTH),
  };
}

function isCount(value: unknown): value is number {
  // Both ends are allowed, 0 and 100; fractions and numeric strings are not.
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 100;
}
