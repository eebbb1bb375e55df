/*
 * Decides whether an untrusted value is an update manifest that may be acted on. It checks the
 * form, rebuilds the fields in a fixed order, checks the times against the local clock, and then
 * verifies an Ed25519 signature over the rebuilt fields. Since the signed text comes from the
 * rebuilt object and not from the received text, the order of members in the input does not
 * matter. The result is that same rebuilt object plus its signature.
 */
import { createPublicKey, type KeyObject, verify } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { checkArtifacts, type UpdateArtifact } from './artifacts.ts';
import { exactMembers, isBase64Of64Bytes, shown } from './field-checks.ts';
import { AppUpdateManifestError, invalidManifest } from './manifest-error.ts';
import { isAppVersion } from './versions.ts';

/**
 * Prefixed to the signed text, so a signature made with the same key for another purpose does not
 * fit here. Changing it invalidates existing signatures.
 */
const SIGNING_DOMAIN = 'vextal-tarrowind-update-v1';
const ALLOWED_CLOCK_SKEW_MS = 5 * 60_000;
const LONGEST_VALIDITY_MS = 370 * 24 * 60 * 60_000;
/**
 * Compared as a set, so order has no effect here. A new member must also be added to the object
 * that `checkSigningFields` returns, or it would be required but neither signed nor returned.
 */
const SIGNED_MEMBERS = [
  'schemaVersion',
  'product',
  'channel',
  'version',
  'publishedAt',
  'expiresAt',
  'keyId',
  'artifacts',
];
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/**
 * Allows 1 to 128 characters, beginning and ending with a letter or digit: `test-1` passes and
 * `test-` does not.
 */
const KEY_ID = /^[a-z0-9](?:[a-z0-9._-]{0,126}[a-z0-9])?$/;

export interface UpdateSigningFields {
  schemaVersion: 1;
  product: string;
  channel: 'stable';
  version: string;
  publishedAt: string;
  expiresAt: string;
  keyId: string;
  artifacts: UpdateArtifact[];
}

export interface UpdateManifest extends UpdateSigningFields {
  signature: string;
}

/** Ed25519 public keys in SPKI PEM form, by key id. */
export type TrustedKeys = Readonly<Record<string, string>>;

/** The manifest in its normal form, provided that it is well-formed, valid now and signed by a trusted key. */
export function verifyUpdateManifest(value: unknown, trustedKeys: TrustedKeys): UpdateManifest {
  const { signature, ...unsigned } = exactMembers(value, [...SIGNED_MEMBERS, 'signature'], 'Tarrowind update manifest');
  if (!signature) throw invalidManifest('Tarrowind update signature is missing');
  if (!isBase64Of64Bytes(signature)) {
    throw invalidManifest('Tarrowind update signature must be canonical Ed25519 base64');
  }
  // The form must be settled first, because the time check parses the timestamps and the key
  // lookup needs a string id.
  const fields = checkSigningFields(unsigned);
  checkValidNow(fields);
  // The algorithm is null because Ed25519 fixes its own hashing, and Node takes the scheme from
  // the key. That is why `trustedKey` insists on the key type.
  if (!verify(null, signedBytes(fields), trustedKey(trustedKeys, fields.keyId), Buffer.from(signature, 'base64'))) {
    throw new AppUpdateManifestError('INVALID_SIGNATURE', 'Tarrowind update signature verification failed');
  }
  return { ...fields, signature };
}

/** What a signature covers, given fields in their normal form. */
function signedBytes(fields: UpdateSigningFields): Buffer {
  // `JSON.stringify` writes members in insertion order, so a signer must use the same order and
  // spacing to get the same bytes.
  return Buffer.from(`${SIGNING_DOMAIN}\n${JSON.stringify(fields)}`);
}

/** All members but the signature, checked and in their normal form, whatever order they came in. */
function checkSigningFields(value: unknown): UpdateSigningFields {
  const fields = exactMembers(value, SIGNED_MEMBERS, 'Tarrowind update signing fields');
  const { schemaVersion, product, channel, version, keyId } = fields;
  if (schemaVersion !== 1) {
    throw invalidManifest(`Unsupported Tarrowind update manifest schema: ${shown(schemaVersion)}`);
  }
  if (product !== buildSettings.productId) throw invalidManifest('Tarrowind update product is invalid');
  if (channel !== 'stable') throw invalidManifest('Tarrowind update channel is invalid');
  if (!isAppVersion(version)) throw invalidManifest(`Tarrowind update version is invalid: ${shown(version)}`);
  const publishedAt = checkTimestamp(fields.publishedAt, 'Tarrowind update publication time');
  const expiresAt = checkTimestamp(fields.expiresAt, 'Tarrowind update expiry');
  if (typeof keyId !== 'string' || !KEY_ID.test(keyId)) {
    throw invalidManifest('Tarrowind update signing key ID is invalid');
  }
  const artifacts = checkArtifacts(fields.artifacts, version);
  // The order of members in this literal is part of the signature format. Reordering them would
  // make existing signatures fail.
  return { schemaVersion, product, channel, version, publishedAt, expiresAt, keyId, artifacts };
}

function checkTimestamp(value: unknown, subject: string): string {
  if (typeof value !== 'string' || !TIMESTAMP.test(value)) {
    throw invalidManifest(`${subject} must be an ISO-8601 UTC timestamp with milliseconds`);
  }
  // 30 February parses, as a day in March.
  if (new Date(value).toJSON() !== value) throw invalidManifest(`${subject} is invalid`);
  return value;
}

function checkValidNow(fields: UpdateSigningFields): void {
  const now = Date.now();
  const published = Date.parse(fields.publishedAt);
  const expires = Date.parse(fields.expiresAt);
  // Tolerates a local clock up to five minutes slow. Expiry below gets no such allowance.
  if (published > now + ALLOWED_CLOCK_SKEW_MS) {
    const message = 'Tarrowind update manifest publication time is in the future';
    throw new AppUpdateManifestError('INVALID_MANIFEST', message, { sentence: updateFailures.releaseOutOfDate });
  }
  if (expires <= now) throw new AppUpdateManifestError('EXPIRED_MANIFEST', 'Tarrowind update manifest has expired');
  // Both times can pass the checks above and still be in the wrong order, thanks to the allowance.
  // The upper bound keeps a signed manifest from staying valid indefinitely.
  if (expires <= published || expires - published > LONGEST_VALIDITY_MS) {
    throw invalidManifest('Tarrowind update manifest validity window is invalid');
  }
}

function trustedKey(trustedKeys: TrustedKeys, keyId: string): KeyObject {
  const refusal = (problem: string, options?: ErrorOptions) =>
    new AppUpdateManifestError('UNKNOWN_SIGNING_KEY', `${problem}: ${keyId}`, options);

  // Only own members count, since the id comes from the manifest and `constructor` would otherwise
  // reach an inherited value. An empty PEM is treated like an unknown id.
  const pem = Object.hasOwn(trustedKeys, keyId) && trustedKeys[keyId];
  if (!pem) throw refusal('Tarrowind update manifest uses an unknown signing key');
  let key: KeyObject;
  try {
    key = createPublicKey(pem);
  } catch (cause) {
    throw refusal('Tarrowind update public key is invalid', { cause });
  }
  if (key.asymmetricKeyType !== 'ed25519') throw refusal('Tarrowind update key is not Ed25519');
  return key;
}
