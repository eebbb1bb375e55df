/** The three shapes of the record that lies beside a plugin's folder while that folder is replaced. */
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import type { FileIdentity } from '../files/entry-identity.ts';
import type { ManifestFileEntry } from '../files/file-trees.ts';
import { isSafeRelativePath } from '../files/home-paths.ts';
import { StoredIdentity, TransactionId } from '../files/journal/stored-records.ts';
import { isStrictVersion } from '../versions.ts';
import { findManifest } from './recorded-tree.ts';
import { STAGE_PREFIX } from './stage-copy.ts';

/** A stage that takes the destination's place by one rename. Antigravity's form, and that of earlier Cursor installs. */
export interface PlainSwapJournal {
  schemaVersion: 1;
  stageName: string;
  targetVersion: string;
  files: readonly ManifestFileEntry[];
}

/** A file on its way into a tree. Its temporary is announced first, and pinned once it exists. */
export interface PublishTemp {
  /**
   * Must equal the path of an entry in the journal's `files`, or `parsePublishTemp` refuses the
   * record.
   */
  relativePath: string;
  identity: FileIdentity | null;
}

/** A Cursor install, which publishes file by file. */
export interface TransactionalSwapJournal {
  schemaVersion: 2;
  transactionId: string;
  /**
   * Decides which of the nullable members below must be set, as `parseTransactional` enforces.
   */
  phase: 'staged' | 'publishing' | 'activated';
  stageName: string;
  stageIdentity: FileIdentity;
  targetVersion: string;
  files: readonly ManifestFileEntry[];
  /**
   * Null in the phase `staged` and set in the other two.
   */
  destinationIdentity: FileIdentity | null;
  /**
   * Set in the phase `activated` and null before it.
   */
  manifestIdentity: FileIdentity | null;
  publishTemp: PublishTemp | null;
}

/** What was decided about a plain swap found in Cursor's folder, written down before anything moves. */
export interface LegacyRecoveryJournal {
  schemaVersion: 3;
  transactionId: string;
  direction: 'commit' | 'rollback' | 'discard-stage';
  stageName: string;
  /**
   * May be null in any direction, whereas a transactional journal must have it.
   */
  stageIdentity: FileIdentity | null;
  targetVersion: string;
  files: readonly ManifestFileEntry[];
  destinationIdentity: FileIdentity | null;
  /**
   * Null exactly when `backupFiles` is null.
   */
  backupIdentity: FileIdentity | null;
  backupFiles: readonly ManifestFileEntry[] | null;
  /**
   * Not a free choice: it is the name made from `transactionId` when a commit has a backup, and
   * null otherwise.
   */
  retainedBackupName: string | null;
}

export type CursorSwapJournal = TransactionalSwapJournal | LegacyRecoveryJournal;

const MAX_FILES = 256;

/**
 * The rest after the prefix must be a transaction id and nothing more, so a name that goes on with
 * "/../vextal" is refused and cannot lead out of the folder. `stageTransactionId` is defined
 * further down, which works because the callback runs only when a name is parsed.
 */
const StageName = z
  .string()
  .refine((name) => name.startsWith(STAGE_PREFIX) && TransactionId.safeParse(stageTransactionId(name)).success);
/**
 * Bounds the count only, from 1 to 256. The entries stay unknown until `parseEntries` has looked
 * at them.
 */
const FileList = z.array(z.unknown()).min(1).max(MAX_FILES);
const Version = z.string().refine(isStrictVersion);
/** A member that must be there, and has a refusal of its own. */
const Member = z.unknown().refine((value) => value !== undefined);

/**
 * Refuses members that it doesn't know. Only `publishTemp` may be absent; the identities need only
 * be present here, and are read one by one afterwards.
 */
const Transactional = z.strictObject({
  schemaVersion: z.literal(2),
  transactionId: TransactionId,
  phase: z.enum(['staged', 'publishing', 'activated']),
  stageName: StageName,
  stageIdentity: Member,
  targetVersion: Version,
  files: FileList,
  destinationIdentity: Member,
  manifestIdentity: Member,
  publishTemp: z.unknown().optional(),
});

/**
 * `files` is only a member here, not a list, so that null or a list of the wrong length gets past
 * the schema to a refusal that says more. The last check ties the stage to its transaction: both
 * must carry the same id.
 */
