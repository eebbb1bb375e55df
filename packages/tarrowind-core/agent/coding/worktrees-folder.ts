import { join } from 'node:path';

/**
 * Where models have their worktrees, and where it is noted what runs for a task. A start after a kill clears up there.
 * @param directory the agent service's own
 */
export function worktreesFolder(directory: string): string {
  return join(directory, 'coding-worktrees');
}
