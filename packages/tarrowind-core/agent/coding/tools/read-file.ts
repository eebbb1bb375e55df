/*
 * Gives the model a tool that reads one text file of the worktree, together with the hash that a
 * later edit has to quote.
 */
import { checkRepoRelativePath } from '../../project-files/repo-paths.ts';
import { defineStrictTool, refusing, strictFields, strictObjectSchema } from './strict-tool.ts';
import { requirePermission, type ToolAccess } from './tool-access.ts';
import { readWorktreeText } from './worktree-text.ts';

/**
 * Shared with the edit tool.
 */
export const PATH_SCHEMA = { type: 'string', minLength: 1, maxLength: 4096 };

export function readFileTool(access: ToolAccess, maxFileBytes: number) {
  return defineStrictTool({
    name: 'read_file',
    description: 'Read a UTF-8 file in this run’s isolated worktree and return its content hash.',
    inputSchema: strictObjectSchema({ path: PATH_SCHEMA }, ['path']),
    parse: (input) => ({ path: checkRepoRelativePath(strictFields(input, ['path']).path) }),
    async run({ path }, call) {
      // Asked first, so a declined read does not touch the file.
      await requirePermission(access, { kind: 'read', input: { path } }, call);
      // A FileRefusal, say for a file over the limit, should reach the model as something it can
      // mend.
      const { content, sha256 } = await refusing(() => readWorktreeText(access.workspace.root, path, maxFileBytes));
      return { path, content, sha256 };
    },
  });
}
