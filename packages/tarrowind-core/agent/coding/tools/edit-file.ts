/*
 * Gives the model a tool that creates or replaces one file of the worktree, provided the file is
 * still what the model last read. The target is checked before the user is asked, again after the
 * answer, and a last time just before the new content takes its place. The content is first
 * written in full to a temporary file beside the target and then moved there in one step, so a
 * reader does not meet half a file. Up to the claim, a mismatch goes back to the model as a
 * refusal; later failures leave as they are, because the file may have changed.
 */
import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { flush, link, rename, setModeOfOpenFile, unlink, write } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { FileRefusal } from '../../project-files/file-refusal.ts';
import { type OpenedFolder, openFolderInside } from '../../project-files/open-inside.ts';
import { checkRepoRelativePath } from '../../project-files/repo-paths.ts';
import { type ToolContext, ToolRefusal } from '../../run-loop/tool.ts';
import type { CodingClaim } from '../ownership/coding-claim.ts';
import type { FileEdit } from '../ownership/edit-lease.ts';
import { PATH_SCHEMA } from './read-file.ts';
import { defineStrictTool, refusing, strictFields, strictObjectSchema } from './strict-tool.ts';
import { assertOwnCall, requirePermission, type ToolAccess, withCodingClaim } from './tool-access.ts';
import { assertRootInPlace, LINKED_WORKTREE_PATH, readWorktreeText } from './worktree-text.ts';

/**
 * Readable and writable for the owner alone.
 */
const NEW_FILE_MODE = 0o600;

/**
 * The limit is in bytes, so `é` counts as two; the schema's `maxLength` counts characters and can
 * let through what this refuses.
 */
export function isEditContent(content: unknown, maxBytes: number): content is string {
  return typeof content === 'string' && Buffer.byteLength(content) <= maxBytes && !content.includes('\0');
}

/**
 * Null is a statement of its own: the file must not exist yet.
 */
export function isExpectedHash(value: unknown): value is string | null {
  return value === null || isSha256Hex(value);
}

export function editFileTool(access: ToolAccess, maxFileBytes: number) {
  const { root } = access.workspace;

  /** Fails unless the target is what the model takes it for. Gives the permissions that the new content shall have. */
  async function checkTarget({ path, expectedHash }: FileEdit): Promise<number> {
    if (expectedHash === null) {
      await using folder = await openFolderOf(root, path);
      if (!(await linkStatus(join(folder.path, basename(path))))) return NEW_FILE_MODE;
      throw new FileRefusal('The new file already exists. Read it before editing.');
    }
    // An existing file passes on its mode, so an executable script stays executable after the
    // edit.
    const { sha256, mode } = await readWorktreeText(root, path, maxFileBytes);
    if (sha256 !== expectedHash) throw new FileRefusal('The file changed; read its current content before editing.');
    return mode;
  }

  async function change(edit: FileEdit, mode: number, claim: CodingClaim, call: ToolContext) {
    const { path, content } = edit;
    const isNew = edit.expectedHash === null;
    await using folder = await openFolderOf(root, path);
    const target = join(folder.path, basename(path));
    // In the target's own folder, because neither a rename nor a link can cross file systems. The
    // random part keeps two edits apart.
    const temporary = join(folder.path, `.vextal-edit-${randomUUID()}.tmp`);
    try {
      await fillNewFile(temporary, mode, async (file) => {
        // The umask may take bits away when a file is created: 0o664 under a umask of 0o022
        // becomes 0o644. Setting the mode on the open file restores them.
        if (!isNew) await setModeOfOpenFile(file, mode);
        await write(file, content);
        await flush(file);
      });
      await claim.beforeWrite?.();
      // Looked at again because the writing took time, and another program may have changed the
      // target meanwhile.
      await checkTarget(edit);
      assertOwnCall(access, call);
      claim.assertCurrent?.();
      // Unlike a rename, a link cannot replace a file that has appeared since the last look.
      await (isNew ? link : rename)(temporary, target);
      try {
        // After a link the content has two names. The temporary one goes before the file is read
        // back.
        if (isNew) await unlink(temporary);
        // Read back through the path, so the hash that goes into the claim is that of the file in
        // place, not of the text in memory.
        const { sha256 } = await readWorktreeText(root, path, maxFileBytes);
        if (sha256 !== sha256Hex(content)) throw new Error('The resulting content changed.');
        await claim.complete({ operationId: call.operationId, hashes: { [path]: sha256 } });
        return { path, sha256 };
      } catch {
        // From the move onwards, each failure gets this message, for the new content may already
        // be there.
        throw new Error('The file may have changed but its claim receipt is unconfirmed. Reconcile before retrying.');
      }
    } finally {
      // After a successful edit there is nothing left to remove. An error here is dropped so that
      // it does not hide the real outcome.
      await removeFile(temporary).catch(() => {});
    }
  }

  return defineStrictTool({
    name: 'edit_file',
    description:
      'Create or replace one worktree file. Supply its exact last-read SHA-256, or null only for a new file.',
    inputSchema: strictObjectSchema(
      {
        path: PATH_SCHEMA,
        expectedHash: { type: ['string', 'null'], pattern: '^[a-f0-9]{64}$' },
        content: { type: 'string', maxLength: maxFileBytes },
      },
      ['path', 'expectedHash', 'content'],
    ),
    parse(input): FileEdit {
      const { expectedHash, content, ...fields } = strictFields(input, ['path', 'expectedHash', 'content']);
      const path = checkRepoRelativePath(fields.path);
      if (!isExpectedHash(expectedHash)) throw new ToolRefusal('An exact content hash is required.');
      if (!isEditContent(content, maxFileBytes)) throw new ToolRefusal('Use bounded UTF-8 content.');
      return { path, expectedHash, content };
    },
    async run(edit, call) {
      assertOwnCall(access, call);
      // Before the user is asked, and again after: until the claim, an old hash is a slip that the model can mend.
      await refusing(() => checkTarget(edit));
      // The answer may take long, which is why the mode is taken from the check that follows and
      // not from the one before.
      await requirePermission(access, { kind: 'edit', input: edit }, call);
      const mode = await refusing(() => checkTarget(edit));
      return withCodingClaim(access, [edit.path], call, (claim) => change(edit, mode, claim, call));
    },
  });
}

async function openFolderOf(root: string, path: string): Promise<OpenedFolder> {
  await assertRootInPlace(root);
  // Drops the last part of the path: `src/a.js` opens `src`, and `a.js` opens the root itself.
  // Missing folders are not created.
  return openFolderInside(root, path.split('/').slice(0, -1).join('/'), LINKED_WORKTREE_PATH).catch((error) => {
    throw errorCode(error) === 'ENOENT' ? new FileRefusal('A new file must go into an existing folder.') : error;
  });
}
