/** The catalogs in which the service names, and signs, the one release that may be installed in each agent. */
import { createPublicKey, verify } from 'node:crypto';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isBase64Of64Bytes, shown } from '../../engine/release/field-checks.ts';
import { isStrictVersion } from '../versions.ts';
import { trustedKeys } from './trusted-keys.ts';

/**
 * What tells one kind of catalog from another: a document must have exactly this schema version,
 * and may name only these hosts, each at most once.
 */
export interface CatalogProfile {
  schemaVersion: 1 | 2;
  /** In the order in which they are signed. */
  hosts: readonly IntegrationHostId[];
}

/**
 * Swapping two hosts here changes the signed text, so the signature of a catalog that names both
 * would no longer fit.
 */
export const INTEGRATION_CATALOG: CatalogProfile = { schemaVersion: 1, hosts: ['cursor', 'antigravity'] };
export const NATIVE_CATALOG: CatalogProfile = { schemaVersion: 2, hosts: ['claude-code', 'codex'] };

export interface CatalogArtifact {
  host: IntegrationHostId;
  version: string;
  url: string;
  sha256: string;
  /**
   * If it is absent, it stays absent in the normal form and so in the signed text; it is never
   * filled in with a default.
   */
  size?: number;
  /** What the agent needs once the release is installed. */
  restart: 'none' | 'reload' | 'restart';
}

/**
 * What a successful verification returns. The artifacts are in the order of the document, which
 * may differ from the order in which they were signed.
 */
export interface IntegrationCatalog {
  schemaVersion: 1 | 2;
  expiresAt: string;
  keyId: string;
  artifacts: CatalogArtifact[];
  signature: string;
}

/**
 * The first six are thrown by the checks below; the code also chooses the sentence that goes with
 * the error.
 */
export type IntegrationCatalogErrorCode =
  | 'INVALID_CATALOG'
  | 'EXPIRED_CATALOG'
  | 'INVALID_SIGNATURE'
  | 'UNKNOWN_SIGNING_KEY'
  | 'INVALID_ARTIFACT'
  | 'UNSAFE_URL'
  | 'HTTP_ERROR'
  | 'TOO_LARGE'
  | 'TIMEOUT'
  | 'SIZE_MISMATCH'
  | 'DIGEST_MISMATCH';

/** Trying again mends only a lost connection and a damaged download. Any other document is not to be trusted. */
const SENTENCES: Partial<Record<IntegrationCatalogErrorCode, Sentence>> = {
  EXPIRED_CATALOG: pluginFailures.releaseOutOfDate,
  HTTP_ERROR: appFailures.outage,
  TIMEOUT: appFailures.outage,
  SIZE_MISMATCH: pluginFailures.downloadDamaged,
  DIGEST_MISMATCH: pluginFailures.downloadDamaged,
};

export class IntegrationCatalogError extends Failure {
  override readonly name = 'IntegrationCatalogError';
  readonly code: IntegrationCatalogErrorCode;

  constructor(
    code: IntegrationCatalogErrorCode,
    message: string,
    options: ErrorOptions & { sentence?: Sentence } = {},
  ) {
    // A sentence given by the caller wins, then the one for the code. A code without an entry,
    // such as `TOO_LARGE`, falls back to `releaseUntrusted`.
    super(options.sentence ?? SENTENCES[code] ?? pluginFailures.releaseUntrusted, message, options);
    this.code = code;
  }
}

/**
 * 744 hours are 31 days. A catalog with exactly this much time left still passes.
 */
const LONGEST_VALIDITY_MS = 744 * 60 * 60_000;
/**
 * The exact form that `toJSON` writes, with three digits of milliseconds and a Z, so that
 * `checkExpiry` can compare the two as strings.
 */
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/**
 * 1 to 128 characters, with a letter or digit at both ends: `k` and `a.b` pass, `k-` and `Key` do
 * not.
 */
const KEY_ID = /^[a-z0-9](?:[a-z0-9._-]{0,126}[a-z0-9])?$/;
/**
 * Looks at the form only, not at the length. Without the `m` flag, `$` matches at the very end
 * alone, so a trailing line break is refused.
 */
