/*
 * Tests manifest verification and the choice of an artifact, using freshly signed releases. Some
 * cases alter a signed release afterwards, so the signature no longer fits; others pass their
 * changes to `signedRelease`, so the signature fits and a different check must refuse. The
 * expected code and message text show which check refused.
 */
import { generateKeyPairSync } from 'node:crypto';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { expect, test } from 'vitest';
import { selectUpdateArtifact } from './artifacts.ts';
import { verifyUpdateManifest } from './manifest.ts';
import { signedRelease, testReleaseKeys } from './testing/signed-release.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const release = signedRelease();
const first = release.artifacts[0]!;

const fromNow = (ms: number) => new Date(Date.now() + ms).toISOString();
/**
 * Reverses the insertion order of the members, which is the order that `JSON.stringify` writes.
 */
const reversed = (record: object) => Object.fromEntries(Object.entries(record).reverse());
/**
 * Replaces the first artifact only, so the list keeps its length and the other entries stay
 * well-formed.
 */
const withArtifact = (changes: object) => ({ artifacts: [{ ...first, ...changes }, ...release.artifacts.slice(1)] });
const refusal = (code: string, text: string, more = {}) =>
  expect.objectContaining({ name: 'AppUpdateManifestError', code, message: expect.stringContaining(text), ...more });

test('a signature holds whatever the order of members and artifacts, and the normal form is answered', () => {
  const shuffled = reversed({ ...release, artifacts: release.artifacts.toReversed().map(reversed) });
  // Comparing the texts rather than the objects also compares member order, which `toEqual` would
  // ignore.
  expect(JSON.stringify(verifyUpdateManifest(shuffled, testReleaseKeys))).toBe(JSON.stringify(release));
});

// The size 200001 is well-formed, so the field checks let it through and only the signature can
// reveal the change.
test('one changed digit of a size breaks the signature', () => {
  expect(() => verifyUpdateManifest({ ...release, ...withArtifact({ size: 200_001 }) }, testReleaseKeys)).toThrow(
    refusal('INVALID_SIGNATURE', 'signature verification failed'),
  );
});

test.each<[object, string]>([
  [{ notes: '' }, 'manifest contains unsupported or missing fields'],
  [{ signature: '' }, 'signature is missing'],
  [{ signature: release.signature.replace(/=+$/, '') }, 'canonical Ed25519 base64'],
  [{ schemaVersion: { toString: 1 } }, 'Unsupported Tarrowind update manifest schema'],
  [{ product: 'other' }, 'product is invalid'],
  [{ channel: 'beta' }, 'channel is invalid'],
  [{ version: '1.04.0' }, 'version is invalid: 1.04.0'],
  [{ publishedAt: '2026-01-01T00:00:00Z' }, 'publication time must be an ISO-8601 UTC timestamp with milliseconds'],
  [{ publishedAt: '2026-02-30T00:00:00.000Z' }, 'publication time is invalid'],
  [{ expiresAt: '2026-13-01T00:00:00.000Z' }, 'expiry is invalid'],
  [{ keyId: 'test-' }, 'signing key ID is invalid'],
  [{ artifacts: [] }, 'non-empty array'],
  [{ artifacts: [null] }, 'artifact must be an object'],
  [{ artifacts: [first, first] }, 'duplicate artifacts'],
  [withArtifact({ arch: 'ia32' }), 'Unsupported Tarrowind update architecture: ia32'],
  [withArtifact({ format: 'exe' }), 'role: darwin/exe/update'],
  [withArtifact({ file: `../${first.file}` }), 'immutable filename vextal-tarrowind-1.4.0-mac-arm64.zip'],
  [withArtifact({ sha256: first.sha256.toUpperCase() }), 'SHA-256 must be'],
  [withArtifact({ sha512: first.sha256 }), 'SHA-512 must be'],
  [withArtifact({ size: 2 ** 53 }), 'positive safe integer'],
])('refuses malformed manifest %#', (changes, text) => {
  // The signature is not renewed after the change, yet INVALID_MANIFEST is expected. This pins
  // down that the form is checked before the signature.
  expect(() => verifyUpdateManifest({ ...release, ...changes }, testReleaseKeys)).toThrow(
    refusal('INVALID_MANIFEST', text),
  );
});

test('a signed manifest counts only within its time, allowing for a slow clock', () => {
  const verify = (published: number, expires: number) => () =>
    verifyUpdateManifest(
      signedRelease({ publishedAt: fromNow(published), expiresAt: fromNow(expires) }),
      testReleaseKeys,
    );
  // Four minutes ahead is within the allowed five, and the span of 370 days less four minutes is
  // within the longest validity.
  expect(verify(4 * MINUTE, 370 * DAY)).not.toThrow();
  const ofClock = { sentence: updateFailures.releaseOutOfDate };
  expect(verify(6 * MINUTE, DAY)).toThrow(refusal('INVALID_MANIFEST', 'in the future', ofClock));
  // An expiry equal to the current moment already counts as expired, so this holds even if signing
  // and verifying fall in the same millisecond.
  expect(verify(-DAY, 0)).toThrow(refusal('EXPIRED_MANIFEST', 'has expired', ofClock));
  expect(verify(0, 371 * DAY)).toThrow(refusal('INVALID_MANIFEST', 'validity window'));
  // Published in four minutes and expiring in three passes both clock checks, so only the
  // comparison of the two times refuses it.
  expect(verify(4 * MINUTE, 3 * MINUTE)).toThrow(refusal('INVALID_MANIFEST', 'validity window'));
});

// `constructor` is inherited by ordinary objects, so a plain lookup would find something under
// that id. The other two ids are present, but one holds no PEM and the other a key of another
// type.
test.each([
  ['constructor', 'unknown signing key: constructor'],
  ['garbled', 'public key is invalid: garbled'],
  ['curve', 'key is not Ed25519: curve'],
])('does not trust the key %s', (keyId, text) => {
  // Ed448 is a close relative of Ed25519 and exports to a valid PEM, so the key parses and the
  // check of its type has to refuse it.
  const curve = generateKeyPairSync('ed448').publicKey.export({ type: 'spki', format: 'pem' }).toString();
  expect(() => verifyUpdateManifest(signedRelease({ keyId }), { garbled: 'no key', curve })).toThrow(
    refusal('UNKNOWN_SIGNING_KEY', text),
  );
});

test('selects by computer, purpose and preferred format', () => {
  expect(selectUpdateArtifact(release, 'darwin', 'arm64', 'download')?.format).toBe('dmg');
  expect(selectUpdateArtifact(release, 'linux', 'x64', 'download', ['deb', 'AppImage'])?.format).toBe('deb');
  // The release has no AppImage for Linux on arm64, so the second preference is taken. With
  // AppImage as the sole preference, the next line expects nothing.
  expect(selectUpdateArtifact(release, 'linux', 'arm64', 'download', ['AppImage', 'deb'])?.format).toBe('deb');
  expect(selectUpdateArtifact(release, 'linux', 'arm64', 'download', ['AppImage'])).toBeUndefined();
  expect(selectUpdateArtifact(release, 'win32', 'arm64', 'update')).toBeUndefined();
});
