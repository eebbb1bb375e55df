/** The versions of plugins: finding one in a text, and the order that plans go by. */
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import { releaseOf } from '../engine/release/plugin-versions.ts';

export { isAppVersion as isStrictVersion, semverPattern } from '../engine/release/versions.ts';

/**
 * The first version in a text, or null.
 *
 * @example extractSemver('codex-cli v0.17.3 (linux)') // '0.17.3'
 */
export function extractSemver(text: string): string | null {
  return /(?<!\d)\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?/.exec(text)?.[0] ?? null;
}

let collator: Intl.Collator | undefined;

/**
 * The order that plans and journals go by. It is total: only identical texts give 0, and null is below everything.
 * The locale is fixed because lists in this order are kept on disk.
 */
export function compareVersions(a: string | null, b: string | null): number {
  if (a === b) return 0;
  if (a === null) return -1;
  if (b === null) return 1;
  const [left, right] = [releaseOf(a).split('.'), releaseOf(b).split('.')];
  for (let part = 0; part < 3; part++) {
    const difference = (Number(left[part]) || 0) - (Number(right[part]) || 0);
    if (difference) return difference;
  }
  if (a.includes('-') !== b.includes('-')) return a.includes('-') ? -1 : 1;
  collator ??= new Intl.Collator('en', { numeric: true });
  return collator.compare(a, b) || compareCodeUnits(a, b);
}

/** Versions without repeats, the oldest first. */
export function ascendingVersions(versions: Iterable<string>): string[] {
  return [...new Set(versions)].sort(compareVersions);
}
