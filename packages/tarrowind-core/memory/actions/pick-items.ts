import type { ItemPick } from '@tarrowind/shared/app-records/memory-sync.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { readItems } from '../agents/read-items.ts';
import { marksIn, REWORDED, shareTaken, shareTold, traceOf } from '../consolidation/rewording.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { holdText, shareAgain, tellApart } from '../store/held-texts.ts';
import type { MemorySyncChoices } from '../store/state.ts';
import { readMemorySyncState, type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';
import { saidIn } from '../sync/held-back/decide-texts.ts';

/** Stores whether items take part in the sync. What is left out is the text, so it is noted beside the key. */
export async function storeItemPicks(workspace: SyncWorkspace, itemKeys: string[], pick: ItemPick): Promise<void> {
  const usable = itemKeys.length >= 1 && itemKeys.length <= 100 && itemKeys.every((key) => key && key.length <= 512);
  if (!usable) throw new Failure(UNEXPLAINED, 'Invalid item key.');
  const otherKeys = pick === 'exclude' ? await othersOfTheirNotes(workspace, itemKeys) : [];
  const read = await readItems(workspace.home, workspace.ferylRoot, [...itemKeys, ...otherKeys]);
  const present = read.filter(({ item_key }) => itemKeys.includes(item_key));
  const presentKeys = new Set(present.map(({ item_key }) => item_key));
  await updateMemorySyncState(workspace, (state) => {
    if (pick !== 'exclude') {
      const gone = itemKeys.filter((key) => !presentKeys.has(key));
      const stoodThere = Object.entries(state.heldTexts).filter(([, held]) =>
        held.item_keys.some((key) => gone.includes(key)),
      );
      shareAgain(state, [...present.map(({ content_hash }) => content_hash), ...stoodThere.map(([hash]) => hash)]);
    }
    // What it has of held-back texts is wanted as it stands now.
    if (pick === 'include') for (const item of present) tellApart(state, item, decisionsToldBy(item, state));
    for (const key of itemKeys) {
      if (pick) state.items[key] = pick;
      else delete state.items[key];
    }
    if (pick !== 'exclude') return;
    for (const item of present) holdText(state, item, { left_out: true });
    // Or a pass would take one that has the same words for a copy. Any other may have become a held text since.
    const words = new Set(present.map(({ body }) => traceOf(body)));
    const decisions = present.flatMap(({ content_hash }) => state.heldTexts[content_hash]?.of ?? []);
    for (const item of read) {
      const isLeftOut = state.items[item.item_key] === 'exclude' || state.heldTexts[item.content_hash];
      if (!isLeftOut && words.has(traceOf(item.body))) tellApart(state, item, decisions);
    }
  });
}

/** Those about texts that an item has words of, or waits for. */
function decisionsToldBy(item: HostItem, { heldTexts, undecided }: MemorySyncChoices): string[] {
  const { words, passages } = saidIn(item);
  const waitsFor = undecided[item.content_hash]?.from ?? [];
  return Object.entries(heldTexts).flatMap(([hash, { of, trace }]) => {
    const held = marksIn(trace);
    const isTold = Math.max(shareTold(held, passages), shareTaken(held, words)) >= REWORDED;
    return isTold || waitsFor.includes(hash) ? of : [];
  });
}

/** What was one note with the items that are left out, and is not. */
async function othersOfTheirNotes(workspace: SyncWorkspace, itemKeys: readonly string[]): Promise<string[]> {
  const { lastReport } = await readMemorySyncState(workspace);
  const rows = [...(lastReport?.notes ?? []), ...(lastReport?.plans ?? [])];
  const theirs = rows.filter(({ item_keys }) => item_keys.some((key) => itemKeys.includes(key)));
  return theirs.flatMap(({ item_keys }) => item_keys).filter((key) => !itemKeys.includes(key));
}