const LegacyRecovery = z
  .strictObject({
    schemaVersion: z.literal(3),
    transactionId: TransactionId,
    direction: z.enum(['commit', 'rollback', 'discard-stage']),
    stageName: StageName,
    stageIdentity: Member,
    targetVersion: Version,
    files: Member,
    destinationIdentity: Member,
    backupIdentity: Member,
    backupFiles: Member,
    retainedBackupName: Member,
  })
  .refine(({ stageName, transactionId }) => stageName === STAGE_PREFIX + transactionId);

/**
 * Cuts by length and checks nothing, so the caller must know that the prefix is there.
 */
export const stageTransactionId = (stageName: string) => stageName.slice(STAGE_PREFIX.length);
export const retainedBackupName = (transactionId: string) => `.vextal.tarrowind-legacy-backup-${transactionId}`;

/**
 * The checks run from the outside in, and the first that fails names the refusal. A record with
 * the right keys but version 4 is thus an unsupported version, while one with an extra key is an
 * invalid schema whatever its version.
 */
export function parsePlainSwapJournal(value: unknown, host: string): PlainSwapJournal {
  const refusal = (what: string) => new Error(`${host} recovery journal has ${what}`);
  if (!isRecord(value) || !hasExactKeys(value, ['schemaVersion', 'stageName', 'targetVersion', 'files'])) {
    throw refusal('an invalid schema');
  }
  const { schemaVersion, targetVersion } = value;
  if (schemaVersion !== 1) throw refusal('an unsupported version');
  // On a mismatch `data` is undefined, which the next line turns into the refusal.
  const stageName = StageName.safeParse(value.stageName).data;
  if (!stageName) throw refusal('an invalid stage name');
  if (!isStrictVersion(targetVersion)) throw refusal('an invalid target version');
  const list = FileList.safeParse(value.files).data;
  if (!list) throw refusal('an invalid file list');
  return { schemaVersion, stageName, targetVersion, files: parseEntries(list, refusal) };
}

/** Either of the two forms that are written through a write-ahead file. */
export function parseCursorSwapJournal(value: unknown): CursorSwapJournal {
  // Whatever is not version 3 goes to the transactional parser, even a plain swap or a value that
  // is no record, and is refused there by the schema.
  return isRecord(value) && value.schemaVersion === 3 ? parseLegacyRecovery(value) : parseTransactional(value);
}

/**
 * Adds no "has", unlike its namesake in `parsePlainSwapJournal`, since one of the messages says
 * "lost its target files".
 */
const refusal = (what: string) => new Error(`Cursor recovery journal ${what}`);

export function parseTransactional(value: unknown): TransactionalSwapJournal {
  const read = Transactional.safeParse(value).data;
  if (!read) throw refusal('has an invalid transactional schema');
  // The reason that `parseEntries` passes on is dropped, so a bad path, size or digest reads the
  // same here.
  const files = parseEntries(read.files, () => refusal('has an invalid file entry'));
  if (!findManifest(files)) throw refusal('has no activation manifest');
  const stageIdentity = parseIdentity(read.stageIdentity, 'stage');
  // `parseIdentity` lets null through for the sake of the other identities, so the stage needs
  // this check of its own.
  if (!stageIdentity) throw refusal('has an invalid stage identity');
  const destinationIdentity = parseIdentity(read.destinationIdentity, 'destination');
  const manifestIdentity = parseIdentity(read.manifestIdentity, 'manifest');
  const publishTemp = parsePublishTemp(read.publishTemp, files, 'Cursor recovery journal', parseIdentity);
  // All three rules are worked out and the phase picks one. With a destination, no manifest
  // identity and a temporary, `publishing` holds, while `staged` and `activated` both fail.
  // Without the temporary `publishing` holds too, as between two files.
  const isConsistent = {
    staged: !destinationIdentity && !manifestIdentity && !publishTemp,
    publishing: destinationIdentity && !manifestIdentity,
    activated: destinationIdentity && manifestIdentity && !publishTemp,
  }[read.phase];
  if (!isConsistent) throw refusal('has inconsistent transactional metadata');
  // The parsed members must come after the spread, to replace the unchecked ones from the schema.
  return { ...read, stageIdentity, files, destinationIdentity, manifestIdentity, publishTemp };
}

