/**
 * The record that makes one unit of a new plugin and the clearing away of the old integration. It can name only our own
 * paths, so that an edited journal cannot lead a recovery to other files.
 */

import { posix } from 'node:path';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import type { FileIdentity } from '../../../files/entry-identity.ts';
import type { ContentDescriptor } from '../../../files/file-contents.ts';
import type { ManifestFileEntry } from '../../../files/file-trees.ts';
import { holdingSiblingPath } from '../../../files/home-paths.ts';
import {
  StoredDescriptor,
  StoredIdentity,
  StoredMode,
  StoredPath,
  TransactionId,
} from '../../../files/journal/stored-records.ts';
import { isStrictVersion } from '../../../versions.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME } from '../../managed-roots.ts';
import { CURSOR_BACKUPS, LEGACY_COMMAND_NAME, MAX_LEGACY_ITEMS } from '../legacy/snapshot.ts';
import { CURSOR_EXTENSIONS, isLegacyExtensionName, isLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { isRetiredImportPath } from '../owners/retired-import-paths.ts';

export const JOURNAL_LABEL = 'Cursor transaction journal';

/**
 * Holds for each list of files on its own: the previous plugin, the new one, and every legacy
 * directory.
 */
const MAX_TREE_FILES = 256;

/**
 * Two of these steer the commit: `vsix-uninstalled` rules out going back, and `rollback-required`
 * is the one phase in which a quarantine may be recorded.
 */
const Phase = z.enum([
  'prepared',
  'native-installed',
  'legacy-mutating',
  'launcher-mutating',
  'vsix-uninstalling',
  'vsix-uninstalled',
  'rollback-required',
  'committed',
]);
const Role = z.enum(['global', 'launcher', 'extension']);

export type CursorPhase = z.infer<typeof Phase>;
export type CursorLegacyRole = z.infer<typeof Role>;

interface MutationPaths {
  sourceRelativeHome: string;
  backupRelativeHome: string;
  /** Where the item waits, beside its source, until the transaction is settled. */
  holdingRelativeHome: string;
}

export interface FileMutation extends MutationPaths {
  kind: 'file';
  role: 'global' | 'launcher';
  /**
   * The permissions of the original file, kept because the descriptor covers only its content.
   */
  mode: number;
  originalFile: ContentDescriptor;
  originalTree: null;
  /** Null when the file is only removed. */
  replacement: ContentDescriptor | null;
}

export interface DirectoryMutation extends MutationPaths {
  kind: 'directory';
  role: 'extension';
  mode: null;
  originalFile: null;
  originalTree: ManifestFileEntry[];
  replacement: null;
}

export type CursorLegacyMutation = FileMutation | DirectoryMutation;

export interface CursorOuterJournal {
  schemaVersion: 2;
  id: string;
  phase: CursorPhase;
  targetVersion: string;
  /** The extension whose removal the user approved. */
  legacyVsixIdentity: string | null;
  /** Only from older releases, which noted that there was an extension to remove, but not which. */
  legacyVsixExpected?: boolean;
  nativeDestinationRelativeHome: string;
  /** Where the previous plugin waits. */
  nativeBackupRelativeHome: string;
  /**
   * Null when no plugin was installed before. An empty list is refused by the parser, so it cannot
   * stand for that.
   */
  previousNativeFiles: ManifestFileEntry[] | null;
  installedNativeFiles: ManifestFileEntry[];
  /**
   * The order is part of the record: each holding path depends on the entry's index, so sorting or
   * filtering this list before it is stored makes the journal unreadable.
   */
  mutations: CursorLegacyMutation[];
  /** Set by a rollback that finds our new plugin changed, before it touches it. */
  nativeRollbackQuarantine: { identity: FileIdentity; manifestIdentity: FileIdentity } | null;
}

export const backupFolderOf = (id: string) => `${CURSOR_BACKUPS}/cursor-legacy-${id}`;
/**
 * Beside the plugin's own folder, so setting the plugin aside is a rename within
 * `.cursor/plugins/local`.
 */
export const rollbackPathOf = (id: string) => `.cursor/plugins/local/.vextal.tarrowind-native-rollback-${id}`;

/**
 * Depends on its arguments alone. The journal's writer and its parser both call it, so a change to
 * these patterns makes journals already on disk fail to parse.
 */
export function mutationPaths(id: string, source: string, index: number): MutationPaths {
  return {
    sourceRelativeHome: source,
    backupRelativeHome: `${backupFolderOf(id)}/home/${source}`,
    holdingRelativeHome: holdingSiblingPath(source, id, index),
  };
}

/** The folders in Cursor's plugin cache that are this transaction's doing, and so no sign of another owner. */
export function retiredImportHoldingPaths({ mutations }: CursorOuterJournal): string[] {
  // Chosen by where the item came from, but the answer is where it waits now, as that is the name
  // a look at the cache will meet.
  const imports = mutations.filter(({ sourceRelativeHome }) => isRetiredImportPath(sourceRelativeHome));
  return imports.map(({ holdingRelativeHome }) => holdingRelativeHome).sort();
}

const COMMON_KEYS = [
  'schemaVersion',
  'id',
  'phase',
  'targetVersion',
  'nativeDestinationRelativeHome',
  'nativeBackupRelativeHome',
  'previousNativeFiles',
  'installedNativeFiles',
  'mutations',
];
/**
 * The keys allowed besides the common ones. The third set is the older form, the second and fifth
 * lack the quarantine, and the last two carry the old flag along in a journal already rewritten as
 * version 2.
 */
const FURTHER_KEYS = [
  ['legacyVsixIdentity', 'nativeRollbackQuarantine'],
  ['legacyVsixIdentity'],
  ['legacyVsixExpected'],
  ['legacyVsixIdentity', 'legacyVsixExpected', 'nativeRollbackQuarantine'],
  ['legacyVsixIdentity', 'legacyVsixExpected'],
];

const common = {
  id: TransactionId,
  phase: Phase,
  targetVersion: z.string().refine(isStrictVersion),
  nativeDestinationRelativeHome: z.literal(CURSOR_PLUGIN_RELATIVE_HOME),
};
/**
 * Lets a key be missing and refuses any real value for it.
 */
const absent = z.never().optional();
/**
 * The identity and the old flag exclude each other: version 2 has either a flag with a null
 * identity or no flag, and version 1 has the flag alone. `z.object` drops keys it does not name,
 * so the file lists and mutations are not in the result and must be parsed separately.
 */
const Metadata = z.union([
  z.object({
    schemaVersion: z.literal(2),
    ...common,
    legacyVsixIdentity: z.string().refine(isLegacyVsixIdentity).nullable(),
    legacyVsixExpected: absent,
  }),
  z.object({ schemaVersion: z.literal(2), ...common, legacyVsixIdentity: z.null(), legacyVsixExpected: z.boolean() }),
  z.object({ schemaVersion: z.literal(1), ...common, legacyVsixIdentity: absent, legacyVsixExpected: z.boolean() }),
]);
const Quarantine = z.strictObject({ identity: StoredIdentity, manifestIdentity: StoredIdentity }).nullable();
/**
 * Size and hash are let through unchecked here, so that a bad path and a bad descriptor are
 * refused with different messages.
 */
const TreeEntry = z.strictObject({ relativePath: StoredPath, size: z.unknown(), sha256: z.unknown() });

const MUTATION_KEYS = [
  'kind',
  'role',
  'sourceRelativeHome',
  'backupRelativeHome',
  'holdingRelativeHome',
  'mode',
  'originalFile',
  'originalTree',
  'replacement',
];
/**
 * Just enough to judge whether the source is allowed. The rest of the entry is looked at only
 * after its paths have been accepted.
 */
const MutationHead = z.object({ kind: z.enum(['file', 'directory']), role: Role, sourceRelativeHome: StoredPath });
/**
 * Ties the role to the kind: a file cannot be an extension and a directory can be nothing else.
 * The tree's entries stay unknown here and go through `parseManifestEntries`.
 */
const MutationBody = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('file'),
    role: Role.exclude(['extension']),
    mode: StoredMode,
    originalFile: StoredDescriptor,
    originalTree: z.null(),
    replacement: StoredDescriptor.nullable(),
  }),
  z.object({
    kind: z.literal('directory'),
    role: z.literal('extension'),
    mode: z.null(),
    originalFile: z.null(),
    originalTree: z.array(z.unknown()),
    replacement: z.null(),
  }),
]);

