/*
 * Builds signed manifests for tests with a key pair made when the module loads. `signedRelease`
 * fills in a complete valid release, applies the requested changes and then signs, so even a
 * changed release carries a matching signature. Tests verify it with `testReleaseKeys`, which
 * holds the public half.
 */
import { generateKeyPairSync, hash, sign } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { UpdateArtifact } from '../artifacts.ts';
import type { UpdateManifest, UpdateSigningFields } from '../manifest.ts';

const DAY_MS = 24 * 60 * 60_000;
const keys = generateKeyPairSync('ed25519');

export const testReleaseKeys = { 'test-1': keys.publicKey.export({ type: 'spki', format: 'pem' }).toString() };

/** What every artifact of a test release holds. */
export const artifactBytes = Buffer.alloc(200_000, 'installer');

/** A release as its publisher would sign it, without the help of the code that verifies it. */
export function signedRelease(changes: Partial<UpdateSigningFields> = {}): UpdateManifest {
  // Taken from the changes before the artifacts are built, because the version is part of each
  // file name and the two must agree.
  const version = changes.version ?? '1.4.0';
  const artifact = (ending: string, role: Pick<UpdateArtifact, 'platform' | 'arch' | 'format' | 'purpose'>) => ({
    ...role,
    file: `vextal-tarrowind-${version}-${ending}`,
    sha256: hash('sha256', artifactBytes),
    sha512: hash('sha512', artifactBytes, 'base64'),
    size: artifactBytes.length,
  });
  // Members and artifacts stand in the verifier's normal order. The changes spread at the end
  // replace values but keep the positions of existing members, so the signed text stays in that
  // order.
  const fields: UpdateSigningFields = {
    schemaVersion: 1,
    product: buildSettings.productId,
    channel: 'stable',
    version,
    publishedAt: new Date(Date.now() - DAY_MS).toISOString(),
    expiresAt: new Date(Date.now() + 30 * DAY_MS).toISOString(),
    keyId: 'test-1',
    artifacts: [
      artifact('mac-arm64.zip', { platform: 'darwin', arch: 'arm64', format: 'zip', purpose: 'update' }),
      artifact('mac-arm64.dmg', { platform: 'darwin', arch: 'arm64', format: 'dmg', purpose: 'download' }),
      artifact('win-x64.exe', { platform: 'win32', arch: 'x64', format: 'exe', purpose: 'update' }),
      artifact('linux-arm64.deb', { platform: 'linux', arch: 'arm64', format: 'deb', purpose: 'download' }),
      artifact('linux-x86_64.AppImage', { platform: 'linux', arch: 'x64', format: 'AppImage', purpose: 'download' }),
      artifact('linux-amd64.deb', { platform: 'linux', arch: 'x64', format: 'deb', purpose: 'download' }),
    ],
    ...changes,
  };
  // The prefix is written out here, so a change to the verifier's own constant makes tests fail.
  // The private key stays the same even when `keyId` is changed.
  const signature = sign(null, Buffer.from(`vextal-tarrowind-update-v1\n${JSON.stringify(fields)}`), keys.privateKey);
  return { ...fields, signature: signature.toString('base64') };
}
