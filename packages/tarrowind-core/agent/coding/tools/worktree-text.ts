/*
 * Reads one text file of a worktree and gives its content together with a hash and its permission
 * bits. The root is checked before the path is opened inside it, and the size before the bytes are
 * asked for.
 */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { FileRefusal } from '../../project-files/file-refusal.ts';
import { isCanonical, openInside, readOpened } from '../../project-files/open-inside.ts';

export const LINKED_WORKTREE_PATH = 'Symlink paths are not available to coding tools.';
const UNFIT = 'The file is linked, nonregular or exceeds the configured size limit.';
const REFUSALS = { linked: LINKED_WORKTREE_PATH, irregular: 'Use a regular file.', hardLinked: UNFIT };

/**
 * Has a type of its own because its sentence is also used for hard links, so the text cannot tell
 * the two apart.
 */
export class FileTooLarge extends FileRefusal {}

/** A byte order mark stays in the text, or an edit would drop it. */
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

export async function assertRootInPlace(root: string): Promise<void> {
  if (!(await isCanonical(root))) throw new FileRefusal('The worktree root changed.');
}

export async function readWorktreeText(
  root: string,
  path: string,
  maxBytes: number,
): Promise<{ content: string; sha256: string; mode: number }> {
  await assertRootInPlace(root);
  await using file = await openInside(root, path, REFUSALS);
  if (file.size > maxBytes) throw new FileTooLarge(UNFIT);
  const bytes = await readOpened(file);
  if (!bytes || bytes.includes(0)) throw new FileRefusal('Read a smaller UTF-8 text file.');
  // Bytes that are not UTF-8 make the decoder throw instead of being replaced. The mask keeps the
  // permission bits: 0o100644 becomes 0o644.
  return { content: utf8.decode(bytes), sha256: sha256Hex(bytes), mode: Number(file.status.mode) & 0o777 };
}
