/** The one way to each agent's readers. */
import type { PreviewHost, SyncedHost } from '@tarrowind/shared/memory-agents.ts';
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

/**
 * The type demands a reader for each synced host, and the order here is the order of the results.
 * Cursor's reader takes no settings and still fits, since a function may have fewer parameters
 * than its type.
 */
const PLAN_READERS: Record<SyncedHost, typeof readClaudePlans> = {
  cursor: readCursorPlans,
  claude: readClaudePlans,
  codex: readCodexPlans,
  antigravity: readAntigravityPlans,
  windsurf: readWindsurfPlans,
};

/** `includeGlobal`: also what Codex remembers beyond any one repository. */
export async function readHostMemory(
  host: PreviewHost,
  { home, root, includeGlobal = false }: { home: string; root: string; includeGlobal?: boolean },
): Promise<HostReadResult> {
  // There is no default branch, so the compiler can point out a host that has no case.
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

/**
 * `settings` goes to every reader as it is; if the caller leaves it out, they get undefined.
 */
export async function readAllPlans(home: string, root: string, settings?: ClaudeSettings): Promise<HostReadResult[]> {
  const reads: HostReadResult[] = [];
  // Each read waits for the one before it, and one that throws ends the whole call without partial
  // results.
  for (const read of Object.values(PLAN_READERS)) reads.push(await read(home, root, settings));
  return reads;
}
