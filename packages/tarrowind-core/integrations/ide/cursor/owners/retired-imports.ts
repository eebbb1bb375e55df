/** Cursor may still load what it imported of our plugin for Claude Code, so every such copy counts as another owner. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { assertSameIdentity, identityOf, readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { snapshotTree } from '../../../files/file-trees.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import { listCacheFolder } from './cache-listing.ts';
import { readLegacyCursorCompatibilityPlugin } from './exact-import.ts';
import type { LegacyDirectoryEntry } from './legacy-entries.ts';
import {
  assertHoldingAllowList,
  isRevisionName,
  RETIRED_CACHE_ROOT,
  RETIRED_REGISTRATION_ROOT,
  retiredImportPaths,
} from './retired-import-paths.ts';

const IMPORT = 'retired Cursor plugin import';

export async function readCursorLegacyCompatibilityRegistration(home: string): Promise<boolean> {
  return (await registeredRevisions(home)).length > 0;
}

/** The imports in Cursor's cache, then those in its registration. `holdings` are those that we have moved aside. */
export async function captureCursorLegacyCompatibilityCacheDirectories(
  home: string,
  holdings: readonly string[] = [],
): Promise<LegacyDirectoryEntry[]> {
  assertHoldingAllowList(holdings);
  const realHome = await realpath(home);
  if (!(await resolveCursorLegacyPath(realHome, RETIRED_CACHE_ROOT))) return [];
  const captured: LegacyDirectoryEntry[] = [];
  for (const revision of await cachedRevisions(realHome, holdings)) {
    captured.push(await snapshotRetiredImport(realHome, `${RETIRED_CACHE_ROOT}/${revision}`, revision, IMPORT));
  }
  await resolveCursorLegacyPath(realHome, RETIRED_REGISTRATION_ROOT);
  for (const revision of await registeredRevisions(realHome)) {
    const path = `${RETIRED_REGISTRATION_ROOT}/${revision}/vextal`;
    captured.push(await snapshotRetiredImport(realHome, path, revision, `${IMPORT} registration`));
  }
  return captured;
}

export async function assertCursorCompatibilityCacheSet(
  home: string,
  expected: Iterable<string>,
  holdings: readonly string[] = [],
): Promise<void> {
  const directories = await captureCursorLegacyCompatibilityCacheDirectories(home, holdings);
  if (isDeepStrictEqual(retiredImportPaths({ directories }), [...expected].sort())) return;
  throw new Error(
    'The exact retired Cursor-imported Claude Vextal cache set changed after preview; Tarrowind left or restored the native plugin untouched',
  );
}

async function cachedRevisions(home: string, holdings: readonly string[]): Promise<string[]> {
  const root = join(home, RETIRED_CACHE_ROOT);
  const entries = await listCacheFolder(
    root,
    `${IMPORT} cache root is unsafe`,
    `${IMPORT} cache root is unexpectedly large`,
  );
  const revisions: string[] = [];
  for (const entry of entries ?? []) {
    const isImport = () => readLegacyCursorCompatibilityPlugin(join(root, entry.name));
    if (isRevisionName(entry.name)) {
      if (!entry.isDirectory()) throw new Error(`${IMPORT} revision is unsafe`);
      if (!(await isImport())) throw new Error(`${IMPORT} cache ownership is incomplete or unrecognized`);
      revisions.push(entry.name);
    } else if (entry.isDirectory() && !holdings.includes(`${RETIRED_CACHE_ROOT}/${entry.name}`) && (await isImport())) {
      throw new Error(`${IMPORT} uses an unrecognized revision path and was left untouched`);
    }
  }
  return revisions;
}

async function registeredRevisions(home: string): Promise<string[]> {
  const root = join(home, RETIRED_REGISTRATION_ROOT);
  const label = `${IMPORT} registration`;
  const entries = await listCacheFolder(root, `${label} root is unsafe`, `${label} is unexpectedly large`);
  const revisions: string[] = [];
  for (const entry of entries ?? []) {
    const revision = join(root, entry.name);
    if (!entry.isDirectory() || !isRevisionName(entry.name))
      throw new PathFailure(`${label} revision is unsafe`, revision);
    const plugin = join(revision, 'vextal');
    const status = await linkStatus(plugin);
    if (!status) continue;
    if (!status.isDirectory() || !(await readLegacyCursorCompatibilityPlugin(plugin).catch(namePath(plugin)))) {
      throw new PathFailure(`${label} ownership is incomplete or unrecognized`, plugin);
    }
    revisions.push(entry.name);
  }
  return revisions;
}

/** Cursor renews its cache when it likes: what was read must afterwards be the same folder, and still an import. */
async function snapshotRetiredImport(
  realHome: string,
  relativeHomePath: string,
  version: string,
  label: string,
): Promise<LegacyDirectoryEntry> {
  const absolutePath = join(realHome, relativeHomePath);
  const seen = await resolveCursorLegacyPath(realHome, relativeHomePath);
  if (!seen?.isDirectory()) throw new PathFailure(`${IMPORT} is unsafe`, absolutePath);
  const files = await snapshotTree(absolutePath, IMPORT, installedTreeLimits.cursor);
  const after = await linkStatus(absolutePath);
  if (!after?.isDirectory() || !isSameFile(seen, after)) {
    throw new PathFailure(`${IMPORT} changed while being inspected`, absolutePath);
  }
  if (!(await readLegacyCursorCompatibilityPlugin(absolutePath))) {
    throw new Error(`${IMPORT} changed while being fingerprinted`);
  }
  const identity = identityOf(seen);
  assertSameIdentity(await readDirectoryIdentity(absolutePath, label), identity, label);
  return { absolutePath, relativeHomePath, identity, files, version };
}
