import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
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
  return comparePrecedence(partsOfAppVersion(left), partsOfAppVersion(right));
}

function partsOfAppVersion(text: string): VersionParts {
  const parts = versionParts(text, semverPattern);
  if (!parts) throw invalidManifest(`Tarrowind version is invalid: ${text}`);
  return parts;
}

/** What decides between two versions. The build never does. */
interface VersionParts {
  release: string;
  prerelease: string | undefined;
}

/** The parts of a version that a pattern has as its first two groups. */
export function versionParts(text: string, pattern: RegExp): VersionParts | undefined {
  const [, release, prerelease] = pattern.exec(text) ?? [];
  return release === undefined ? undefined : { release, prerelease };
}

export function comparePrecedence(a: VersionParts, b: VersionParts): Order {
  const byRelease = compareDotted(a.release, b.release);
  if (byRelease !== 0 || a.prerelease === b.prerelease) return byRelease;
  if (a.prerelease && b.prerelease) return compareDotted(a.prerelease, b.prerelease);
  return a.prerelease ? -1 : 1;
}

function compareDotted(a: string, b: string): Order {
  const [left, right] = [a.split('.'), b.split('.')];
  for (const [index, identifier] of left.entries()) {
    const other = right[index];
    if (other === undefined) return 1;
    if (identifier !== other) return compareIdentifiers(identifier, other);
  }
  return left.length < right.length ? -1 : 0;
}

/** Numbers may be of any size, so the longer one is the larger. */
function compareIdentifiers(a: string, b: string): Order {
  const [aIsNumber, bIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1;
  if (aIsNumber && a.length !== b.length) return a.length < b.length ? -1 : 1;
  return compareCodeUnits(a, b);
}
