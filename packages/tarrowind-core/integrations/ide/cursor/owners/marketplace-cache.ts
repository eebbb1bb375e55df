/** What Cursor's own marketplace holds under our name. None of it is ever passed over: it is known, or it is refused. */
import { join } from 'node:path';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { compareVersions } from '../../../versions.ts';
import { readCursorPluginMetadata } from '../publication/plugin-identity.ts';
import { listCacheFolder } from './cache-listing.ts';
import { readLegacyCursorCompatibilityPlugin } from './exact-import.ts';
import type { LegacyDirectoryEntry } from './legacy-entries.ts';
import { assertHoldingAllowList, RETIRED_REGISTRATION_ROOT, retiredImportPaths } from './retired-import-paths.ts';
import { assertCursorCompatibilityCacheSet, readCursorLegacyCompatibilityRegistration } from './retired-imports.ts';

export interface PluginPresence {
  installed: boolean;
  version: string | null;
  /** Cursor does not tell whether a plugin that it has is switched on. */
  enabled: boolean | null;
}

/** Of retired imports: "registration-unknown" is one in the cache alone. */
export type CompatibilityState = 'absent' | 'registered' | 'registration-unknown';

export interface CursorMarketplaceInventory {
  /** The newest copy of the plugin for Cursor. */
  native: PluginPresence | null;
  legacyCompatibilityState: CompatibilityState;
}

/** `holdings` are the imports that an open transaction has moved aside. */
export async function readCursorMarketplaceInventory(
  home: string,
  holdings: readonly string[] = [],
): Promise<CursorMarketplaceInventory> {
  assertHoldingAllowList(holdings);
  let native: PluginPresence | null = null;
  let cached: CompatibilityState = 'absent';
  for (const revision of await cachedRevisions(home)) {
    if (holdings.includes(posixRelative(home, revision))) continue;
    const copy = await readCursorPluginMetadata(revision, false).catch(namePath(revision));
    if (copy) native = native && compareVersions(native.version, copy.version) > 0 ? native : copy;
    else if (await readLegacyCursorCompatibilityPlugin(revision).catch(namePath(revision)))
      cached = 'registration-unknown';
    else throw new PathFailure('Cursor Vextal marketplace ownership is incomplete or unrecognized', revision);
  }
  const isRegistered = await readCursorLegacyCompatibilityRegistration(home);
  return { native, legacyCompatibilityState: isRegistered ? 'registered' : cached };
}

/** Where a copy of Cursor's own lies. */
export async function findOtherCopy(home: string): Promise<string | undefined> {
  const [cached] = await cachedRevisions(home);
  if (cached) return cached;
  return (await readCursorLegacyCompatibilityRegistration(home)) ? join(home, RETIRED_REGISTRATION_ROOT) : undefined;
}

/** Passes only while Cursor's marketplace has no copy of its own, which would run beside ours. */
export async function assertCursorMarketplaceAbsent(
  home: string,
  snapshot: { directories: readonly LegacyDirectoryEntry[] } = { directories: [] },
  purpose: 'install-or-update' | 'uninstall' = 'install-or-update',
): Promise<void> {
  const refusal = (text: string) =>
    new Error(
      purpose === 'uninstall'
        ? 'Cursor ownership evidence appeared after the uninstall preview; Tarrowind left the verified native plugin untouched'
        : text,
    );
  const { native, legacyCompatibilityState } = await readCursorMarketplaceInventory(home);
  if (legacyCompatibilityState !== 'absent') throw refusal(cursorOwnershipBlockedReason(legacyCompatibilityState));
  await assertCursorCompatibilityCacheSet(home, retiredImportPaths(snapshot));
  if (!native) return;
  throw refusal(
    'A legacy Cursor Vextal copy appeared after this plan was prepared; Tarrowind refused to create a duplicate local plugin',
  );
}

export function cursorOwnershipBlockedReason(state: CompatibilityState): string {
  return state === 'registered'
    ? 'Cursor has a retired imported Vextal registration, but local inventory cannot prove whether it is functionally active. Tarrowind is blocking changes and keeping any managed native plugin untouched until Cursor exposes a durable ownership signal.'
    : 'Cursor cache residue does not prove that a retired imported Vextal plugin is active. Tarrowind is blocking changes and leaving existing files unchanged until Cursor exposes a durable ownership signal.';
}

/** The folders `<marketplace>/vextal/<revision>` of the cache. */
async function cachedRevisions(home: string): Promise<string[]> {
  const root = join(home, '.cursor', 'plugins', 'cache');
  const marketplaces = await listCacheFolder(
    root,
    'Legacy Cursor plugin cache root is unsafe',
    'Legacy Cursor plugin cache is unexpectedly large',
  );
  const revisions: string[] = [];
  for (const marketplace of marketplaces ?? []) {
    const folder = join(root, marketplace.name);
    if (marketplace.isSymbolicLink()) throw new PathFailure('Cursor marketplace cache entry is unsafe', folder);
    if (!marketplace.isDirectory()) continue;
    const plugin = join(folder, 'vextal');
    const entries = await listCacheFolder(
      plugin,
      'Cursor Vextal marketplace cache is unsafe',
      'Cursor Vextal cache is unexpectedly large',
    );
    for (const entry of entries ?? []) {
      const revision = join(plugin, entry.name);
      if (!entry.isDirectory()) throw new PathFailure('Cursor Vextal marketplace revision is unsafe', revision);
      revisions.push(revision);
    }
  }
  return revisions;
}
