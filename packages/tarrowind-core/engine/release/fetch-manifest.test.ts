import { type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { fetchUpdateManifest, updateManifestUrl } from './fetch-manifest.ts';
import { signedRelease, testReleaseKeys } from './testing/signed-release.ts';

vi.mock('@tarrowind/shared/network/service-fetch.ts', { spy: true });

const LIMIT = 128 * 1024;
const release = signedRelease();
/**
 * Trailing spaces are legal after a JSON value, so padding changes the byte count without changing
 * the parsed release or its signature.
 */
const padded = (length: number) => JSON.stringify(release).padEnd(length);

test('fetches a release once it is published, up to exactly the size limit, and follows no redirect', async () => {
  const standIn = await startStandIn();
  const fetching = () => expect(fetchUpdateManifest(testReleaseKeys));
  await fetching().rejects.toMatchObject({ code: 'RELEASE_NOT_PUBLISHED' });
  await standIn.publishRelease(padded(LIMIT));
  await fetching().resolves.toEqual(release);
  await standIn.fault({ status: 302, headers: { location: updateManifestUrl }, times: 1 });
  await fetching().rejects.toMatchObject({ code: 'NETWORK_ERROR' });
  await standIn.stop();
  await fetching().rejects.toMatchObject({ code: 'NETWORK_ERROR' });
});

/**
 * Each pull adds 4096 bytes and the stream never closes, so 32 chunks reach the limit exactly and
 * the 33rd passes it. A reader that waited for the end would hang.
 */
const endless = new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(4096)) });
const broken = new ReadableStream({ pull: (body) => body.error(new Error('reset')) });

test.each([
  ['status 503', new Response('', { status: 503 }), 'NETWORK_ERROR'],
  ['a large length', new Response('{}', { headers: { 'content-length': `${LIMIT + 1}` } }), 'MANIFEST_TOO_LARGE'],
  ['one byte too many', new Response(padded(LIMIT + 1)), 'MANIFEST_TOO_LARGE'],
  ['an endless body', new Response(endless), 'MANIFEST_TOO_LARGE'],
  ['no body', new Response(null), 'MANIFEST_TOO_LARGE'],
  ['a body that breaks off', new Response(broken), 'NETWORK_ERROR'],
  ['a web page', new Response('<html>'), 'INVALID_MANIFEST'],
  ['a forgery', Response.json({ ...release, publishedAt: new Date().toISOString() }), 'INVALID_SIGNATURE'],
])('refuses a reply with %s', async (_, response, code) => {
  // Applies to the next call only, so no response leaks into another row.
  vi.mocked(serviceFetch).mockResolvedValueOnce(response as unknown as ServiceResponse);
  await expect(fetchUpdateManifest(testReleaseKeys)).rejects.toMatchObject({ code });
});
