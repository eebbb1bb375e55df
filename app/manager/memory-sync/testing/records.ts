/** What the shell tells the memory-sync screen, for a project in everyday use. */
import type { OverCapEntry } from '@tarrowind/shared/app-records/agent-files.ts';
import type { FerylView, MemorySyncPlanItem, MemorySyncSkillRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { HostPreview, PreviewItem } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { HASH, reportOf } from '@tarrowind/shared/testing/memory-sync-reports.ts';

/**
 * In one view the codex, antigravity and windsurf entries all hold this very object, and so does
 * every later view. Give a test its own hosts through the prefs argument instead of changing an
 * entry in place.
 */
const NOT_INCLUDED = { included: false, previewedAt: null, includeGlobal: false };

/**
 * The two arguments merge at different depths. The second fills in single preferences over the
 * defaults, while the first is spread last and replaces whole top-level fields, so a prefs given
 * in the first argument discards both the default preferences and the second argument.
 */
export function viewOf(changes: Partial<FerylView> = {}, prefs: Partial<FerylView['prefs']> = {}): FerylView {
  const claude = { ...NOT_INCLUDED, included: true };
  return {
    mode: 'feryl',
    ferylRoot: '/work/harbor-shop',
    running: false,
    lastReport: reportOf(),
    prefs: {
      hosts: { claude, codex: NOT_INCLUDED, antigravity: NOT_INCLUDED, windsurf: NOT_INCLUDED },
      plansEnabled: true,
      skillsEnabled: true,
      agentsMd: null,
      agentsMdPrompt: 'none',
      items: {},
      ...prefs,
    },
    ...changes,
  };
}

/**
 * The title is also the key and the tail of the one item key: capEntry('Baskets') has the key
 * Baskets and the item key claude:memory:Baskets. Two entries in one list therefore need different
 * titles or a key of their own.
 */
export function capEntry(title: string, changes: Partial<OverCapEntry> = {}): OverCapEntry {
  const item_keys = [`claude:memory:${title}`];
  return { key: title, title, vextal_hosts: ['claude'], sources_total: 1, item_keys, picked: false, ...changes };
}

export function planItem(title: string, changes: Partial<MemorySyncPlanItem> = {}): MemorySyncPlanItem {
  // The item key follows the title, but the path is the same for every plan. A test that looks for
  // a row by its path must pass its own.
  const place = { item_key: `cursor:plan:${title}`, host: 'cursor', displayPath: '~/.cursor/plans/baskets.plan.md' };
  return { ...place, title, scope: 'in_root', pick: 'included', plan_key: null, ...changes };
}

export function skillOf(name: string, changes: Partial<MemorySyncSkillRow> = {}): MemorySyncSkillRow {
  // availability and unavailableIn are set separately and neither is computed from the other, so a
  // test that changes one has to change the other to match.
  const others = { codex: false, antigravity: false, windsurf: false, copilot: false, gemini_cli: false };
  return {
    key: name,
    name,
    content_hash: HASH,
    copies: [{ item_key: name, displayPath: `~/.claude/skills/${name}/SKILL.md`, locationId: 'claude-user' }],
    availability: { claude: true, cursor: true, ...others },
    unavailableIn: ['codex'],
    valid: true,
    issues: [],
    resources: [],
    document_id: null,
    state: 'synced',
    ...changes,
  };
}

/**
 * Only the key and the title vary by default; the hash, size and excerpt are shared by all items
 * made here.
 */
export function previewItem(title: string, changes: Partial<PreviewItem> = {}): PreviewItem {
  return {
    item_key: `codex:memory:${title}`,
    title,
    displayPath: '~/.codex/memories/MEMORY.md',
    scope: 'in_root',
    bytes: 1536,
    redactions: 0,
    excerpt: 'The basket test fails around midnight UTC unless its clock is frozen.',
    content_hash: HASH,
    updated_at: null,
    pick: null,
    eligible: true,
    ...changes,
  };
}

export function previewOf(changes: Partial<HostPreview> = {}): HostPreview {
  const read = { flags: [], notes: [], experimental: false, counts: {}, skipped: [] };
  // The changes win over everything before them. A new items list replaces the default item
  // instead of joining it, and a new host leaves that item's codex key as it was.
  return { host: 'codex', status: 'waiting', included: false, items: [previewItem('Flaky test')], ...read, ...changes };
}
