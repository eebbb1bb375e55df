/** What the card of Cursor says. Cursor cannot be asked about its plugins, so all of it is read from its files. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { because } from '../../failures.ts';
import { attentionFor } from '../../hosts/attention-path.ts';
import { findAgent } from '../../hosts/find-agent.ts';
import {
  commandLineInspection,
  type Leftovers,
  remainingLeftovers,
  undetectedInspection,
  unprovenLeftovers,
} from '../../hosts/inspection.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { prepareLegacyCliLauncherMigration } from '../../launcher/legacy-launchers.ts';
import { CURSOR_BACKUPS, captureCursorLegacyWiring } from './legacy/snapshot.ts';
import { readCursorBackendOwnership } from './owners/backend-owner.ts';
import { readCursorInstalledPlugin } from './owners/installed-plugin.ts';
import { CURSOR_EXTENSIONS, queryCursorLegacyVsixIdentity } from './owners/legacy-extension.ts';
import { cursorOverlayFilesMatch } from './owners/overlay-marker.ts';
import { captureCursorLegacyCompatibilityCacheDirectories } from './owners/retired-imports.ts';
import { type CursorOwnership, ownershipFields } from './ownership-fields.ts';
import { settleCursor } from './settle-all.ts';

/**
 * Goes into each failure that is wrapped here, while an executable that was not found gets
 * `notFound` instead.
 */
const BLOCKED = agentFailures.cursor.blocked;

export interface CursorFindings {
  /**
   * Filled in on each path that returns: a failed settling or plugin read gives an inspection that
   * carries the failure.
   */
  inspection: IntegrationInspection;
  /** Absent when Cursor was not found, or its files could not be read. */
  ownership?: CursorOwnership;
}

/**
 * Finds Cursor, settles an interrupted migration, looks for the legacy extension, then reads the
 * ownership. A failure in settling or in the ownership read ends the inspection without an
 * ownership. A failed extension lookup is only carried along, so the rest can still be reported.
 */
export async function inspectCursorHost(session: IntegrationSession): Promise<CursorFindings> {
  const found = await findAgent(session, 'cursor');
  const { commandLine } = found;
  if (!commandLine) {
    // With no command line there may still be something left from an earlier install. A failure of
    // this search becomes a `Leftovers` value, so the card can still be built.
    const leftovers = await inspectLeftovers(session).catch(unprovenLeftovers);
    return { inspection: await undetectedInspection(found, leftovers, session.home) };
  }
  // The later spread wins, so what `attentionFor` gives replaces fields of the same name from the
  // plain inspection. Each caller passes the folder that belongs to its own problem.
  const troubled = async (problem: Failure, folder: string): Promise<IntegrationInspection> => {
    session.log?.debug(`Cursor inspection: ${redactForLog(problem.message)}`);
    return {
      ...commandLineInspection(found, commandLine, [problem]),
      ...(await attentionFor('cursor', problem, session.home, folder)),
    };
  };
  try {
    // Must come before the reads below, which would otherwise describe files in the middle of a
    // migration.
    await settleCursor(session);
  } catch (error) {
    const problem = because('Interrupted Cursor migration needs attention', error, BLOCKED);
    return { inspection: await troubled(problem, CURSOR_BACKUPS) };
  }
  const extension = await lookForExtension(session);
  let ownership: CursorOwnership;
  try {
    ownership = await readOwnership(session, extension.identity);
  } catch (error) {
    const problem = because('Native Cursor plugin inventory is unsafe', error, BLOCKED);
    return { inspection: await troubled(problem, '.cursor/plugins') };
  }
  // The problem and the ownership appear on the card together. Ownership fields are spread last,
  // so they win where both set the same one.
  const inspection = extension.failure
    ? await troubled(extension.failure, CURSOR_EXTENSIONS)
    : commandLineInspection(found, commandLine);
  return { inspection: { ...inspection, ...ownershipFields(ownership) }, ownership };
}

/**
 * A failed query is returned, not thrown. A null identity with a failure means that the answer is
 * unknown; a null identity alone means that the query named no extension.
 */
async function lookForExtension(session: IntegrationSession): Promise<{ identity: string | null; failure?: Failure }> {
  try {
    return { identity: await queryCursorLegacyVsixIdentity(session) };
  } catch (error) {
    const what = session.cursorLegacyInventoryMode === 'cli' ? 'check failed' : 'inventory is unsafe';
    return { identity: null, failure: because(`Legacy Cursor extension ${what}`, error, BLOCKED) };
  }
}

async function readOwnership(session: IntegrationSession, extension: string | null): Promise<CursorOwnership> {
  const installed = await readCursorInstalledPlugin(session.home);
  // Unless the backend is active, `backend` stays absent and the import directories are not read
  // at all.
  if ((await readCursorBackendOwnership(session)) !== 'active') return { ...installed, extension };
  // A failed capture must not cost the whole ownership, so it becomes undefined here and counts as
  // a stale overlay below.
  const imports = await captureCursorLegacyCompatibilityCacheDirectories(session.home).catch(() => undefined);
  // Named only when there is exactly one import. With two, say 1.0.0 and 1.1.0, neither can be
  // singled out, so the revision stays undefined, as it does with none.
  const revision = imports?.length === 1 ? imports[0]?.version : undefined;
  const isOverlayStale = !imports || !cursorOverlayFilesMatch(imports, installed.plugin.version);
  return { ...installed, extension, backend: { revision, isOverlayStale } };
}

/**
 * Answers whether anything of the integration remains when Cursor has no command line. An
 * installed plugin settles the question at once; otherwise legacy wiring is searched, and only an
 * empty result gives `installed: false`.
 */
async function inspectLeftovers(session: IntegrationSession): Promise<Leftovers> {
  const { home } = session;
  try {
    await settleCursor(session);
  } catch (error) {
    // The journal tells two failures apart. Without one, the error from settling goes on to the
    // caller. With one, `installed` is null, because an unfinished transaction proves neither yes
    // nor no.
    const { readCursorOuterJournal } = await import('./transaction/journal-file.ts');
    if (!(await readCursorOuterJournal(home))) throw error;
    const text = 'Cursor executable was not found while an unfinished Vextal integration transaction remains.';
    return { installed: null, failure: new Failure(agentFailures.cursor.notFound, text) };
  }
  const remaining = remainingLeftovers(session.hosts.cursor);
  if ((await readCursorInstalledPlugin(home)).plugin.installed) return remaining;
  const launcher = await prepareLegacyCliLauncherMigration(session, 'cursor');
  const imports = await captureCursorLegacyCompatibilityCacheDirectories(home);
  const { files, directories } = await captureCursorLegacyWiring(home, null, launcher, imports);
  // One entry of either kind is enough: 0 files and 1 directory add up to 1, which counts as a
  // leftover.
  return files.length + directories.length > 0 ? remaining : { installed: false };
}
