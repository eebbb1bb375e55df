/** The journal of a migration: first the user's approval, which outlasts a failure, then every move of a file. */
import { join, posix } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { assertSameIdentity, readDirectoryIdentity } from '../../files/entry-identity.ts';
import { realPathOrNull, resolveHomeDirectory } from '../../files/home-paths.ts';
import { OpenJournal } from '../../files/journal/open-journal.ts';
import {
  StoredDescriptor,
  StoredDigest,
  StoredIdentity,
  StoredMode,
  StoredPath,
  TransactionId,
} from '../../files/journal/stored-records.ts';
import { ascendingVersions, semverPattern } from '../../versions.ts';
import { LEGACY_JOURNAL_FOLDER, LEGACY_JOURNAL_NAME } from '../unfinished-work.ts';
import {
  assertCodexPreviewUnchanged,
  type CodexLegacyCapture,
  LEGACY_ROLES,
  type LegacyRole,
  legacyFilePath,
} from './capture.ts';

/**
 * Opens the error messages made in this module and is handed to the journal and folder helpers
 * too. The migration tests match on this text.
 */
const LABEL = 'Codex legacy migration journal';

const Version = z.string().regex(semverPattern);

/**
 * A strict object, so an unknown key makes the whole journal invalid. The three nullable
 * identities are null in a fresh plan, because the files they would describe do not exist yet.
 */
const CodexLegacyMutation = z.strictObject({
  role: z.enum(LEGACY_ROLES),
  sourceRelativeHome: StoredPath,
  backupRelativeHome: StoredPath,
  holdingRelativeHome: StoredPath,
  replacementRelativeHome: StoredPath,
  mode: StoredMode,
  phase: z.enum(['pending', 'replacement-durable', 'source-held', 'published']),
  sourceIdentity: StoredIdentity,
  sourceParentIdentity: StoredIdentity,
  holdingIdentity: StoredIdentity.nullable(),
  replacementIdentity: StoredIdentity.nullable(),
  publishedIdentity: StoredIdentity.nullable(),
  original: StoredDescriptor,
  replacement: StoredDescriptor,
});

/**
 * `phase` decides what a recovery does: `native-pending` is left waiting, `committed` is
 * completed, and the other three are rolled back. An empty `mutations` list is valid, since a
 * journal begins with one.
 */
const CodexLegacyJournal = z.strictObject({
  schemaVersion: z.literal(2),
  id: TransactionId,
  phase: z.enum(['native-pending', 'cleanup-prepared', 'mutating', 'rollback-required', 'committed']),
  codexHomeRelative: StoredPath,
  version: Version,
  legacyVersions: z.array(Version).min(1),
  semanticFingerprint: StoredDigest,
  journalParentIdentity: StoredIdentity,
  mutations: z.array(CodexLegacyMutation).max(LEGACY_ROLES.length),
});

export type CodexLegacyMutation = z.infer<typeof CodexLegacyMutation>;
export type CodexLegacyJournal = z.infer<typeof CodexLegacyJournal>;

export interface CodexLegacyTransaction {
  realHome: string;
  journal: OpenJournal<CodexLegacyJournal>;
}

/**
 * Just these two fields, so that paths can be derived from a record that has no mutations yet.
 */
type Names = Pick<CodexLegacyJournal, 'id' | 'codexHomeRelative'>;

/** From the real home, as are the paths of a mutation. */
export function backupFolderOf({ id, codexHomeRelative }: Names): string {
  // With `.codex` as the Codex home this gives
  // `.codex/vextal-tarrowind-backups/codex-legacy-<id>`, a separate folder for each transaction
  // id.
  return `${codexHomeRelative}/vextal-tarrowind-backups/codex-legacy-${id}`;
}

/** The only paths that a mutation may name, so that an edited journal cannot lead a recovery to other files. */
export function mutationPaths(journal: Names, role: LegacyRole, index: number) {
  const source = legacyFilePath(journal.codexHomeRelative, role);
  // Both helper files lie in the folder of the source itself. For `.codex/config.toml` at index 0
  // the held file is `.codex/.config.toml.vextal-tarrowind-hold-<id>-0`. The index is the position
  // in `mutations`, so reordering that list makes the recorded paths wrong.
  const sibling = (purpose: string) =>
    `${posix.dirname(source)}/.${posix.basename(source)}.vextal-tarrowind-${purpose}-${journal.id}-${index}`;
  return {
    sourceRelativeHome: source,
    backupRelativeHome: `${backupFolderOf(journal)}/home/${source}`,
    holdingRelativeHome: sibling('hold'),
    replacementRelativeHome: sibling('replacement'),
  };
}

/**
 * Checks the shape first, then the relations between fields that the schema cannot express. It is
 * handed to `OpenJournal` both for reading and for creating, so a change here concerns new
 * journals and those already on disk.
 */
