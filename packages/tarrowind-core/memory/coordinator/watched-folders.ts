import { join, resolve } from 'node:path';
import { memoryHosts, type PreviewHost, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { claudeMemoryCandidates } from '../agents/claude/memory-folders.ts';
import { isHostIncluded, type MemorySyncChoices } from '../store/state.ts';
import type { SyncWorkspace } from '../store/state-file.ts';

/** The agents' folders in which a change should start a pass. */
export async function watchedFolders(
  { home, ferylRoot }: SyncWorkspace,
  choices: MemorySyncChoices,
): Promise<string[]> {
  const root = resolve(ferylRoot);
  const { repository_root } = await resolveGitWorkspaceIdentity(root);
  const memories: Record<PreviewHost, string[]> = {
    claude: claudeMemoryCandidates(home, [repository_root, root]).candidates,
    codex: [join(home, '.codex', 'memories')],
    antigravity: [join(home, '.gemini', 'antigravity', 'knowledge')],
    windsurf: [join(home, '.codeium', 'windsurf', 'memories')],
  };
  const plans: Record<SyncedHost, string[]> = {
    claude: [join(home, '.claude', 'plans')],
    codex: [join(home, '.codex', 'plans')],
    cursor: [join(home, '.cursor', 'plans'), join(root, '.cursor', 'plans')],
    antigravity: [],
    windsurf: [],
  };
  return [
    ...memoryHosts.flatMap((host) => (isHostIncluded(choices, host) ? memories[host] : [])),
    ...(choices.plansEnabled ? Object.values(plans).flat() : []),
  ].sort();
}
