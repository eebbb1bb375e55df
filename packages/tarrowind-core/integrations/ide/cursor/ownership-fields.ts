/** From who owns the plugin in Cursor to the flags and warnings of its inspection. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { CursorInstalledPlugin } from './owners/installed-plugin.ts';

/**
 * Without backend, what is found of an import counts as unproven residue, since nothing confirms
 * that Cursor still has it installed.
 */
export interface CursorOwnership extends CursorInstalledPlugin {
  /** The identity of the legacy extension, if Cursor has it. */
  extension: string | null;
  /** Present while Cursor confirms that its own marketplace has the plugin installed. */
  backend?: { revision: string | undefined; isOverlayStale: boolean };
}

const UNTIL_A_SIGNAL = 'until Cursor exposes a durable ownership signal.';
/**
 * The keys registered and registration-unknown are also values of legacyCompatibilityState, which
 * is used directly as an index, so both have to be renamed together.
 */
const WARNINGS = {
  duplicate:
    'A standard Vextal update is ready. Tarrowind will install the versioned native Cursor plugin and keep the current Cursor session untouched.',
  conflict:
    'Cursor has competing Vextal ownership evidence, but local inventory cannot prove which plugin is functionally active. Tarrowind is blocking updates and keeping its managed local copy untouched.',
  registered: `Cursor has a retired imported Vextal registration, but local inventory cannot prove whether it is functionally active. Tarrowind is blocking changes ${UNTIL_A_SIGNAL}`,
  'registration-unknown': `Cursor cache residue does not prove that a retired imported Vextal plugin is active. Tarrowind is blocking changes and leaving existing files unchanged ${UNTIL_A_SIGNAL}`,
  residue: `Cursor plugin files do not prove which Vextal owner is enabled. Tarrowind is blocking changes and leaving existing files unchanged ${UNTIL_A_SIGNAL}`,
  staleOverlay:
    'Cursor refreshed its own copy of the Vextal plugin and dropped Tarrowind’s overlay, so Cursor is no longer loading the versioned local plugin. Updating restores it.',
  extension: 'Cursor reports the exact legacy Vextal VSIX. Tarrowind can migrate it transactionally after approval.',
};

/**
 * Indexed by the ownership mode, and consulted only when there is neither a confirmed local plugin
 * nor an import to name instead.
 */
const SOURCES = {
  'managed-local': null,
  conflict: 'Legacy Cursor copy + Tarrowind local',
  marketplace: 'Legacy Cursor copy',
};

export function ownershipFields(ownership: CursorOwnership): Partial<IntegrationInspection> {
  const { plugin, mode, legacyCompatibilityState: state, localManaged, extension, backend } = ownership;
  const hasImport = state !== 'absent';
  const hasOtherCopy = hasImport || mode !== 'managed-local';
  // Our copy counts as the one in use only when it is on disk and Cursor confirms the
  // installation. This rules out both duplicate and residue below.
  const runsLocal = localManaged && backend !== undefined;
  // As runsLocal is false while backend is present, this can only hold where our local copy is
  // missing.
  const duplicate = !runsLocal && backend !== undefined && hasImport;
  // Takes whatever evidence of another copy the two cases above leave over. With a local plugin,
  // no backend and mode conflict, this and conflict are both true.
  const residue = !runsLocal && !duplicate && hasOtherCopy;
  const conflict = residue && localManaged && mode === 'conflict';
  const staleOverlay = runsLocal && backend.isOverlayStale;
  const migratesExtension = extension !== null && !hasOtherCopy;

  // A conflict outranks the import's state. An absent state has no warning of its own and falls
  // back to residue, so the index is valid for each state.
  const doubt = conflict ? 'conflict' : state === 'absent' ? 'residue' : state;
  // The first two exclude each other, and neither can occur with the last two. Only a stale
  // overlay and a migratable extension can be joined in one message.
  const warnings = [
    duplicate && WARNINGS.duplicate,
    residue && WARNINGS[doubt],
    staleOverlay && WARNINGS.staleOverlay,
    migratesExtension && WARNINGS.extension,
  ].filter(Boolean);
  return {
    vextalInstalled: plugin.installed || extension !== null,
    vextalVersion: plugin.version ?? extension?.split('@')[1] ?? null,
    vextalEnabled: plugin.installed || !extension ? plugin.enabled : null,
    marketplaceConfigured: !runsLocal && hasOtherCopy,
    marketplaceSource: runsLocal ? null : hasImport ? 'Retired Cursor plugin import' : SOURCES[mode],
    ...(conflict && { cursorOwnershipConflict: true }),
    ...(duplicate && { cursorDuplicateRecoveryAvailable: true }),
    ...(backend && hasImport && { cursorBackendImportActive: true }),
    ...(staleOverlay && { cursorBackendOverlayStale: true }),
    ...(backend?.revision && { cursorBackendImportRevision: backend.revision }),
    ...(residue && { cursorCacheResiduePending: true }),
    ...(migratesExtension && { cursorLegacyVsixMigrationAvailable: true }),
    ...(warnings.length > 0 && { inspectionWarning: warnings.join('; ') }),
  };
}
