/** What is known about the own memory of the agents other than Claude Code. The texts are shown as they stand. */
import type { ForeignMemoryFacts } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { ANTIGRAVITY_FOLDERS } from '../agents/antigravity/folders.ts';

/**
 * Claude is left out because its folders are scanned, archived and restored by code of their own,
 * while for these hosts there are only instructions to show and sizes to measure. The table below
 * is a Record over this type, so a host added to `SyncedHost` does not compile until it has an
 * entry there. `FOREIGN_HOSTS` takes its order from that table, so moving an entry also moves it
 * on the screen. A host whose entry has no `localDirs` is not measured at all:
 * `measureForeignMemory` then answers that nothing exists, with null for the tokens.
 */
export type ForeignHost = Exclude<SyncedHost, 'claude'>;

/** `localDirs` are the folders that are measured, and begin with "~/". */
export const nativeMemoryFacts: Record<ForeignHost, ForeignMemoryFacts & { localDirs?: string[] }> = {
  cursor: {
    native: 'Memories',
    storedAt: 'nowhere — removed from current builds (was server-side, gated on Privacy Mode off)',
    hasToggle: false,
    removed:
      'Cursor removed the Memories feature in 2.1.x (Nov 2025) — current Cursor (3.x) has no native auto-memory to turn off.',
    steps:
      'Nothing to turn off. On a build from before 2.1.x with old memories to salvage, use Cmd/Ctrl+Shift+P → "Export memories" to save them as `.mdc` files for your Rules (`.cursor/rules/`).',
    verifiedAt: '2026-09-16',
  },
  codex: {
    native: 'Memories (local Codex memories, auto-generated)',
    storedAt: '`~/.codex/memories/` and `~/.codex/memories_v2/`',
    hasToggle: true,
    defaultOff: true,
    steps:
      'Set `memories = false` and `memory_tool = false` under the `[features]` table in `~/.codex/config.toml` — or in the ChatGPT desktop app, Settings → Personalization → turn "Enable memories" off. `/memories` only controls whether later chats use and generate memories, not the global switch; `generate_memories = false` under `[memories]` stops new ones while keeping existing.',
    verifiedAt: '2026-12-31',
    localDirs: ['~/.codex/memories', '~/.codex/memories_v2'],
  },
  windsurf: {
    native: 'Cascade Memories (auto-generated; Windsurf is now Devin Desktop)',
    storedAt: '`~/.codeium/windsurf/memories/`',
    hasToggle: false,
    steps:
      'Open the Customizations icon in Cascade\'s top-right slider menu (or "Devin - Settings" in the bottom-right) to review, edit, and delete memories. There is still no switch to stop auto-generation, so clear it periodically. Memories apply to the legacy Cascade agent only; Devin Local (the default for new tabs) keeps none.',
    verifiedAt: '2026-09-16',
    localDirs: ['~/.codeium/windsurf/memories'],
  },
  antigravity: {
    native: 'Knowledge Items',
    storedAt: '`~/.gemini/antigravity/`, `~/.gemini/antigravity-ide/` and `~/.gemini/antigravity-cli/`',
    hasToggle: false,
    steps:
      'Antigravity no longer documents the Knowledge feature, but items still accumulate in these folders. Review and remove them from the in-product Knowledge panel if your build has one, or prune their `knowledge` directories — there is still no off switch.',
    verifiedAt: '2026-12-31',
    localDirs: ANTIGRAVITY_FOLDERS.map((folder) => `~/${folder}/knowledge`),
  },
};

/** In the order in which they are shown. */
export const FOREIGN_HOSTS = Object.keys(nativeMemoryFacts) as ForeignHost[];
