/*
 * Lists the folders to watch for one checkout. Candidates are gathered for all agents first, and
 * the user's choices then decide which are kept: memories by agent, plans by a single switch.
 */
import { join, resolve } from 'node:path';
import { memoryHosts, type PreviewHost, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { ANTIGRAVITY_FOLDERS } from '../agents/antigravity/folders.ts';
import { claudeMemoryCandidates, claudeMemoryRoots } from '../agents/claude/memory-folders.ts';
import { isHostIncluded, type MemorySyncChoices } from '../store/state.ts';
import type { SyncWorkspace } from '../store/state-file.ts';

/** The agents' folders in which a change should start a pass. */
export async function watchedFolders(
  { home, ferylRoot }: SyncWorkspace,
  choices: MemorySyncChoices,
): Promise<string[]> {
  const root = resolve(ferylRoot);
  const memories: Record<PreviewHost, string[]> = {
    claude: claudeMemoryCandidates(home, await claudeMemoryRoots(home, root)).candidates,
    codex: [join(home, '.codex', 'memories'), join(home, '.codex', 'memories_v2')],
    antigravity: ANTIGRAVITY_FOLDERS.map((folder) => join(home, folder, 'knowledge')),
    windsurf: [join(home, '.codeium', 'windsurf', 'memories')],
  };
  // The record type demands an entry for each agent, so one without a plans folder to watch has an
  // empty list.
  const plans: Record<SyncedHost, string[]> = {
    claude: [join(home, '.claude', 'plans')],
    codex: [join(home, '.codex', 'plans')],
    cursor: [join(home, '.cursor', 'plans'), join(root, '.cursor', 'plans')],
    antigravity: [],
    windsurf: [],
  };
  // Plans are not filtered by agent: leaving Codex out drops its memories but not its plans
  // folder. Sorting makes the result independent of the order of the agents above.
  return [
    ...memoryHosts.flatMap((host) => (isHostIncluded(choices, host) ? memories[host] : [])),
    ...(choices.plansEnabled ? Object.values(plans).flat() : []),
  ].sort();
}
