/** The Beta's manifest carries no signature, so it counts only when its shape is exactly right. */
import { shown } from '@tarrowind/core/engine/release/field-checks.ts';
import { isAppVersion } from '@tarrowind/core/engine/release/versions.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { BetaUpdateManifestError } from './manifest-error.ts';

/**
 * Both lists are matched exactly, so a manifest with an additional field is refused just like one
 * that lacks a field. A new field has to be added here, in the interface and in the validation
 * together.
 */
const KEYS = ['schemaVersion', 'product', 'channel', 'version', 'publishedAt', 'commitSha', 'runId', 'artifacts'];
const ARTIFACT_KEYS = ['platform', 'arch', 'format', 'file', 'sha256', 'size'];
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/**
 * A computer's clock may run behind the publisher's by this much before a new release counts as
 * coming from the future.
 */
const ALLOWED_CLOCK_SKEW_MS = 5 * 60_000;

/**
 * Sets both how many artifacts a manifest must have and what each file is called. Adding a row
 * makes manifests without that target invalid.
 */
const BETA_ARTIFACT_TARGETS = [
  { platform: 'darwin', arch: 'arm64', format: 'dmg', suffix: 'mac-arm64.dmg' },
  { platform: 'darwin', arch: 'x64', format: 'dmg', suffix: 'mac-x64.dmg' },
  { platform: 'win32', arch: 'x64', format: 'exe', suffix: 'win-x64.exe' },
  { platform: 'linux', arch: 'x64', format: 'AppImage', suffix: 'linux-x86_64.AppImage' },
  { platform: 'linux', arch: 'x64', format: 'deb', suffix: 'linux-amd64.deb' },
] as const;

export interface BetaArtifact {
  platform: 'darwin' | 'win32' | 'linux';
  arch: 'arm64' | 'x64';
  format: 'dmg' | 'exe' | 'AppImage' | 'deb';
  file: string;
  sha256: string;
  size: number;
}

export interface BetaReleaseManifest {
  schemaVersion: 1;
  product: string;
  channel: 'beta-test';
  version: string;
  publishedAt: string;
  commitSha: string;
  runId: string;
  artifacts: BetaArtifact[];
}

/**
 * Checks an unknown value field by field and returns a new object built from the checked values.
 * The version is checked before the artifacts because their file names are derived from it. The
 * first fault throws.
 */
export function validateBetaManifest(value: unknown, now: Date): BetaReleaseManifest {
  const fields = exactFields(value, KEYS, 'Tarrowind beta manifest');
  const { schemaVersion, product, channel, version, publishedAt, commitSha, runId } = fields;
  if (schemaVersion !== 1) throw invalid(`Unsupported Tarrowind beta manifest schema: ${shown(schemaVersion)}`);
  if (product !== buildSettings.betaProductId) throw invalid('Tarrowind beta product is invalid');
  if (channel !== 'beta-test') throw invalid('Tarrowind beta channel is invalid');
  if (!isAppVersion(version)) throw invalid(`Tarrowind beta version is invalid: ${shown(version)}`);
  // Comparisons with NaN are false, so without this line an invalid clock would let any
  // publication time through the check below.
  if (Number.isNaN(now.getTime())) throw invalid('Tarrowind beta verification time is invalid');
  // 30 February parses, as a day in March.
  if (!matches(TIMESTAMP, publishedAt) || new Date(publishedAt).toJSON() !== publishedAt) {
    throw invalid('Tarrowind beta publication time is invalid');
  }
  // If now is 12:00:00.000, a time of 12:05:00.000 is accepted and 12:05:00.001 is refused. This
  // refusal carries its own sentence instead of the general one.
  if (Date.parse(publishedAt) > now.getTime() + ALLOWED_CLOCK_SKEW_MS) {
    const message = 'Tarrowind beta publication time is in the future';
    throw new BetaUpdateManifestError('INVALID_MANIFEST', message, { sentence: updateFailures.releaseOutOfDate });
  }
  if (!matches(/^[0-9a-f]{40}$/, commitSha)) throw invalid('Tarrowind beta commit SHA is invalid');
  // The ID stays a string of digits, since 20 digits are more than a number can hold exactly. The
  // number 7 is refused, the string 7 is not.
  if (!matches(/^\d{1,20}$/, runId)) throw invalid('Tarrowind beta run ID is invalid');

  const count = BETA_ARTIFACT_TARGETS.length;
  // Together with the check for distinct names below, the count proves that each target occurs
  // exactly once: five entries, each fitting a target, and no name twice.
  if (!Array.isArray(fields.artifacts) || fields.artifacts.length !== count) {
    throw invalid(`Tarrowind beta manifest must contain exactly ${count} artifacts`);
  }
  const artifacts = fields.artifacts.map((artifact) => validateBetaArtifact(artifact, version));
  // Each target has one name that its file may bear.
  if (new Set(artifacts.map(({ file }) => file)).size !== count) {
    throw invalid('Tarrowind beta manifest contains duplicate or missing artifacts');
  }
  return { schemaVersion, product, channel, version, publishedAt, commitSha, runId, artifacts };
}

function validateBetaArtifact(value: unknown, version: string): BetaArtifact {
  const { platform, arch, format, file, sha256, size } = exactFields(value, ARTIFACT_KEYS, 'Tarrowind beta artifact');
  // The three fields must fit one row together. Linux on x64 occurs twice and is told apart by the
  // format, while win32 with arm64 and dmg fits no row although each value is known.
  const row = BETA_ARTIFACT_TARGETS.find(
    (target) => target.platform === platform && target.arch === arch && target.format === format,
  );
  if (!row) throw invalid('Tarrowind beta artifact targets an unsupported platform');
  const { suffix, ...target } = row;
  // For version 2.0.1 and the first target this gives vextal-tarrowind-beta-2.0.1-mac-arm64.dmg.
  // Demanding the exact name also keeps folders out of the field, which the installer joins to the
  // downloads path.
  const name = `vextal-tarrowind-beta-${version}-${suffix}`;
  if (file !== name) throw invalid(`Tarrowind beta artifact must use the immutable filename ${name}`);
  // The installer compares this text with a digest in lowercase hex, so capitals could never match
  // there.
  if (!matches(/^[0-9a-f]{64}$/, sha256)) {
    throw invalid('Tarrowind beta SHA-256 must be 64 lowercase hexadecimal characters');
  }
  // The size is the limit and the expected count of the download, so zero, fractions and values
  // beyond exact integers are refused.
  if (typeof size !== 'number' || !Number.isSafeInteger(size) || size <= 0) {
    throw invalid('Tarrowind beta artifact size must be a positive safe integer');
  }
  // The target's fields come from the table row without its suffix, which gives them their literal
  // types.
  return { ...target, file: name, sha256, size };
}

function exactFields(value: unknown, keys: string[], subject: string): Record<string, unknown> {
  if (!isRecord(value)) throw invalid(`${subject} must be an object`);
  if (!hasExactKeys(value, keys)) throw invalid(`${subject} contains unsupported or missing fields`);
  return value;
}

/**
 * The type is tested first because a pattern turns other values into text: the number 7 would
 * otherwise pass as a run ID.
 */
function matches(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/**
 * Passes no sentence, so the person reads the general one for a Beta that could not be verified.
 */
function invalid(message: string): BetaUpdateManifestError {
  return new BetaUpdateManifestError('INVALID_MANIFEST', message);
}
