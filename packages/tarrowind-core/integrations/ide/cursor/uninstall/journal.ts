/** The record of a removal from Cursor, and of the way back if it is not committed. */
import { isDeepStrictEqual } from 'node:util';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import type { FileIdentity } from '../../../files/entry-identity.ts';
import { type ContentDescriptor, describeBytes } from '../../../files/file-contents.ts';
import type { ManifestFileEntry } from '../../../files/file-trees.ts';
import { realPathOrNull } from '../../../files/home-paths.ts';
import { OpenJournal } from '../../../files/journal/open-journal.ts';
import { StoredDescriptor, StoredIdentity, TransactionId } from '../../../files/journal/stored-records.ts';
import { nativeCliLauncherScript, runtimeCliLauncherScript } from '../../../launcher/launcher-scripts.ts';
import { isStrictVersion } from '../../../versions.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME } from '../../managed-roots.ts';
import { type PublishTemp, parsePublishTemp } from '../../swap-journal.ts';
import { CURSOR_BACKUPS } from '../legacy/snapshot.ts';
import type { RecordedTemporary } from '../publication/reserved-temporary.ts';
import { parseManifestEntries } from '../transaction/journal.ts';

export const JOURNAL_PATH = `${CURSOR_BACKUPS}/.cursor-tarrowind-uninstall.json`;
export const JOURNAL_LABEL = 'Cursor uninstall transaction journal';
export const LAUNCHER_PATH = '.local/bin/vextal';

/** A removal's archive, from the home. */
export function archivePaths(id: string) {
  // The id is the only part that varies, so the parser can work these paths out anew and compare
  // them with the stored ones.
  const root = `${CURSOR_BACKUPS}/cursor-native-uninstall-${id}`;
  return { root, plugin: `${root}/plugin`, launcherFolder: `${root}/launcher`, launcher: `${root}/launcher/vextal` };
}

/** How far the plugin is back: the folder reserved for it, the file on its way, and at last the manifest. */
export interface PluginRestore {
  /**
   * Null until a folder is reserved. While it is null, the two fields below must be null too.
   */
  identity: FileIdentity | null;
  manifestIdentity: FileIdentity | null;
  publishTemp: PublishTemp | null;
}

/**
 * Both paths are relative to the home, and the parser accepts only the two fixed values that
 * follow from LAUNCHER_PATH and the id.
 */
export interface ArchivedLauncher {
  sourceRelativeHome: string;
  archiveRelativeHome: string;
  identity: FileIdentity;
  /** Always that of a text of ours, so a file that matches it is owned. */
  descriptor: ContentDescriptor;
  /**
   * A journal may leave this key out. The parser then turns it into null.
   */
  restoreTemp: RecordedTemporary | null;
}

/**
 * The fields from Metadata are checked by zod, those listed here by the functions below. A new one
 * here must also go into KEYS and into the parser's result.
 */
export interface CursorUninstallJournal extends z.infer<typeof Metadata> {
  pluginArchiveRelativeHome: string;
  pluginIdentity: FileIdentity;
  pluginFiles: ManifestFileEntry[];
  pluginRestore: PluginRestore | null;
  launcher: ArchivedLauncher | null;
}

/** A removal that is running or is being recovered. */
export interface CursorUninstallHandle {
  realHome: string;
  journal: OpenJournal<CursorUninstallJournal>;
}

/**
 * The literal for the plugin's path keeps an edited journal from aiming the way back at another
 * folder: `Documents` there is refused as invalid metadata. Extra keys do not fail this schema,
 * which is why the exact key check comes before it.
 */
const Metadata = z.object({
  schemaVersion: z.literal(1),
  id: TransactionId,
  phase: z.enum(['prepared', 'plugin-archived', 'launcher-archived', 'committed']),
  version: z.string().refine(isStrictVersion),
  pluginRelativeHome: z.literal(CURSOR_PLUGIN_RELATIVE_HOME),
});

/**
 * Taken from the schema's shape, so a field added to Metadata is at once required in the journal
 * as well.
 */
const KEYS = [
  ...Object.keys(Metadata.shape),
  ...['pluginArchiveRelativeHome', 'pluginIdentity', 'pluginFiles', 'pluginRestore', 'launcher'],
];

/**
 * Returns the error and leaves the throw to the caller, which lets TypeScript narrow the checked
 * value after each `throw`.
 */
const refusal = (what: string) => new Error(`${JOURNAL_LABEL} has ${what}`);

/**
 * Trusts nothing in the stored JSON: exact keys first, then the metadata, whose id and phase the
 * later checks need. It throws on the first mismatch, so no caller gets a record that is only
 * partly checked.
 */
