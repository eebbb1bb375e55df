import type { ItemPick } from '@tarrowind/shared/app-records/memory-sync.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { readItems } from '../agents/read-items.ts';
import { holdText, shareAgain } from '../store/held-texts.ts';
import { type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';

/** Stores whether items take part in the sync. What is left out is the text, so it is noted beside the key. */
export async function storeItemPicks(workspace: SyncWorkspace, itemKeys: string[], pick: ItemPick): Promise<void> {
  const usable = itemKeys.length >= 1 && itemKeys.length <= 100 && itemKeys.every((key) => key && key.length <= 512);
  if (!usable) throw new Failure(UNEXPLAINED, 'Invalid item key.');
  const present = await readItems(workspace.home, workspace.ferylRoot, itemKeys);
  const presentKeys = new Set(present.map(({ item_key }) => item_key));
  await updateMemorySyncState(workspace, (state) => {
    if (pick !== 'exclude') {
      const gone = itemKeys.filter((key) => !presentKeys.has(key));
      const stoodThere = Object.entries(state.heldTexts).filter(([, held]) =>
        held.item_keys.some((key) => gone.includes(key)),
      );
      shareAgain(state, [...present.map(({ content_hash }) => content_hash), ...stoodThere.map(([hash]) => hash)]);
    }
    for (const key of itemKeys) {
      if (pick) state.items[key] = pick;
      else delete state.items[key];
    }
    if (pick !== 'exclude') return;
    for (const item of present) holdText(state, item, { left_out: true });
  });
}
