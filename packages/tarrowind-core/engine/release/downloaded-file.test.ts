/*
 * Runs the verification on real files in temporary folders against an artifact from a signed test
 * release. The refusals follow the order of the checks, from choosing the path to comparing
 * digests, and each expected message shows which check stopped the file.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { verifyDownloadedArtifact } from './downloaded-file.ts';
import { artifactBytes, signedRelease } from './testing/signed-release.ts';

const artifact = signedRelease().artifacts[0]!;

/**
 * Without bytes nothing is written, which leaves a free path for a link or a missing file.
 */
function download(bytes?: Buffer): string {
  const path = join(temporaryFolder(), artifact.file);
  if (bytes) writeFileSync(path, bytes);
  return path;
}

test('finds the signed file among the downloads', async () => {
  const path = download(artifactBytes);
  expect(await verifyDownloadedArtifact([`${path}.blockmap`, path], artifact)).toBe(path);
});

test('refuses anything but exactly the signed file', async () => {
  const good = download(artifactBytes);
  const link = download();
  symlinkSync(good, link);
  const refused = (paths: string[], changes = {}) =>
    expect(verifyDownloadedArtifact(paths, { ...artifact, ...changes })).rejects;

  await refused([good, good]).toThrow('did not contain exactly one');
  // A bare file name is not absolute, so it is dropped before the disk is touched.
  await refused([artifact.file]).toThrow('did not contain exactly one');
  await refused([download()]).toThrow('could not be inspected safely');
  await refused([link]).toThrow('size or file type');
  await refused([download(artifactBytes.subarray(1))]).toThrow('size or file type');
  // The length is unchanged, so only the digests can tell.
  await refused([download(Buffer.from(artifactBytes).fill(0, artifact.size - 1))]).toThrow('digest did not match');
  // Altering one digest at a time shows that both are compared.
  await refused([good], { sha256: '0'.repeat(64) }).toThrow('digest did not match');
  await refused([good], { sha512: Buffer.alloc(64).toString('base64') }).toThrow('digest did not match');
});
