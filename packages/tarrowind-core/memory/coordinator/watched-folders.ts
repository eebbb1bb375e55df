import { join, resolve } from 'node:path';
import { claudeMemoryCandidates } from '../agents/claude/memory-folders.ts';
import { isHostIncluded, type MemorySyncChoices, memoryHosts } from '../store/state.ts';
import type { SyncWorkspace } from '../store/state-file.ts';

/** The agents' folders in which a change should start a pass. */
export function watchedFolders({ home, ferylRoot }: SyncWorkspace, choices: MemorySyncChoices): string[] {
  const root = resolve(ferylRoot);
  const memories = {
    claude: claudeMemoryCandidates(home, [root]).candidates,
    codex: [join(home, '.codex', 'memories')],
    antigravity: [join(home, '.gemini', 'antigravity', 'knowledge')],
    windsurf: [join(home, '.codeium', 'windsurf', 'memories')],
  };
  const plans = [...['.claude', '.cursor', '.codex'].map((agent) => join(home, agent)), join(root, '.cursor')];
  return [
    ...memoryHosts.flatMap((host) => (isHostIncluded(choices, host) ? memories[host] : [])),
    ...(choices.plansEnabled ? plans.map((folder) => join(folder, 'plans')) : []),
  ].sort();
}
