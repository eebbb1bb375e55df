/** Whether a folder is our plugin for Cursor, and of which version. */
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../../../files/bounded-reads.ts';
import {
  assertDirectoryIdentity,
  type FileIdentity,
  identityOf,
  readDirectoryIdentity,
} from '../../../files/entry-identity.ts';
import { type ManifestFileEntry, verifyArchivedTree } from '../../../files/file-trees.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { extractSemver, isStrictVersion } from '../../../versions.ts';
import { ACTIVATION_MANIFEST } from '../../recorded-tree.ts';

/**
 * Judges a folder by two JSON files, the activation manifest and package.json.
 * `readCursorPluginMetadata` is the lenient way in and answers null for a folder that is missing
 * or bears another name. The other checks go through `readOwnedVersions`, which throws unless both
 * names are ours. Callers that go on to use the folder put that check between two looks at its
 * identity, so the answer belongs to the folder they hold. Nothing is cached, and each call reads
 * the disk again.
 */
const PLUGIN_NAME = 'vextal';
const PACKAGE_NAME = '@vextal/cursor-plugin-bundle';

/**
 * What a folder says of itself; null when it is missing or another's plugin. With `requireOwnership` it fails for a
 * plugin of our name that is not our package.
 */
export async function readCursorPluginMetadata(
  directory: string,
  requireOwnership: boolean,
): Promise<{ installed: true; version: string | null; enabled: null } | null> {
  const folder = await linkStatus(directory);
  if (!folder) return null;
  // A missing folder gives null, but anything else in its place fails, so a caller cannot mistake
  // it for an empty spot.
  if (!folder.isDirectory()) throw new Error('Cursor plugin candidate is not a regular directory');
  const manifestFolder = await linkStatus(join(directory, '.cursor-plugin'));
  if (!manifestFolder) return null;
  if (!manifestFolder.isDirectory()) throw new Error('Cursor plugin manifest directory is unsafe');

  const manifest = await readManifest(directory).catch((cause) => {
    throw new Error(`Cursor plugin manifest is invalid or unsafe: ${errorMessage(cause)}`, { cause });
  });
  // Another name ends the matter before package.json is read, so even with `requireOwnership` a
  // foreign plugin gives null and no error.
  if (manifest.name !== PLUGIN_NAME) return null;
  let { version } = manifest;
  if (requireOwnership) {
    const bundle = await readPackage(directory).catch((cause) => {
      throw new Error(`Cursor plugin ownership metadata is invalid or unsafe: ${errorMessage(cause)}`, { cause });
    });
    if (bundle.name !== PACKAGE_NAME) throw new Error('existing Cursor local plugin is not owned by Vextal Tarrowind');
    // The manifest's version wins, and the package fills in only when ownership was asked for.
    // With no version in the manifest and 1.2.0 in the package, the answer is 1.2.0 with
    // `requireOwnership` and null without it.
    if (typeof version !== 'string') version = bundle.version;
  }
  return { installed: true, version: typeof version === 'string' ? extractSemver(version) : null, enabled: null };
}

/**
 * Drops the versions, so a plugin whose versions are missing or disagree still passes; only the
 * two names count.
 */
export async function assertOwnedCursorMetadata(directory: string, label: string): Promise<void> {
  await readOwnedVersions(directory, label);
}

/** The version of an owned plugin, on which its manifest and its package agree. */
export async function readCursorNativeVersion(directory: string, label: string): Promise<string> {
  const [ofManifest, ofPackage] = await readOwnedVersions(directory, label);
  if (typeof ofManifest !== 'string' || typeof ofPackage !== 'string') {
    throw new Error(`${label} has invalid native Cursor version metadata`);
  }
  const version = extractSemver(ofManifest);
  // Both texts go through `extractSemver` before they are compared, so the versions found in them
  // must agree, not the raw strings. A manifest at 1.3.0 with a package at 1.2.0 fails.
  if (!isStrictVersion(version) || version !== extractSemver(ofPackage)) {
    throw new Error(`${label} has inconsistent native Cursor version metadata`);
  }
  return version;
}

/**
 * The identity is taken before the metadata is read and checked again after, so a folder swapped
 * in between makes this fail and is not pinned.
 */
export async function pinPluginDirectory(directory: string, label: string): Promise<FileIdentity> {
  const identity = await readDirectoryIdentity(directory, label);
  await assertOwnedCursorMetadata(directory, label);
  await assertDirectoryIdentity(directory, identity, label);
  return identity;
}

/**
 * The first check keeps foreign metadata from being read at all; the second catches a swap during
 * the read.
 */
export async function assertPinnedPluginDirectory(directory: string, pinned: FileIdentity, label: string) {
  await assertDirectoryIdentity(directory, pinned, label);
  await assertOwnedCursorMetadata(directory, label);
  await assertDirectoryIdentity(directory, pinned, label);
}

/** Passes only if a stored path leads, by no link, to an owned plugin of exactly these files. Gives its identity. */
export async function verifyHomePluginDirectory(
  realHome: string,
  relativePath: string,
  files: readonly ManifestFileEntry[],
  label: string,
): Promise<FileIdentity> {
  const status = await resolveCursorLegacyPath(realHome, relativePath);
  if (!status?.isDirectory()) throw new Error(`${label} is missing or unsafe`);
  const directory = join(realHome, relativePath);
  await assertOwnedCursorMetadata(directory, label);
  await verifyArchivedTree(directory, files, label);
  // `status` dates from before the metadata and the files were read. Comparing with it last ties
  // those results to the folder that the path first led to.
  await assertDirectoryIdentity(directory, identityOf(status), label);
  return identityOf(status);
}

async function readOwnedVersions(directory: string, label: string): Promise<[manifest: unknown, bundle: unknown]> {
  // The manifest's folder must prove to be a directory before either file is read. A failure in
  // any of the three reads gets the same message with its cause attached, while a wrong name is
  // reported separately below.
  const [manifest, bundle] = await readDirectoryIdentity(join(directory, '.cursor-plugin'), label)
    .then(async () => [await readManifest(directory), await readPackage(directory)] as const)
    .catch((cause) => {
      throw new Error(`${label} does not contain valid native Cursor plugin metadata`, { cause });
    });
  if (manifest.name !== PLUGIN_NAME || bundle.name !== PACKAGE_NAME) {
    throw new Error(`${label} is not owned by the Vextal Cursor integration`);
  }
  return [manifest.version, bundle.version];
}

const readManifest = (directory: string) => readObject(join(directory, ACTIVATION_MANIFEST), 'manifest');
const readPackage = (directory: string) => readObject(join(directory, 'package.json'), 'package metadata');

/**
 * Callers can read `name` and `version` without a null check, but the values stay `unknown`, so
 * each must test the type before using one as text.
 */
async function readObject(path: string, what: string): Promise<Record<string, unknown>> {
  const value: unknown = JSON.parse(await readSafeTextFile(path, MAX_METADATA_BYTES, `Cursor plugin ${what}`));
  if (!isRecord(value)) throw new Error(`${what} must be an object`);
  return value;
}