const BASE64 = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

const invalidCatalog = (message: string) => new IntegrationCatalogError('INVALID_CATALOG', message);
const invalidArtifact = (message: string) => new IntegrationCatalogError('INVALID_ARTIFACT', message);
const invalidSignature = (problem: string) =>
  new IntegrationCatalogError('INVALID_SIGNATURE', `integration catalog signature ${problem}`);

/** The catalog in its normal form, provided that it is well-formed, valid now and signed by a trusted key. */
export function verifyIntegrationCatalog(document: unknown, profile: CatalogProfile): IntegrationCatalog {
  if (!isRecord(document)) throw invalidCatalog('integration catalog must be an object');
  // The signed text is rebuilt from the known fields alone, so an extra field that was merely
  // ignored would pass without being covered by the signature.
  const unknown = unknownField(document, ['schemaVersion', 'expiresAt', 'keyId', 'artifacts', 'signature']);
  if (unknown !== undefined) throw invalidCatalog(`integration catalog contains unknown field: ${unknown}`);
  const { schemaVersion, hosts } = profile;
  if (document.schemaVersion !== schemaVersion) {
    throw invalidCatalog(`unsupported integration catalog schemaVersion: ${shown(document.schemaVersion)}`);
  }
  // Comes before the signature, so an expired catalog is reported as expired even if its signature
  // would fail too.
  const expiresAt = checkExpiry(document.expiresAt);
  const { keyId, signature } = document;
  if (typeof keyId !== 'string' || !KEY_ID.test(keyId)) throw invalidCatalog('integration catalog keyId is invalid');
  const artifacts = checkArtifacts(document.artifacts, hosts);
  if (typeof signature !== 'string' || !BASE64.test(signature)) throw invalidSignature('must be canonical base64');
  if (!isBase64Of64Bytes(signature)) throw invalidSignature('must contain exactly 64 bytes');

  // What is signed is this text, made from the checked values, and not the bytes that arrived.
  const inSigningOrder = artifacts.toSorted((a, b) => hosts.indexOf(a.host) - hosts.indexOf(b.host));
  // `JSON.stringify` writes members in the order given here, and the signer must use the same one.
  // Reordering or adding a member breaks every existing signature.
  const signed = JSON.stringify({ schemaVersion, expiresAt, keyId, artifacts: inSigningOrder });
  // The key is looked up first, so an unknown key id is reported as such and not as a failed
  // signature.
  if (!isSignedBy(trustedKey(keyId), signed, signature)) throw invalidSignature('verification failed');
  return { schemaVersion, expiresAt, keyId, artifacts, signature };
}

function unknownField(record: object, known: string[]): string | undefined {
  return Object.keys(record).find((key) => !known.includes(key));
}

/**
 * Returns the text unchanged, because it becomes part of what is signed. A month 13 fits the
 * pattern but gives an invalid date, whose `toJSON` is null and does not throw, so the comparison
 * refuses it as well.
 */
function checkExpiry(value: unknown): string {
  if (typeof value !== 'string' || !TIMESTAMP.test(value)) {
    throw invalidCatalog('integration catalog expiresAt must be a canonical UTC ISO timestamp');
  }
  // 30 February parses, as a day in March.
  if (new Date(value).toJSON() !== value) {
    throw invalidCatalog('integration catalog expiresAt must be a valid canonical UTC ISO timestamp');
  }
  const left = Date.parse(value) - Date.now();
  // The moment of expiry itself no longer counts as valid: with 0 ms left the catalog is refused,
  // with 1 ms it passes.
  if (left <= 0) throw new IntegrationCatalogError('EXPIRED_CATALOG', 'integration catalog has expired');
  if (left > LONGEST_VALIDITY_MS) {
    const message = 'integration catalog expiry is more than 31 days in the future';
    // A clock that runs behind can bring this about too, hence the sentence for an outdated
    // release in place of the one for an untrusted one.
    throw new IntegrationCatalogError('INVALID_CATALOG', message, { sentence: pluginFailures.releaseOutOfDate });
  }
  return value;
}

