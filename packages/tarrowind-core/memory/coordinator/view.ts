/*
 * Maps the stored sync state to the preferences of the screen, agent by agent, and changes nothing
 * in it.
 */
import type { FerylPreferences } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { isHostIncluded, type MemorySyncState } from '../store/state.ts';

/** The user's choices as the screen shows them, with the defaults filled in. */
export function preferencesOf(state: MemorySyncState): FerylPreferences {
  // An agent may have no entry in the state yet: it then counts as never previewed, and its global
  // memories stay out unless the stored value is exactly true.
  const of = (host: PreviewHost) => ({
    included: isHostIncluded(state, host),
    previewedAt: state.hosts[host]?.previewedAt ?? null,
    includeGlobal: state.hosts[host]?.includeGlobal === true,
  });
  return {
    hosts: { claude: of('claude'), codex: of('codex'), antigravity: of('antigravity'), windsurf: of('windsurf') },
    plansEnabled: state.plansEnabled,
    skillsEnabled: state.skillsEnabled,
    agentsMd: state.delivery.agentsMd,
    agentsMdPrompt: state.delivery.prompt,
    items: { ...state.items },
  };
}
