import { invalidManifest } from './manifest-error.ts';

type Order = -1 | 0 | 1;

const NUMBER = '(?:0|[1-9]\\d*)';
const PRERELEASE_PART = `(?:${NUMBER}|\\d*[A-Za-z-][0-9A-Za-z-]*)`;
const BUILD_PART = '[0-9A-Za-z-]+';
/** The grammar of Semantic Versioning 2.0.0, for a whole text. */
export const semverPattern = new RegExp(
  `^(${NUMBER}\\.${NUMBER}\\.${NUMBER})` +
    `(?:-(${PRERELEASE_PART}(?:\\.${PRERELEASE_PART})*))?` +
    `(?:\\+${BUILD_PART}(?:\\.${BUILD_PART})*)?$`,
);

/** Whether a value is a version by Semantic Versioning 2.0.0. */
export function isAppVersion(value: unknown): value is string {
  return typeof value === 'string' && semverPattern.test(value);
}

/**
 * Orders two versions by Semantic Versioning precedence, for numbers of any size. Fails on a text that is no version.
 *
 * @example compareAppVersions('1.0.0-rc.1', '1.0.0') // -1
 */
export function compareAppVersions(left: string, right: string): Order {
  const a = parseVersion(left);
  const b = parseVersion(right);
  const byRelease = compareLists(a.release, b.release);
  if (byRelease !== 0) return byRelease;
  if (a.prerelease && b.prerelease) return compareLists(a.prerelease, b.prerelease);
  if (a.prerelease) return -1;
  return b.prerelease ? 1 : 0;
}

function parseVersion(text: string): { release: string[]; prerelease: string[] | undefined } {
  const [, release, prerelease] = semverPattern.exec(text) ?? [];
  if (!release) throw invalidManifest(`Tarrowind version is invalid: ${text}`);
  return { release: release.split('.'), prerelease: prerelease?.split('.') };
}

function compareLists(left: string[], right: string[]): Order {
  for (const [index, identifier] of left.entries()) {
    const other = right[index];
    if (other === undefined) break;
    if (identifier !== other) return compareIdentifiers(identifier, other);
  }
  return compare(left.length, right.length);
}

function compareIdentifiers(left: string, right: string): Order {
  const leftIsNumber = /^\d+$/.test(left);
  const rightIsNumber = /^\d+$/.test(right);
  if (leftIsNumber && rightIsNumber) return compare(BigInt(left), BigInt(right));
  if (leftIsNumber !== rightIsNumber) return leftIsNumber ? -1 : 1;
  return compare(left, right);
}

function compare<T extends string | number | bigint>(left: T, right: T): Order {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
