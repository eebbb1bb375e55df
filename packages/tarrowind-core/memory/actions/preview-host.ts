/*
 * Reads one agent's memory as it is now and shows, item by item, whether the sync would take it.
 * The picks and held texts come from the state as it was before the read. The only thing written
 * is the host's entry, with the time of the preview.
 */
import type { ItemPick } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { HostPreview, PreviewItem } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { readHostMemory } from '../agents/read-agents.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { isHostIncluded } from '../store/state.ts';
import { readMemorySyncState, type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';
import { excerptOf } from '../sync/report.ts';

/** Shows what the sync would take from an agent, and notes that the user has seen it. Nothing is uploaded. */
export async function previewMemoryHost(workspace: SyncWorkspace, host: PreviewHost): Promise<HostPreview> {
  const { home, ferylRoot: root } = workspace;
  const state = await readMemorySyncState(workspace);
  const includeGlobal = state.hosts.codex?.includeGlobal === true;
  const read = await readHostMemory(host, { home, root, includeGlobal });
  await updateMemorySyncState(workspace, (latest) => {
    // Taken from the latest state, not the copy read above, so a choice stored during the read
    // isn't overwritten.
    const included = isHostIncluded(latest, host);
    latest.hosts[host] = { ...latest.hosts[host], included, previewedAt: new Date().toISOString() };
  });

  const { status, flags, notes, experimental, counts, skipped } = read;
  const items = read.items.map((item): PreviewItem => {
    const { item_key, content_hash } = item;
    const held = state.heldTexts[content_hash];
    // What was left out is so under a new name too, before the next pass has seen that.
    if (!held?.left_out) return previewItem(item, state.items[item_key] ?? null);
    // The held text wins over a pick stored under the item's key. It counts as reworded when the
    // decision it belongs to was made about a text with another hash.
    return { ...previewItem(item, 'exclude'), ...(held.of !== content_hash && { reworded: true }) };
  });
  return { host, status, flags, notes, experimental, counts, skipped, included: isHostIncluded(state, host), items };
}

function previewItem(item: HostItem, pick: ItemPick): PreviewItem {
  const { item_key, title, displayPath, scope, bytes, redactions, content_hash, updated_at } = item;
  const excerpt = excerptOf(item.body);
  // An explicit pick beats the scope: "include" takes an item from outside the root, "exclude"
  // drops one inside it. With null, only in_root is eligible.
  const eligible = pick ? pick === 'include' : scope === 'in_root';
  return { item_key, title, displayPath, scope, bytes, redactions, excerpt, content_hash, updated_at, pick, eligible };
}
