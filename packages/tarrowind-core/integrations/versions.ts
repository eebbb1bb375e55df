/** The versions of plugins: finding one in a text, the order that plans go by, and whether one is current. */
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import { semverPattern } from '../engine/release/versions.ts';

export { semverPattern };

export function isStrictVersion(value: unknown): value is string {
  return typeof value === 'string' && semverPattern.test(value);
}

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

const releaseOf = (version: string) => version.replace(/[-+].*/s, '');

/** Unlike `semverPattern`, it lets the numbers of a pre-release begin with zeros. */
const LENIENT_VERSION =
  /^((?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2})(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;

/** Precedence by Semantic Versioning, in which builds do not count; null when either text is no version. */
export function compareSemver(a: string, b: string): number | null {
  const [, leftRelease, leftPre] = LENIENT_VERSION.exec(a) ?? [];
  const [, rightRelease, rightPre] = LENIENT_VERSION.exec(b) ?? [];
  if (!leftRelease || !rightRelease) return null;
  const byRelease = compareDotted(leftRelease, rightRelease);
  if (byRelease !== 0 || leftPre === rightPre) return byRelease;
  if (leftPre && rightPre) return compareDotted(leftPre, rightPre);
  return leftPre ? -1 : 1;
}

function compareDotted(a: string, b: string): number {
  const [left, right] = [a.split('.'), b.split('.')];
  for (const [index, one] of left.entries()) {
    const other = right[index];
    if (other === undefined) return 1;
    if (one === other) continue;
    const [oneIsNumber, otherIsNumber] = [/^\d+$/.test(one), /^\d+$/.test(other)];
    if (oneIsNumber !== otherIsNumber) return oneIsNumber ? -1 : 1;
    return (oneIsNumber && Math.sign(one.length - other.length)) || compareCodeUnits(one, other);
  }
  return left.length < right.length ? -1 : 0;
}

export function isDevelopmentVersion(version: string): boolean {
  return /(?:^|[-.+])(?:dev|development|local|nightly|canary|snapshot)(?:$|[-.+])/i.test(version);
}

/** Whether what is installed needs no update. A development build counts as the release that it leads to. */
export function versionAtLeast(installed: string, reference: string): boolean {
  const reaches = (a: string, b: string) => (compareSemver(a, b) ?? -1) >= 0;
  if (reaches(installed, reference)) return true;
  return isDevelopmentVersion(installed) && reaches(releaseOf(installed), releaseOf(reference));
}
