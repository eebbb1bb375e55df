/** Whether an installed plugin is current. */
import { comparePrecedence, versionParts } from './versions.ts';

export const releaseOf = (version: string) => version.replace(/[-+].*/s, '');

/** Unlike `semverPattern`, it lets the numbers of a pre-release begin with zeros. */
const LENIENT_VERSION =
  /^((?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2})(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;

export function isComparableVersion(value: unknown): value is string {
  return typeof value === 'string' && LENIENT_VERSION.test(value);
}

/** Precedence by Semantic Versioning, in which builds do not count; null when either text is no version. */
export function compareSemver(a: string, b: string): number | null {
  const [left, right] = [versionParts(a, LENIENT_VERSION), versionParts(b, LENIENT_VERSION)];
  return left && right ? comparePrecedence(left, right) : null;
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