function checkArtifacts(value: unknown, hosts: readonly IntegrationHostId[]): CatalogArtifact[] {
  if (!Array.isArray(value)) throw invalidCatalog('integration catalog artifacts must be an array');
  const artifacts = value.map((one) => checkArtifact(one, hosts));
  // Finds the second of two records for one host: with cursor at 0 and 1, the first index found
  // for the record at 1 is 0, which is smaller. Without this, the order of signing would depend on
  // the document.
  const twice = artifacts.find(({ host }, index) => artifacts.findIndex((other) => other.host === host) < index);
  if (twice) throw invalidCatalog(`integration catalog contains duplicate host: ${twice.host}`);
  return artifacts;
}

/** The record in its normal form, with its members in the order in which they are signed. */
export function checkArtifact(value: unknown, hosts: readonly IntegrationHostId[]): CatalogArtifact {
  if (!isRecord(value)) throw invalidArtifact('artifact must be an object');
  const unknown = unknownField(value, ['host', 'version', 'url', 'sha256', 'size', 'restart']);
  if (unknown !== undefined) throw invalidArtifact(`artifact contains unknown field: ${unknown}`);
  const { version, sha256, size, restart } = value;
  // Takes the host from the list and not from the input, which gives it its type. A host of the
  // other catalog is refused: `codex` is unknown to `INTEGRATION_CATALOG`.
  const host = hosts.find((known) => known === value.host);
  if (!host) throw invalidArtifact(`unsupported integration host: ${shown(value.host)}`);
  if (!isStrictVersion(version)) throw invalidArtifact(`invalid artifact version: ${shown(version)}`);
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256)) {
    throw invalidArtifact('artifact sha256 must be 64 hexadecimal characters');
  }
  // Only a missing size is let through; null is refused like any other wrong value.
  if (size !== undefined && !isPositiveInteger(size)) {
    throw invalidArtifact('artifact size must be a positive safe integer');
  }
  if (restart !== 'none' && restart !== 'reload' && restart !== 'restart') {
    throw invalidArtifact(`invalid restart requirement: ${shown(restart)}`);
  }
  // The order of these members is part of the signed text. A size that got this far is positive,
  // so the spread leaves it out only when it is undefined.
  return { host, version, url: checkAddress(value.url), sha256: sha256.toLowerCase(), ...(size && { size }), restart };
}

/**
 * The safe range ends at 2 ** 53 - 1; beyond it, neighbouring integers can no longer be told
 * apart.
 */
export function isPositiveInteger(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
}

/** An address that may be asked, in its normal form. */
export function checkAddress(address: unknown): string {
  if (typeof address !== 'string' || address === '') throw invalidArtifact('artifact url must be a non-empty string');
  const unsafe = (problem: string) => new IntegrationCatalogError('UNSAFE_URL', `artifact url ${problem}`);
  // Gives null where the constructor would throw. There is no base address, so a relative one such
  // as `/a` is invalid.
  const url = URL.parse(address);
  if (!url) throw unsafe(`is invalid: ${address}`);
  if (url.username || url.password) throw unsafe('must not contain credentials');
  if (url.protocol !== 'https:') throw unsafe('must use HTTPS');
  return url.href;
}

function trustedKey(keyId: string): string {
  // Asked anew for each catalog, so a key that stops counting is refused from the next
  // verification on.
  const keys = trustedKeys();
  // `constructor` is a well-formed key id, and a plain lookup would find the member that every
  // object inherits.
  const pem = Object.hasOwn(keys, keyId) ? keys[keyId] : undefined;
  if (typeof pem === 'string') return pem;
  throw new IntegrationCatalogError('UNKNOWN_SIGNING_KEY', `integration catalog signing key is not trusted: ${keyId}`);
}

/**
 * A key that cannot be read counts as a failed verification, so the caller has a single outcome to
 * report.
 */
function isSignedBy(pem: string, text: string, signature: string): boolean {
  try {
    const key = createPublicKey(pem);
    // Ed25519 does its own hashing, which is why no algorithm is named. The type is checked first,
    // since null would mean a default digest for other kinds of key.
    return (
      key.asymmetricKeyType === 'ed25519' && verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'))
    );
  } catch {
    return false;
  }
}
