import { once } from 'node:events';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test } from 'vitest';
import { downloadCatalogArtifact, fetchNativeCatalog, readPublishedNativeVersion } from './catalog-download.ts';

type Answer = (response: ServerResponse) => unknown;

/** Leads the site to a server that answers as no sound one would. */
async function siteThat(answer: Answer): Promise<{ requests: number }> {
  const { address, file } = await startStandIn();
  const seen = { requests: 0 };
  const tls = { cert: readFileSync(address.ca), key: readFileSync(join(address.ca, '..', 'tls-key.pem')) };
  const server = createServer(tls, (_, response) => {
    seen.requests++;
    answer(response);
  }).listen(0, '127.0.0.1');
  // Some answers never end, and `close` alone would leave their connections open, so these are cut
  // as well.
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  // Port 0 lets the system choose, so the real port is known only once the server listens. Writing
  // it to the address file is what redirects the client.
  writeFileSync(file, JSON.stringify({ ...address, port: (server.address() as AddressInfo).port }));
  return seen;
}

describe('a catalog', () => {
  test('is asked for three times while the connection breaks, and no more', async () => {
    const standIn = await startStandIn();
    // Two drops leave the third attempt to succeed; three drops below use up all the attempts.
    await standIn.fault({ path: '/dist/*', drop: true, times: 2 });
    expect(await readPublishedNativeVersion('codex')).toBe('1.0.0');
    await standIn.fault({ path: '/dist/*', drop: true, times: 3 });
    await expect(fetchNativeCatalog()).rejects.toMatchObject({
      code: 'HTTP_ERROR',
      message: 'integration catalog download failed after retries — check your internet connection and try again',
      cause: { cause: { code: 'ECONNRESET' } },
    });
    await standIn.publishPlugin({ host: 'codex', fault: 'unlisted' });
    await expect(readPublishedNativeVersion('codex')).rejects.toThrow(
      'The signed catalog does not include this agent.',
    );
  });

  // With a limit of 10 bytes, one case announces 11 and sends no body, so the header alone must be
  // enough to refuse it. The next sends 11 without announcing a length, so they have to be counted
  // on arrival. Byte 255 cannot occur in UTF-8.
  test.each<[string, Answer, object]>([
    ['a failure', (to) => to.writeHead(503).end(), { sentence: appFailures.outage }],
    ['none for this computer', (to) => to.writeHead(404).end(), { sentence: pluginFailures.releaseMissing }],
    [
      'a redirect',
      (to) => to.writeHead(302, { location: '/other' }).end(),
      { cause: { message: 'unexpected redirect' } },
    ],
    ['no body', (to) => to.writeHead(204).end(), { message: 'response did not contain a body' }],
    [
      'too much announced',
      (to) => to.writeHead(200, { 'content-length': 11 }).flushHeaders(),
      { code: 'TOO_LARGE', sentence: pluginFailures.releaseUntrusted },
    ],
    ['too much, without end', (to) => to.write('a'.repeat(11)), { message: 'response exceeds 10 bytes' }],
    [
      'broken UTF-8',
      (to) => to.end(Buffer.from([34, 255, 34])),
      { message: 'integration catalog is not valid UTF-8 JSON' },
    ],
  ])('fails at once on %s', async (_, answer, failure) => {
    const site = await siteThat(answer);
    await expect(fetchNativeCatalog(undefined, { maxBytes: 10 })).rejects.toMatchObject(failure);
    expect(site.requests).toBe(1);
  });

  test("ends with its deadline, or with the caller's reason", async () => {
    const site = await siteThat((to) => to.write('{'));
    const caller = new AbortController();
    const waiting = fetchNativeCatalog(undefined, { signal: caller.signal });
    // Aborting only after the server has seen the request makes sure that a running download is
    // interrupted. The caller's own reason must come back as the same object, not wrapped.
    await expect.poll(() => site.requests).toBe(1);
    caller.abort();
    await expect(waiting).rejects.toBe(caller.signal.reason);
    await expect(fetchNativeCatalog(undefined, { timeoutMs: 50 })).rejects.toMatchObject({ code: 'TIMEOUT' });
    await expect(fetchNativeCatalog(undefined, { timeoutMs: 0 })).rejects.toThrow(RangeError);
  });
});

describe('an artifact', () => {
  const url = `${buildSettings.siteUrl}/bundle`;
  const artifact = {
    host: 'codex',
    version: '1.0.0',
    url,
    sha256: sha256Hex('right'),
    size: 5,
    restart: 'none',
  } as const;

  test('arrives as a private file', async () => {
    await siteThat((to) => to.end('right'));
    // The folder `new` does not exist yet, so the download has to create it. The mask drops the
    // file type from the mode, leaving read and write for the owner alone.
    const path = join(temporaryFolder(), 'new', 'bundle');
    expect(await downloadCatalogArtifact(artifact, path)).toEqual({ path, bytes: 5, sha256: artifact.sha256 });
    expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['right', 0o600]);
  });

  // `wrong` is as long as `right`, so only the hash can tell them apart. The limit of 10 lies
  // above the artifact's size of 5, and the endless answer passes it with 15 bytes. Only the
  // stalling case sets a deadline.
  test.each<[string, Answer, string, number?]>([
    ['has other bytes', (to) => to.end('wrong'), 'artifact sha256 mismatch'],
    ['is a byte short', (to) => to.end('righ'), 'artifact size mismatch: expected 5, received 4'],
    ['never ends', (to) => to.write('right'.repeat(3)), 'artifact exceeds 10 bytes'],
    ['breaks off', (to) => to.write('ri', () => to.socket?.end()), 'terminated'],
    ['stalls', (to) => to.write('ri'), 'codex artifact request timed out', 500],
  ])('that %s leaves the destination as it was, and nothing beside it', async (_, answer, message, timeoutMs) => {
    const site = await siteThat(answer);
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'bundle'), 'old');
    const download = downloadCatalogArtifact(artifact, join(folder, 'bundle'), { maxBytes: 10, timeoutMs });
    await expect(download).rejects.toThrow(message);
    // The whole folder is compared, so a partial file left under another name would show up as
    // well as a changed `bundle`.
    expect(readFiles(folder)).toEqual({ bundle: 'old' });
    expect(site.requests).toBeLessThan(2);
  });
});