/**
 * The declared `never` lets TypeScript treat the code after a call as unreachable, which is what
 * narrows `value` in the checks below.
 */
function refuse(fault: string): never {
  throw new Error(`${JOURNAL_LABEL} has ${fault}`);
}

/**
 * Replaces zod's own report with one short fault, so the content of a bad journal is not repeated
 * in the message.
 */
function read<T>(shape: z.ZodType<T>, value: unknown, fault: string): T {
  const result = shape.safeParse(value);
  return result.success ? result.data : refuse(fault);
}

/** Takes the older form too, and gives the current one. */
export function parseCursorTransactionJournal(value: unknown): CursorOuterJournal {
  // The whole key set must match one of the five forms. An unknown key is refused here, and not
  // silently dropped by the schemas that follow.
  if (!isRecord(value) || !FURTHER_KEYS.some((keys) => hasExactKeys(value, [...COMMON_KEYS, ...keys]))) {
    refuse('an invalid schema');
  }
  // The older form has no identity, which becomes null. The flag gets no default, so that its
  // absence can be told from false.
  const { legacyVsixIdentity = null, legacyVsixExpected, ...metadata } = read(Metadata, value, 'invalid metadata');
  const { id, phase } = metadata;
  // The stored path is compared with the one made from the id, so an edited journal cannot point a
  // recovery at another folder.
  if (value.nativeBackupRelativeHome !== rollbackPathOf(id)) refuse('an unsafe native backup');
  const previous = value.previousNativeFiles;
  const previousNativeFiles = previous === null ? null : parseManifestEntries(previous, 'previous native tree');
  const installedNativeFiles = parseManifestEntries(value.installedNativeFiles, 'installed native tree');
  // Forms without this key are read as having no quarantine.
  const quarantine = read(Quarantine, value.nativeRollbackQuarantine ?? null, 'invalid native rollback metadata');
  if (quarantine && phase !== 'rollback-required') refuse('inconsistent native rollback metadata');
  // Rebuilt from checked parts and not spread from `value`. The flag is added only when there is
  // one, since a key holding undefined would still be a key when the record is checked again.
  return {
    ...metadata,
    schemaVersion: 2,
    legacyVsixIdentity,
    ...(legacyVsixExpected !== undefined && { legacyVsixExpected }),
    nativeBackupRelativeHome: rollbackPathOf(id),
    previousNativeFiles,
    installedNativeFiles,
    mutations: parseMutations(value.mutations, id),
    nativeRollbackQuarantine: quarantine,
  };
}