export function parseLegacyRecovery(value: unknown): LegacyRecoveryJournal {
  const read = LegacyRecovery.safeParse(value).data;
  if (!read) throw refusal('has an invalid legacy-recovery schema');
  const stageIdentity = parseIdentity(read.stageIdentity, 'stage');
  const destinationIdentity = parseIdentity(read.destinationIdentity, 'destination');
  const backupIdentity = parseIdentity(read.backupIdentity, 'backup');
  if (read.files === null) throw refusal('lost its target files');
  const files = parseTree(read.files, 'target');
  const backupFiles = read.backupFiles === null ? null : parseTree(read.backupFiles, 'backup');
  // Worked out anew and compared with the record below, so a name that was tampered with or
  // belongs to another transaction is never taken over.
  const retained = read.direction === 'commit' && backupFiles ? retainedBackupName(read.transactionId) : null;
  // A commit needs the destination, a rollback needs the backup, and a stage is discarded only
  // where neither exists.
  const fitsDirection = {
    commit: destinationIdentity,
    rollback: backupFiles,
    'discard-stage': !destinationIdentity && !backupFiles,
  }[read.direction];
  // The negations compare presence, not content: an identity with null files gives false against
  // true, and is refused.
  if (!fitsDirection || !backupIdentity !== !backupFiles || read.retainedBackupName !== retained) {
    throw refusal('has inconsistent legacy-recovery metadata');
  }
  const identities = { stageIdentity, destinationIdentity, backupIdentity };
  return { ...read, ...identities, files, backupFiles, retainedBackupName: retained };
}

/** For every journal under which files are published. A missing record reads as none. */
export function parsePublishTemp(
  value: unknown,
  files: readonly ManifestFileEntry[],
  subject: string,
  identityOrNull: (value: unknown, kind: string) => FileIdentity | null,
): PublishTemp | null {
  if (value === undefined || value === null) return null;
  const isShaped = isRecord(value) && hasExactKeys(value, ['relativePath', 'identity']);
  // False for a wrong shape and undefined for a path that isn't listed; both end in the refusal.
  const file = isShaped && files.find(({ relativePath }) => relativePath === value.relativePath);
  if (!file) throw new Error(`${subject} has invalid publication temp metadata`);
  // The path comes from the list, whose entries the parsers here have checked already.
  return { relativePath: file.relativePath, identity: identityOrNull(value.identity, 'publication temp') };
}

function parseIdentity(value: unknown, kind: string): FileIdentity | null {
  // Null is a valid result, so `success` has to be asked and not `data`.
  const identity = StoredIdentity.nullable().safeParse(value);
  if (!identity.success) throw refusal(`has an invalid ${kind} identity`);
  return identity.data;
}

function parseTree(value: unknown, kind: string): ManifestFileEntry[] {
  const list = FileList.safeParse(value).data;
  if (!list) throw refusal(`has an invalid ${kind} file list`);
  const files = parseEntries(list, () => refusal(`has an invalid ${kind} file entry`));
  if (!findManifest(files)) throw refusal(`${kind} has no activation manifest`);
  return files;
}

/**
 * Keeps the order of the list and stops at the first bad entry. The caller's `refuse` decides
 * whether the particular reason is shown.
 */
function parseEntries(list: unknown[], refuse: (what: string) => Error): ManifestFileEntry[] {
  const seen = new Set<string>();
  return list.map((entry) => {
    if (!isRecord(entry) || !hasExactKeys(entry, ['relativePath', 'size', 'sha256'])) {
      throw refuse('an invalid file entry');
    }
    const { relativePath, size, sha256 } = entry;
    // Paths are compared letter by letter, so a second entry with the same spelling is refused,
    // and one that differs in case is not.
    if (!isSafeRelativePath(relativePath) || seen.has(relativePath)) throw refuse('an unsafe file path');
    // Turns down zero, negative numbers, fractions such as 1.5, and anything from 2 ** 53 up,
    // where integers are no longer exact.
    if (typeof size !== 'number' || !Number.isSafeInteger(size) || size <= 0) throw refuse('an invalid file size');
    if (!isSha256Hex(sha256)) throw refuse('an invalid file digest');
    seen.add(relativePath);
    return { relativePath, size, sha256 };
  });
}
