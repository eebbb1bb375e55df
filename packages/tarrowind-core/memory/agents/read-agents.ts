/** The one way to each agent's readers. */
import type { PreviewHost } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { HostReadResult } from '../host-files/host-items.ts';
import { readAntigravityKnowledge } from './antigravity/knowledge.ts';
import { readAntigravityPlans } from './antigravity/plans.ts';
import { readClaudeMemory } from './claude/memory.ts';
import { readClaudePlans } from './claude/plans.ts';
import { type ClaudeSettings, readClaudeSettings } from './claude/settings.ts';
import { readCodexMemory } from './codex/memory.ts';
import { readCodexPlans } from './codex/plans.ts';
import { readCursorPlans } from './cursor/plans.ts';
import { readWindsurfMemory } from './windsurf/memories.ts';
import { readWindsurfPlans } from './windsurf/plans.ts';

/** `includeGlobal`: also what Codex remembers beyond any one repository. */
export async function readHostMemory(
  host: PreviewHost,
  { home, root, includeGlobal = false }: { home: string; root: string; includeGlobal?: boolean },
): Promise<HostReadResult> {
  switch (host) {
    case 'claude':
      return readClaudeMemory(home, root, await readClaudeSettings(home, root));
    case 'codex':
      return readCodexMemory(home, root, includeGlobal);
    case 'antigravity':
      return readAntigravityKnowledge(home);
    case 'windsurf':
      return readWindsurfMemory(home);
  }
}

export async function readAllPlans(home: string, root: string, settings?: ClaudeSettings): Promise<HostReadResult[]> {
  return [
    await readCursorPlans(home, root),
    await readClaudePlans(home, root, settings),
    await readCodexPlans(home, root),
    await readAntigravityPlans(home, root),
    await readWindsurfPlans(home, root),
  ];
}
