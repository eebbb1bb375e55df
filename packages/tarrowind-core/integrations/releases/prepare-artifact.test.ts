import { readdirSync, statSync } from 'node:fs';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import type { PluginOrder } from '@tarrowind/stand-ins/service/control/control-interface.ts';
import { pluginFiles } from '@tarrowind/stand-ins/service/publisher/plugin-files.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test } from 'vitest';
import { catalogAddresses, managedCatalogBase } from './catalog-download.ts';
import {
  prepareAntigravityArtifact,
  prepareCursorArtifact,
  prepareNativeArtifact,
  requireManagedArtifact,
  requireManagedMarketplace,
} from './prepare-artifact.ts';

/**
 * The platform is named outright, so the tests ask for the same release whatever computer they run
 * on.
 */
const forMac = catalogAddresses(managedCatalogBase('darwin', 'arm64'));
const prepare = {
  cursor: () => prepareCursorArtifact({ catalogUrl: forMac.integration }),
  antigravity: () => prepareAntigravityArtifact({ catalogUrl: forMac.integration }),
  codex: () => prepareNativeArtifact('codex', { catalogUrl: forMac.native }),
};
let standIn: StandIn;
let temporary: string;

beforeEach(async () => {
  standIn = await startStandIn();
  temporary = temporaryFolder();
  // `tmpdir()` reads this variable on POSIX systems at each call, so the code under test makes its
  // folders in here without being told.
  process.env.TMPDIR = temporary;
});

test.each(['cursor', 'antigravity'] as const)(
  "lays out %s's plugin privately, byte for byte, until it is cleaned up",
  async (host) => {
    const artifact = await prepare[host]();
    const published = await pluginFiles(host, '1.0.0', 'darwin');
    expect(readFiles(artifact.pluginDirectory)).toEqual(published);
    expect(Object.fromEntries(artifact.files.map((file) => [file.relativePath, file.sha256]))).toEqual(
      Object.fromEntries(Object.entries(published).map(([path, text]) => [path, sha256Hex(text)])),
    );
    // The mask keeps the permission bits and drops the file type: the folder must be 0700 and a
    // file 0600.
    expect([artifact.directory, artifact.files[0]!.absolutePath].map((path) => statSync(path).mode & 0o777)).toEqual([
      0o700, 0o600,
    ]);
    expect(artifact.args).toEqual(host === 'antigravity' ? ['plugin', 'install', artifact.pluginDirectory] : undefined);
    // Two calls at once must share one removal, and neither may fail because the other was
    // quicker.
    await Promise.all([artifact.cleanup(), artifact.cleanup()]);
    expect(readdirSync(temporary)).toEqual([]);
  },
);

/**
 * Complete except for its version, 2.0.0, which differs from the one that the catalog gives for
 * the release.
 */
const otherVersion = JSON.stringify({
  name: '@vextal/antigravity-plugin-bundle',
  version: '2.0.0',
  type: 'module',
  private: true,
});

// Each row fails at a different stage: while the catalog is verified, while an agent is looked up
// in it, while the download is hashed, or while the bundle is read. Where a private folder was
// already made by then, the empty `temporary` shows that it was removed.
test.each<[PluginOrder & { host: keyof typeof prepare }, string]>([
  [{ host: 'codex', fault: 'wrong-byte' }, 'artifact sha256 mismatch'],
  [{ host: 'codex', fault: 'other-key' }, 'signature verification failed'],
  [{ host: 'codex', fault: 'expired' }, 'integration catalog has expired'],
  [{ host: 'codex', fault: 'unlisted' }, 'This signed release does not contain the requested agent.'],
  [{ host: 'codex', files: { 'vextal/../../escaped': 'a' } }, 'Unsafe native plugin bundle path.'],
  [{ host: 'cursor', fault: 'wrong-byte' }, 'artifact sha256 mismatch'],
  [{ host: 'cursor', fault: 'unlisted' }, 'integration catalog does not contain a Cursor artifact'],
  [{ host: 'antigravity', files: { 'package.json': otherVersion } }, 'Antigravity package version does not match'],
])('refuses the release %j, and leaves nothing', async (release, message) => {
  await standIn.publishPlugin(release);
  await expect(prepare[release.host]()).rejects.toThrow(message);
  expect(readdirSync(temporary)).toEqual([]);
});

test('downloads nothing whose size the catalog does not give', async () => {
  // The entry has everything but `size`, and `none` stands behind its address; the count of
  // requests below shows that it was never asked for.
  const artifacts = [
    { host: 'cursor', version: '1.0.0', url: `${forMac.native}.x`, sha256: 'a'.repeat(64), restart: 'none' },
  ];
  // An hour ahead, so that the catalog is not refused as expired before the missing size is
  // noticed.
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
  const fields = { schemaVersion: 1, expiresAt, keyId: Object.keys(standIn.address.keys)[0], artifacts };
  // The signature is made over the fields without itself and is added afterwards. It has to be
  // valid, or the catalog would be refused before its artifacts are looked at.
  const signature = await standIn.sign(JSON.stringify(fields));
  await standIn.publish(new URL(forMac.integration).pathname, JSON.stringify({ ...fields, signature }));
  await expect(prepare.cursor()).rejects.toMatchObject({ code: 'CURSOR_ARTIFACT_SIZE_REQUIRED' });
  // The single request is the one for the catalog.
  expect(await standIn.requests()).toHaveLength(1);
});

test('the included runtime takes only what was built for it on this platform', async () => {
  const [ide, native] = [await prepare.cursor(), await prepare.codex()];
  await requireManagedArtifact(ide, 'darwin');
  requireManagedMarketplace(native, 'darwin');
  await expect(requireManagedArtifact(ide, 'linux')).rejects.toThrow(
    'The plugin runtime does not match this computer.',
  );
  expect(() => requireManagedMarketplace(native, 'linux')).toThrow('runtime contract does not match this computer.');

  const unsupported = 'This plugin release does not support Tarrowind’s included runtime.';
  // Without `catalogUrl` the default catalogs are used, whose releases carry no runtime contract.
  // Hence the message is about support and not about a mismatch.
  const [plainIde, plainMarketplace] = [await prepareCursorArtifact(), await prepareNativeArtifact('codex')];
  await expect(requireManagedArtifact(plainIde, 'darwin')).rejects.toThrow(unsupported);
  expect(() => requireManagedMarketplace(plainMarketplace, 'darwin')).toThrow(unsupported);
});