/**
 * Accepts 1 to 256 entries with distinct paths. The caller's `what` only names the tree in the
 * message, so all trees obey the same rules.
 */
export function parseManifestEntries(value: unknown, what: string): ManifestFileEntry[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_TREE_FILES) refuse(`invalid ${what}`);
  const seen = new Set<string>();
  return value.map((entry) => {
    const { relativePath, ...descriptor } = read(TreeEntry, entry, `unsafe ${what}`);
    // Two entries for one path could give it two different contents, and no file on disk could
    // match both.
    if (seen.has(relativePath)) refuse(`unsafe ${what}`);
    seen.add(relativePath);
    return { relativePath, ...read(StoredDescriptor, descriptor, 'an invalid file descriptor') };
  });
}

/**
 * An empty list is fine here, unlike for trees, since there may be no legacy item to clear away.
 * Each entry passes from keys to source to paths to body, and the first fault ends the parsing.
 */
function parseMutations(value: unknown, id: string): CursorLegacyMutation[] {
  if (!Array.isArray(value) || value.length > MAX_LEGACY_ITEMS) refuse('invalid mutations');
  const seen = new Set<string>();
  return value.map((entry, index) => {
    if (!isRecord(entry) || !hasExactKeys(entry, MUTATION_KEYS)) refuse('an unsafe mutation');
    const { role, sourceRelativeHome: source } = read(MutationHead, entry, 'an unsafe mutation');
    // A source listed twice would be moved aside twice, with the second move finding nothing or
    // the replacement.
    if (!isAllowedMutationSource(role, source) || seen.has(source)) refuse('an unsafe mutation');
    seen.add(source);
    // The paths are worked out from the id, the source and the position, and the stored ones must
    // be equal. An entry whose place in the list has changed therefore fails on its holding path.
    const paths = mutationPaths(id, source, index);
    if (entry.backupRelativeHome !== paths.backupRelativeHome) refuse('an unsafe mutation backup');
    if (entry.holdingRelativeHome !== paths.holdingRelativeHome) refuse('an unsafe mutation holding path');
    const body = read(MutationBody, entry, 'inconsistent mutation metadata');
    // The derived paths are added back because the body schema does not name them.
    if (body.kind === 'file') return { ...body, ...paths };
    return { ...body, ...paths, originalTree: parseManifestEntries(body.originalTree, 'legacy directory tree') };
  });
}

/**
 * The list of what a recovery may touch, by role. As `global`, `.cursor/mcp.json` is on the fixed
 * list and passes, while `.ssh/id_ed25519` is in neither the commands folder nor the list and is
 * refused.
 */
function isAllowedMutationSource(role: CursorLegacyRole, source: string): boolean {
  // Journal paths use forward slashes on every platform, so they are split with the posix rules
  // and not those of the running system.
  const [folder, name] = [posix.dirname(source), posix.basename(source)];
  if (role === 'launcher') return source === '.local/bin/vextal';
  if (role === 'extension')
    return folder === CURSOR_EXTENSIONS ? isLegacyExtensionName(name) : isRetiredImportPath(source);
  // In the commands folder only the name pattern decides, so a command of the user's own such as
  // `mine.md` is refused.
  if (folder === '.cursor/commands') return LEGACY_COMMAND_NAME.test(name);
  return ['.cursor/hooks.json', '.cursor/mcp.json', '.cursor/rules/vextal.mdc'].includes(source);
}
