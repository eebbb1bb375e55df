import { refuseStandIn } from '@tarrowind/shared/network/address-map.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { INTEGRATION_CATALOG, verifyIntegrationCatalog } from './signed-catalog.ts';

const HOUR_MS = 60 * 60_000;
/**
 * The address and the digest are in normal form already, so an accepted record comes back equal to
 * this one.
 */
const record = (host: string) => ({
  host,
  version: '1.0.0',
  url: 'https://a.example/',
  sha256: 'ab'.repeat(32),
  size: 9,
  restart: 'none',
});
const [cursor, antigravity] = [record('cursor'), record('antigravity')];
const verify = (document: unknown) => verifyIntegrationCatalog(document, INTEGRATION_CATALOG);
const inMs = (ms: number) => new Date(Date.now() + ms).toISOString();

/**
 * Code and message in one string; an error without a code would show as "undefined: ..." and match
 * no expected refusal.
 */
function refusalOf(document: unknown): string {
  try {
    verify(document);
    return 'accepted';
  } catch (error) {
    return `${(error as { code: string }).code}: ${(error as Error).message}`;
  }
}

async function signer() {
  const standIn = await startStandIn();
  const keyId = Object.keys(standIn.address.keys)[0];
  // The fields stand in the order in which the verifier writes them again. A change replaces a
  // value but keeps its place, so the signed text differs only in that value.
  return async (changes: object = {}) => {
    const fields = { schemaVersion: 1, expiresAt: inMs(HOUR_MS), keyId, artifacts: [cursor, antigravity], ...changes };
    return { ...fields, signature: await standIn.sign(JSON.stringify(fields)) };
  };
}

test('the signature covers the normal form, however the catalog is written', async () => {
  const signed = await signer();
  const { artifacts: _, ...rest } = await signed();
  const { host, ...loose } = { ...cursor, url: 'HTTPS://A.example:443', sha256: 'AB'.repeat(32) };
  const artifacts = [antigravity, { ...loose, host }];
  // The signature was made for cursor before antigravity, yet the result keeps the order of the
  // document that arrived.
  expect(verify({ artifacts, ...rest })).toEqual({ ...rest, artifacts: [antigravity, cursor] });

  const failed = 'INVALID_SIGNATURE: integration catalog signature verification failed';
  // Here the loose text itself was signed. Every value is acceptable, but the verifier rebuilds
  // another text, so the signature does not fit.
  expect(refusalOf(await signed({ artifacts }))).toBe(failed);
  expect(refusalOf({ ...rest, artifacts: [{ ...cursor, size: 10 }, antigravity] })).toBe(failed);
});

test("the stand-in's key counts no longer once a packaged app has refused the stand-in", async () => {
  const catalog = await (await signer())();
  // Accepted first, so that the refusal below can come only from `refuseStandIn`.
  expect(refusalOf(catalog)).toBe('accepted');
  refuseStandIn();
  expect(refusalOf(catalog)).toBe(
    `UNKNOWN_SIGNING_KEY: integration catalog signing key is not trusted: ${catalog.keyId}`,
  );
});

test('a catalog is valid from 744 hours before its expiry until just before it', async () => {
  const signed = await signer();
  vi.useFakeTimers({ toFake: ['Date'] });
  const expiringIn = async (ms: number) => refusalOf(await signed({ expiresAt: inMs(ms) }));
  expect(await expiringIn(0)).toBe('EXPIRED_CATALOG: integration catalog has expired');
  expect([await expiringIn(1), await expiringIn(744 * HOUR_MS)]).toEqual(['accepted', 'accepted']);
  expect(await expiringIn(744 * HOUR_MS + 1)).toMatch(/^INVALID_CATALOG: .* more than 31 days in the future/);
});

/**
 * Replaces the whole list by one changed record, so no other artifact can cause the refusal.
 */
const withArtifact = (changes: object) => ({ artifacts: [{ ...cursor, ...changes }] });

test.each([
  [{ extra: 1 }, 'INVALID_CATALOG: integration catalog contains unknown field: extra'],
  [{ schemaVersion: 2 }, 'INVALID_CATALOG: unsupported integration catalog schemaVersion: 2'],
  [{ expiresAt: '2999-01-01T00:00:00Z' }, 'expiresAt must be a canonical UTC ISO timestamp'],
  [{ expiresAt: '2999-02-30T00:00:00.000Z' }, 'expiresAt must be a valid canonical UTC ISO timestamp'],
  [{ keyId: 'Key' }, 'INVALID_CATALOG: integration catalog keyId is invalid'],
  [{ keyId: 'constructor' }, 'UNKNOWN_SIGNING_KEY'],
  [{ artifacts: [cursor, cursor] }, 'INVALID_CATALOG: integration catalog contains duplicate host: cursor'],
  [{ signature: `${'A'.repeat(86)}==\n` }, 'INVALID_SIGNATURE: integration catalog signature must be canonical base64'],
  [{ signature: `${'A'.repeat(85)}B==` }, 'signature must contain exactly 64 bytes'],
  [withArtifact({ host: 'codex' }), 'INVALID_ARTIFACT: unsupported integration host: codex'],
  [withArtifact({ version: '1.0' }), 'INVALID_ARTIFACT: invalid artifact version: 1.0'],
  [withArtifact({ sha256: 'ab' }), 'artifact sha256 must be 64 hexadecimal characters'],
  ...[0, 1.5, 2 ** 53, null].map((size): [object, string] => [
    withArtifact({ size }),
    'size must be a positive safe integer',
  ]),
  [withArtifact({ restart: 'later' }), 'INVALID_ARTIFACT: invalid restart requirement: later'],
  [withArtifact({ url: '' }), 'INVALID_ARTIFACT: artifact url must be a non-empty string'],
  [withArtifact({ url: '/a' }), 'UNSAFE_URL: artifact url is invalid: /a'],
  [withArtifact({ url: 'http://a.example' }), 'UNSAFE_URL: artifact url must use HTTPS'],
  [withArtifact({ url: 'https://me@a.example' }), 'UNSAFE_URL: artifact url must not contain credentials'],
])('refuses %j', (changes, refusal) => {
  // Passes every check of form: the signature is 64 zero bytes in base64, and an empty list of
  // artifacts is allowed. Each row then breaks one rule.
  const wellFormed = {
    schemaVersion: 1,
    expiresAt: inMs(HOUR_MS),
    keyId: 'k',
    artifacts: [],
    signature: `${'A'.repeat(86)}==`,
  };
  expect(refusalOf({ ...wellFormed, ...changes })).toContain(refusal);
});
