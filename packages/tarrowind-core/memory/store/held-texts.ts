/** The texts that the user left out or forgot. By them a decision is known again, wherever its text has gone. */
import { traceOf } from '../consolidation/rewording.ts';
import type { HostItem } from '../host-files/host-items.ts';
import type { HeldText, MemorySyncChoices } from './state.ts';

const MOST_EARLIER_WORDINGS = 20;

type Decision = Pick<HeldText, 'of' | 'left_out'>;
type Choices = Pick<MemorySyncChoices, 'items' | 'heldTexts'>;

/** Notes where a text that is held back stands, and by which decision if not by one about that very text. */
export function holdText({ heldTexts }: Choices, item: HostItem, decision: Partial<Decision> = {}): void {
  const { item_key, content_hash, body } = item;
  const known = heldTexts[content_hash];
  const { of = known?.of ?? content_hash, left_out = known?.left_out } = decision;
  const item_keys = [...new Set([...(known?.item_keys ?? []), item_key])];
  heldTexts[content_hash] = { of, ...(left_out && { left_out }), item_keys, trace: known?.trace ?? traceOf(body) };
  const earlier = Object.keys(heldTexts).filter((hash) => {
    const held = heldTexts[hash];
    return held?.of === of && held.item_keys.length === 0;
  });
  for (const hash of earlier.slice(0, -MOST_EARLIER_WORDINGS)) delete heldTexts[hash];
}

/** Takes back that texts were left out: in every wording, and wherever they stand. */
export function shareAgain({ heldTexts, items }: Choices, hashes: readonly string[]): void {
  const decisions = new Set(hashes.flatMap((hash) => heldTexts[hash]?.of ?? []));
  for (const [hash, { of, left_out, item_keys }] of Object.entries(heldTexts)) {
    if (!left_out || !decisions.has(of)) continue;
    delete heldTexts[hash];
    for (const itemKey of item_keys) if (items[itemKey] === 'exclude') delete items[itemKey];
  }
}