export function parseCursorUninstallJournal(value: unknown): CursorUninstallJournal {
  if (!isShaped(value, KEYS)) throw refusal('an invalid schema');
  const metadata = Metadata.safeParse(value).data;
  if (!metadata) throw refusal('invalid metadata');
  const { id, phase } = metadata;
  const pluginArchiveRelativeHome = archivePaths(id).plugin;
  // Compared with the path that the id gives, so the journal cannot name a folder elsewhere as its
  // archive.
  if (value.pluginArchiveRelativeHome !== pluginArchiveRelativeHome) throw refusal('an unsafe plugin archive');
  const pluginIdentity = parseIdentity(value.pluginIdentity, 'plugin');
  const pluginFiles = parseManifestEntries(value.pluginFiles, 'uninstall plugin tree');
  const pluginRestore = value.pluginRestore === null ? null : parseRestore(value.pluginRestore, pluginFiles);
  // A committed removal is not rolled back, so a restore in progress contradicts that phase.
  if (pluginRestore && phase === 'committed') throw refusal('inconsistent restore metadata');
  const launcher = value.launcher === null ? null : parseLauncher(value.launcher, id);
  // This phase claims that a launcher was moved. In the other phases null is fine, and means that
  // the removal has no launcher to handle.
  if (!launcher && phase === 'launcher-archived') throw refusal('inconsistent launcher metadata');
  return { ...metadata, pluginArchiveRelativeHome, pluginIdentity, pluginFiles, pluginRestore, launcher };
}

export async function readCursorUninstallJournal(home: string): Promise<CursorUninstallHandle | null> {
  const realHome = await realPathOrNull(home);
  if (!realHome) return null;
  const journal = await OpenJournal.read(realHome, JOURNAL_PATH, parseCursorUninstallJournal, JOURNAL_LABEL);
  // Null if there is no journal, as for a home that does not exist. Callers take both to mean that
  // there is nothing to recover.
  return journal && { realHome, journal };
}

function parseRestore(value: unknown, files: ManifestFileEntry[]): PluginRestore {
  if (!isShaped(value, ['identity', 'manifestIdentity'], 'publishTemp')) throw refusal('invalid restore metadata');
  const identity = identityOrNull(value.identity, 'restore reservation');
  const manifestIdentity = identityOrNull(value.manifestIdentity, 'restore activation manifest');
  const publishTemp = parsePublishTemp(value.publishTemp, files, 'Cursor uninstall restore', identityOrNull);
  // The manifest and the file on its way both belong inside the reserved folder, so neither can be
  // recorded without it.
  if (!identity && (manifestIdentity || publishTemp)) throw refusal('inconsistent restore metadata');
  return { identity, manifestIdentity, publishTemp };
}

function parseLauncher(value: unknown, id: string): ArchivedLauncher {
  const paths = { sourceRelativeHome: LAUNCHER_PATH, archiveRelativeHome: archivePaths(id).launcher };
  // The shape is checked first, because the second half reads keys from the value and may do so
  // only once it is known to be a record.
  if (
    !isShaped(value, [...Object.keys(paths), 'identity', 'descriptor'], 'restoreTemp') ||
    Object.entries(paths).some(([key, path]) => value[key] !== path)
  ) {
    throw refusal('an unsafe launcher archive');
  }
  const identity = parseIdentity(value.identity, 'launcher');
  const descriptor = parseDescriptor(value.descriptor);
  const owned = [nativeCliLauncherScript('cursor'), runtimeCliLauncherScript('cursor')];
  // Compares size and hash with those of both scripts that could have been written for Cursor. A
  // well-formed descriptor that fits neither, such as size 1 with a hash of 64 times `a`, is
  // refused.
  if (!owned.some((text) => isDeepStrictEqual(describeBytes(Buffer.from(text)), descriptor))) {
    throw refusal('an unrecognized launcher');
  }
  return { ...paths, identity, descriptor, restoreTemp: parseRestoreTemp(value.restoreTemp) };
}

/**
 * Tells three states apart: null for no temporary, an object with a null identity for one whose
 * identity is not recorded, and an object with the identity itself.
 */
function parseRestoreTemp(value: unknown): RecordedTemporary | null {
  if (value === undefined || value === null) return null;
  if (!isShaped(value, ['identity'])) throw new Error('Cursor uninstall launcher has invalid restore temp metadata');
  return { identity: identityOrNull(value.identity, 'launcher restore temp') };
}

function parseDescriptor(value: unknown): ContentDescriptor {
  const descriptor = StoredDescriptor.safeParse(value).data;
  if (!descriptor) throw new Error('Cursor transaction journal has an invalid file descriptor');
  return descriptor;
}

function parseIdentity(value: unknown, what: string): FileIdentity {
  const identity = StoredIdentity.safeParse(value).data;
  if (!identity) throw refusal(`an invalid ${what} identity`);
  return identity;
}

/**
 * Only null counts as absent. An undefined value goes on to parseIdentity like any other.
 */
const identityOrNull = (value: unknown, what: string) => (value === null ? null : parseIdentity(value, what));

/**
 * The optional key joins the expected ones only if the value has it. A launcher may thus have its
 * four required keys, or those and `restoreTemp`, but no other fifth key.
 */
function isShaped(value: unknown, keys: string[], optional?: string): value is Record<string, unknown> {
  return isRecord(value) && hasExactKeys(value, optional && optional in value ? [...keys, optional] : keys);
}
