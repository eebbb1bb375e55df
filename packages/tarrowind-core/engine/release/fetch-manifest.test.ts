import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { expect, test, vi } from 'vitest';
import { fetchUpdateManifest } from './fetch-manifest.ts';
import { signedRelease, testReleaseKeys } from './testing/signed-release.ts';

// No honest server sends most of these replies.
vi.mock('@tarrowind/shared/network/service-fetch.ts');

const LIMIT = 128 * 1024;
const release = signedRelease();
const padded = (length: number) => JSON.stringify(release).padEnd(length);

test('reads a manifest of exactly the size limit, from the fixed address and following no redirect', async () => {
  vi.mocked(serviceFetch).mockResolvedValue(new Response(padded(LIMIT)));
  expect(await fetchUpdateManifest(testReleaseKeys)).toEqual(release);
  expect(serviceFetch).toHaveBeenLastCalledWith(
    new URL('https://updates.vextal.example/downloads/tarrowind/updates/tarrowind-update.json'),
    expect.objectContaining({ redirect: 'error' }),
  );
});

const endless = new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(4096)) });
const broken = new ReadableStream({ pull: (body) => body.error(new Error('reset')) });

test.each([
  ['status 404', new Response('', { status: 404 }), 'RELEASE_NOT_PUBLISHED'],
  ['status 503', new Response('', { status: 503 }), 'NETWORK_ERROR'],
  ['a large length', new Response('{}', { headers: { 'content-length': `${LIMIT + 1}` } }), 'MANIFEST_TOO_LARGE'],
  ['one byte too many', new Response(padded(LIMIT + 1)), 'MANIFEST_TOO_LARGE'],
  ['an endless body', new Response(endless), 'MANIFEST_TOO_LARGE'],
  ['no body', new Response(null), 'MANIFEST_TOO_LARGE'],
  ['a body that breaks off', new Response(broken), 'NETWORK_ERROR'],
  ['a web page', new Response('<html>'), 'INVALID_MANIFEST'],
  ['a forgery', Response.json({ ...release, publishedAt: new Date().toISOString() }), 'INVALID_SIGNATURE'],
])('refuses a reply with %s', async (_, response, code) => {
  vi.mocked(serviceFetch).mockResolvedValue(response);
  await expect(fetchUpdateManifest(testReleaseKeys)).rejects.toMatchObject({ code });
});

test('no reply is a network error', async () => {
  vi.mocked(serviceFetch).mockRejectedValue(new TypeError('fetch failed'));
  await expect(fetchUpdateManifest(testReleaseKeys)).rejects.toMatchObject({ code: 'NETWORK_ERROR' });
});
