/**
 * The exchange of one file for its migrated form. The new text is written beside it, the old file is moved to a holding
 * name, and the new one linked into its place; so the exchange can be undone or completed from whatever is on the disk.
 */
import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { flushFolder, link, rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import {
  assertDirectoryIdentity,
  assertEntryUnchanged,
  assertPathAbsent,
  type FileIdentity,
  identityOf,
  isSameIdentity,
  permissionsOf,
  readEntryIdentity,
} from '../../files/entry-identity.ts';
import { type ContentDescriptor, fileMatchesDescriptor, verifyFileDescriptor } from '../../files/file-contents.ts';
import { resolveStoredPath } from '../../files/home-paths.ts';
import { namePath, PathFailure } from '../../files/path-failure.ts';
import { assertCodexLegacyFileUnchanged, type CodexLegacyFile } from './capture.ts';
import type { CodexLegacyJournal, CodexLegacyMutation, CodexLegacyTransaction } from './journal.ts';

const FILE = 'Codex file';

export class FileSwap {
  readonly #transaction: CodexLegacyTransaction;
  #mutation: CodexLegacyMutation;
  readonly #source: string;
  readonly #holding: string;
  readonly #replacement: string;

  constructor(transaction: CodexLegacyTransaction, mutation: CodexLegacyMutation) {
    this.#transaction = transaction;
    this.#mutation = mutation;
    this.#source = join(transaction.realHome, mutation.sourceRelativeHome);
    this.#holding = join(transaction.realHome, mutation.holdingRelativeHome);
    this.#replacement = join(transaction.realHome, mutation.replacementRelativeHome);
  }

  async migrateCodexLegacyFile(file: CodexLegacyFile): Promise<void> {
    const { mode, original, replacement, sourceIdentity } = this.#mutation;
    await this.#change(() => writeFlushedFile(this.#replacement, file.migrated, mode));
    const replacementIdentity = await readEntryIdentity(this.#replacement, 'file', 'Codex legacy replacement');
    await this.#verifyPinnedFile(this.#replacement, replacementIdentity, replacement);
    await this.#record({ phase: 'replacement-durable', replacementIdentity }, { phase: 'mutating' });

    await assertPathAbsent(this.#holding, 'Codex legacy holding path');
    await assertCodexLegacyFileUnchanged(this.#transaction.realHome, file);
    await this.#change(() => rename(this.#source, this.#holding));
    await this.#verifyPinnedFile(this.#holding, sourceIdentity, original);
    await this.#record({ phase: 'source-held', holdingIdentity: sourceIdentity });

    await assertPathAbsent(this.#source, 'Codex migrated target');
    await this.#verifyPinnedFile(this.#replacement, replacementIdentity, replacement);
    // Unlike a rename, a link fails if Codex has just written a file of that name.
    await this.#change(() => link(this.#replacement, this.#source));
    await this.verifyPublished();
    await this.#record({ phase: 'published', publishedIdentity: replacementIdentity });
  }

  /** Passes only if the file in place is our replacement, unchanged. */
  async verifyPublished(): Promise<void> {
    const { publishedIdentity, replacementIdentity, replacement, sourceRelativeHome } = this.#mutation;
    const status = await this.#look(sourceRelativeHome, `Codex migrated file is unsafe: ${this.#source}`);
    if (!status) throw new PathFailure('Codex migrated file is missing', this.#source);
    await this.#verifyPinnedFile(
      this.#source,
      publishedIdentity ?? replacementIdentity ?? identityOf(status),
      replacement,
    );
  }

  /**
   * Removes the two siblings, after which there is no way back but the backup. The file in place is its owner's again:
   * between a kill and the recovery, Codex or the user may well have written to it.
   */
  async commitCodexMutation(): Promise<void> {
    await this.#removeHolding();
    await this.#removeReplacement('Codex legacy replacement is unsafe');
  }

  /** Puts the old file back. Content that is neither the old nor ours is somebody's work, and is never replaced. */
  async rollBackCodexMutation(): Promise<void> {
    const { original, holdingIdentity, ...paths } = this.#mutation;
    const backup = join(this.#transaction.realHome, paths.backupRelativeHome);
    const isHeld = await this.#look(paths.holdingRelativeHome, 'Codex legacy holding is unsafe');

    // A file that we never moved is as its owner wants it, whatever it holds by now.
    if (isHeld || holdingIdentity) {
      await verifyFileDescriptor(backup, original, 'Codex legacy backup').catch(namePath(backup));
      const isBack = await this.#isOriginalInPlace();
      if (!isBack && !isHeld) {
        const reason = `Codex legacy holding is missing; the verified backup remains at ${backup}`;
        throw new Failure(UNEXPLAINED, reason, { path: backup });
      }
      // Had Codex written or replaced its file just as we moved it, what we hold would still have to come back.
      if (!isBack && holdingIdentity) {
        await assertEntryUnchanged(this.#holding, 'file', holdingIdentity, FILE).catch(namePath(this.#holding));
      }
      // Noted first: once back it is its owner's again, even while another file keeps this recovery from its end.
      await this.#record({ phase: 'pending', holdingIdentity: null });
      await (isBack ? this.#removeHolding() : this.#change(() => rename(this.#holding, this.#source)));
    }
    await this.#removeReplacement('Codex legacy replacement is unsafe during rollback');
  }

  /** False if the place is empty or holds our replacement. Fails on anything else. */
  async #isOriginalInPlace(): Promise<boolean> {
    const { sourceRelativeHome, sourceIdentity, original, replacement } = this.#mutation;
    const unsafe = `Codex rollback preserved unsafe concurrent content at ${this.#source}`;
    const status = await this.#look(sourceRelativeHome, unsafe);
    if (!status) return false;
    if (isSameIdentity(identityOf(status), sourceIdentity)) return true;
    if (await fileMatchesDescriptor(this.#source, original)) return true;
    if (!(await fileMatchesDescriptor(this.#source, replacement))) {
      const reason = `Codex rollback preserved concurrent content at ${this.#source}; the migration backup remains`;
      throw new Failure(UNEXPLAINED, reason, { path: this.#source });
    }
    await this.verifyPublished();
    return false;
  }

  async #removeHolding(): Promise<void> {
    const { holdingRelativeHome, holdingIdentity, sourceIdentity, original } = this.#mutation;
    if (!(await this.#look(holdingRelativeHome, 'Codex legacy holding is unsafe'))) return;
    await this.#verifyPinnedFile(this.#holding, holdingIdentity ?? sourceIdentity, original);
    await this.#change(() => unlink(this.#holding));
  }

  async #removeReplacement(whenUnsafe: string): Promise<void> {
    const { replacementRelativeHome, replacementIdentity, replacement } = this.#mutation;
    const status = await this.#look(replacementRelativeHome, whenUnsafe);
    if (!status) return;
    // Not by its content: once published it is a second name of the user's file, and changes with that. Until its
    // identity is recorded it may be half-written; its name holds our id, and was free when we began.
    const isOurs = replacementIdentity
      ? isSameIdentity(identityOf(status), replacementIdentity)
      : status.size <= replacement.size;
    if (!isOurs) throw new Error(whenUnsafe);
    await this.#change(() => unlink(this.#replacement));
  }

  /** The status of a regular file below the home, or null when there is nothing. */
  async #look(path: string, whenUnsafe: string): Promise<BigIntStats | null> {
    const { realHome } = this.#transaction;
    const refusal = (cause?: unknown) => new Failure(UNEXPLAINED, whenUnsafe, { path: join(realHome, path), cause });
    const status = await resolveStoredPath(realHome, path, 'Codex').catch((cause) => Promise.reject(refusal(cause)));
    if (status && !status.isFile()) throw refusal();
    return status;
  }

  /** A failure here blocks Codex's card until the user has seen to that file. */
  async #verifyPinnedFile(path: string, identity: FileIdentity, content: ContentDescriptor): Promise<void> {
    try {
      await assertEntryUnchanged(path, 'file', identity, FILE);
      await verifyFileDescriptor(path, content, FILE);
      const mode = permissionsOf(await lstat(path, { bigint: true }));
      if (mode !== this.#mutation.mode) throw new Error(`${FILE} permissions changed`);
      await assertEntryUnchanged(path, 'file', identity, FILE);
    } catch (cause) {
      namePath(path)(cause);
    }
  }

  /** One lasting change in the file's folder, while that folder and the journal are the ones that we know. */
  async #change(effect: () => Promise<unknown>): Promise<void> {
    const folder = dirname(this.#source);
    const assertSameFolder = () =>
      assertDirectoryIdentity(folder, this.#mutation.sourceParentIdentity, 'Codex folder').catch(namePath(folder));
    await this.#transaction.journal.assertUnchanged();
    await assertSameFolder();
    await effect();
    await flushFolder(folder);
    await assertSameFolder();
  }

  async #record(changes: Partial<CodexLegacyMutation>, ofJournal: Partial<CodexLegacyJournal> = {}): Promise<void> {
    const { journal } = this.#transaction;
    const next = { ...this.#mutation, ...changes };
    const mutations = journal.record.mutations.map((mutation) => (mutation.role === next.role ? next : mutation));
    await journal.update({ ...ofJournal, mutations });
    this.#mutation = next;
  }
}
