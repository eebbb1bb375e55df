/** The tools through which a model works in one worktree. They know nothing of approvals, the broker or identities. */
import { isAbsolute } from 'node:path';
import { isCanonical } from '../../project-files/open-inside.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import { hasWorktreePointer, isIsolatedWorktree } from '../isolated-worktree.ts';
import { type DelegationRules, delegateTool } from './delegate.ts';
import { editFileTool } from './edit-file.ts';
import { readFileTool } from './read-file.ts';
import { type CommandRules, runCommandTool } from './run-command.ts';
import { searchFilesTool } from './search-files.ts';
import { boundedLimit } from './strict-tool.ts';
import type { ToolAccess } from './tool-access.ts';

const MIB = 1024 * 1024;

export interface CodingToolsOptions extends ToolAccess {
  /** Of a file that is read or written; 1 MiB unless given. */
  maxFileBytes?: number;
  /**
   * Left out, there is no `run_command` tool, and its limits are not checked.
   */
  commands?: CommandRules | undefined;
  delegation?: DelegationRules;
  /** A search neither shows nor enters what fails it. */
  visiblePath?: (path: string) => boolean;
}

/**
 * Checks the worktree and then the limits before it makes a tool, so a bad configuration fails
 * here and not in the middle of a task. All tools share the same `options` as their access.
 */
export async function buildCodingTools(options: CodingToolsOptions): Promise<ModelTool[]> {
  const { workspace, commands, delegation, maxFileBytes = MIB, visiblePath = () => true } = options;
  const { root, repository } = workspace;
  // If root and repository were the same folder, edits would land in the user's own checkout.
  if (!isIsolatedWorktree(workspace) || root === repository || !(await isCanonical(root))) {
    throw new Error('An isolated native-agent worktree is required.');
  }
  // In a linked worktree, Git keeps a `.git` file that points to the repository, where a main
  // checkout has a folder.
  if (!(await hasWorktreePointer(root))) throw new Error('The coding root is not a separate Git worktree.');
  checkLimits(maxFileBytes, commands, delegation);
  // Missing tools are undefined and filtered out; delegateTool also gives undefined when no
  // provider has a factory.
  return [
    readFileTool(options, maxFileBytes),
    editFileTool(options, maxFileBytes),
    searchFilesTool(options, maxFileBytes, visiblePath),
    commands && runCommandTool(options, commands),
    delegation && delegateTool(options, delegation),
  ].filter((tool) => tool !== undefined);
}

function checkLimits(maxFileBytes: number, commands?: CommandRules, delegation?: DelegationRules): void {
  boundedLimit(maxFileBytes, 8 * MIB);
  if (commands) {
    boundedLimit(commands.timeoutMs, 120_000);
    boundedLimit(commands.maxOutputBytes, MIB);
    const paths = commands.allowedExecutables;
    // An empty list would leave a tool that can run nothing, and a bare name such as `node` would
    // depend on the search path.
    if (paths.length === 0 || !paths.every(isAbsolute)) throw new Error('Configure exact executable paths.');
  }
  if (delegation) {
    // No time limit, whether null or left out, is checked as 1 and so passes. The upper bound is
    // the longest delay a Node timer takes; a longer one would fire almost at once.
    boundedLimit(delegation.timeoutMs ?? 1, 2 ** 31 - 1);
    boundedLimit(delegation.maxOutputBytes, MIB);
  }
}
