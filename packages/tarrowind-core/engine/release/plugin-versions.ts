/** Whether an installed plugin is current. */
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';

export const releaseOf = (version: string) => version.replace(/[-+].*/s, '');

/** Unlike `semverPattern`, it lets the numbers of a pre-release begin with zeros. */
const LENIENT_VERSION =
  /^((?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2})(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;

export function isComparableVersion(value: unknown): value is string {
  return typeof value === 'string' && LENIENT_VERSION.test(value);
}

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