export function parseCodexLegacyJournal(value: unknown): CodexLegacyJournal {
  const { data: journal, error } = CodexLegacyJournal.safeParse(value);
  if (!journal) throw new Error(`${LABEL} has an invalid ${faultyPart(error)}`);
  const { version, legacyVersions, mutations } = journal;
  // The main version must be in the list, and the list must already be in ascending order: 0.9.0
  // followed by 0.1.0 is refused, because sorting would swap them.
  if (!legacyVersions.includes(version) || !isDeepStrictEqual(legacyVersions, ascendingVersions(legacyVersions))) {
    throw new Error(`${LABEL} has invalid legacy versions`);
  }
  // A role stands for one source path, so a role named twice would have the same file moved twice.
  if (new Set(mutations.map(({ role }) => role)).size < mutations.length) {
    throw new Error(`${LABEL} has an invalid mutation`);
  }
  for (const [index, mutation] of mutations.entries()) {
    // Laying the derived paths over the mutation changes it only if one of the four differs. A
    // changed `id` is caught here too, as three of the paths contain it.
    if (!isDeepStrictEqual(mutation, { ...mutation, ...mutationPaths(journal, mutation.role, index) })) {
      throw new Error(`${LABEL} contains an unexpected managed path`);
    }
  }
  return journal;
}

/**
 * Names the faulty part without repeating values from the journal. An issue at `mutations, 0,
 * original, size` gives "original descriptor", while a list that is too long has the path
 * `mutations` alone and counts as a schema fault. One schema fault outweighs any number of faults
 * inside mutations.
 */
function faultyPart({ issues }: z.ZodError): string {
  if (issues.some(({ path }) => path[0] !== 'mutations' || path.length === 1)) return 'schema';
  const field = issues[0]?.path[2];
  return field === 'original' || field === 'replacement' ? `${field} descriptor` : 'mutation';
}

export async function readCodexLegacyJournal(home: string): Promise<CodexLegacyTransaction | null> {
  const realHome = await realPathOrNull(home);
  if (!realHome) return null;
  const journal = await OpenJournal.read(
    realHome,
    posix.join(...LEGACY_JOURNAL_FOLDER, LEGACY_JOURNAL_NAME),
    parseCodexLegacyJournal,
    LABEL,
  );
  if (!journal) return null;
  // The folder recorded at the beginning must be the one in which the journal was found now,
  // otherwise its relative paths could be applied to another home.
  assertSameIdentity(journal.record.journalParentIdentity, journal.place.parentIdentity, `${LABEL} parent`);
  return { realHome, journal };
}

/** Whether a journal that still waits for the plugin was begun for this very wiring. */
export function isWaitingFor({ journal: { record } }: CodexLegacyTransaction, capture: CodexLegacyCapture): boolean {
  // The id is not compared, so a later capture of the same wiring can take up a waiting journal
  // that has a different id.
  return (
    record.phase === 'native-pending' &&
    record.codexHomeRelative === capture.codexHomeRelative &&
    record.semanticFingerprint === capture.semanticFingerprint &&
    isDeepStrictEqual(record.legacyVersions, capture.legacyVersions)
  );
}

/** Records that the user approved this migration, or takes up the journal that says so already. */
export async function beginCodexLegacyMigration(capture: CodexLegacyCapture): Promise<CodexLegacyTransaction> {
  const { realHome, id, codexHomeRelative, version, legacyVersions, semanticFingerprint } = capture;
  // The approval was for what the capture showed, so a changed file must stop this before a folder
  // or journal is created.
  await assertCodexPreviewUnchanged(capture);
  const folder = await resolveHomeDirectory(realHome, LEGACY_JOURNAL_FOLDER, true, LABEL);
  const parentIdentity = await readDirectoryIdentity(folder, `${LABEL} parent`);
  const waiting = await readCodexLegacyJournal(realHome);
  if (waiting && isWaitingFor(waiting, capture)) return waiting;
  // A journal for the same wiring ends here as well once it is past `native-pending`; it has to be
  // recovered first.
  if (waiting) throw new Error('A different Codex legacy migration is already pending recovery');

  const place = { path: join(folder, LEGACY_JOURNAL_NAME), label: LABEL, parentIdentity };
  // Without mutations there is nothing to undo yet. The plan is added when the phase moves to
  // `cleanup-prepared`.
  const journal = await OpenJournal.create(place, parseCodexLegacyJournal, {
    schemaVersion: 2,
    id,
    phase: 'native-pending',
    codexHomeRelative,
    version,
    legacyVersions,
    semanticFingerprint,
    journalParentIdentity: parentIdentity,
    mutations: [],
  });
  return { realHome, journal };
}
