/**
 * Writes a journal so that a kill at any moment leaves its old text or a whole copy of the new one: the text is first
 * published under a write-ahead name, then put into the journal, and only then is that name removed.
 */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flush, write } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { MAX_JOURNAL_BYTES } from '../bounded-reads.ts';
import { assertPathAbsent, assertSameIdentity, type FileIdentity, identityOf } from '../entry-identity.ts';
import { PathFailure } from '../path-failure.ts';
import {
  assertJournalUnchanged,
  assertParentUnchanged,
  holdsText,
  type JournalPlace,
  linkPinned,
  type PinnedFile,
  rewriteFileInPlace,
  unlinkPinned,
} from './journal-folder.ts';
import { newStagingPath, writeAheadPath } from './write-ahead-names.ts';

/** Creates the journal of transaction `id`, or rewrites the one that is `pinned`. Gives the journal's identity. */
export async function writeGuardedFile(
  place: JournalPlace,
  id: string,
  text: string,
  pinned?: FileIdentity,
): Promise<FileIdentity> {
  const { path, label } = place;
  // No reader would take a longer one, and a journal that cannot be read blocks its agent.
  if (Buffer.byteLength(text) > MAX_JOURNAL_BYTES) throw new Error(`${label} is too large`);
  await assertParentUnchanged(place);
  const status = await linkStatus(path);
  if (status && !status.isFile()) throw new PathFailure(`${label} is unsafe`, path);
  if (status && !pinned) throw new Error(`A ${label.toLowerCase()} appeared before the transaction began`);
  if (!status && pinned) throw new Error(`${label} disappeared during recovery`);
  if (status && pinned) assertSameIdentity(identityOf(status), pinned, label);

  const writeAhead = await stageWriteAheadFile(place, writeAheadPath(path, { id, target: pinned }), text);
  if (pinned) await rewriteFileInPlace(place, pinned, text);
  else await linkPinned(place, writeAhead, path, `A ${label.toLowerCase()} appeared before durable publication`);
  const identity = pinned ?? writeAhead.identity;
  await assertJournalUnchanged(place, identity, text);
  await unlinkPinned(place, writeAhead);
  return identity;
}

/** After a failure the staging file is gone; a write-ahead name that it already had stays, for recovery to complete. */
async function stageWriteAheadFile(place: JournalPlace, path: string, text: string): Promise<PinnedFile> {
  const label = `${place.label} write-ahead`;
  await assertPathAbsent(path, `${label} file`);
  let staging: PinnedFile | undefined;
  try {
    await fillNewFile(newStagingPath(path), 0o600, async (file) => {
      const identity = identityOf(await file.handle.stat({ bigint: true }));
      staging = { path: file.path, identity, label: `${label} staging file` };
      await write(file, text);
      await flush(file);
    });
    if (!staging || !(await holdsText(staging.path, text))) throw new Error(`${label} staging changed`);
    await linkPinned(place, staging, path, `${label} file appeared before publication`);
    if (!(await holdsText(path, text))) throw new Error(`${label} file changed`);
  } catch (cause) {
    try {
      if (staging) await unlinkPinned(place, staging);
    } catch (second) {
      throw new Error(`${errorMessage(cause)}; ${label} staging cleanup failed: ${errorMessage(second)}`, { cause });
    }
    throw cause;
  }
  await unlinkPinned(place, staging);
  return { path, identity: staging.identity, label: `${label} file` };
}
