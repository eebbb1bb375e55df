/** The texts that the user left out or forgot. By them a decision is known again, wherever its text has gone. */
import { traceOf } from '../consolidation/rewording.ts';
import type { HostItem } from '../host-files/host-items.ts';
import type { HeldText, MemorySyncChoices } from './state.ts';

const MOST_EARLIER_WORDINGS = 20;
const MOST_WANTED = 500;

type Choices = Pick<MemorySyncChoices, 'items' | 'heldTexts' | 'sharedAgain' | 'toldApart' | 'undecided'>;

/** Notes where a text that is held back stands, and by which decision if not by one about that very text. */
export function holdText(choices: Choices, item: HostItem, decision: Partial<HeldText> = {}): void {
  const { heldTexts } = choices;
  const { item_key, content_hash, body } = item;
  const known = heldTexts[content_hash];
  const { of = known?.of ?? content_hash, left_out = known?.left_out } = decision;
  const item_keys = [...new Set([...(known?.item_keys ?? []), item_key])];
  heldTexts[content_hash] = { of, ...(left_out && { left_out }), item_keys, trace: known?.trace ?? traceOf(body) };
  delete choices.sharedAgain[content_hash];
  delete choices.toldApart[content_hash];
  // What is forgotten while it waits goes on waiting if the service never hears of that.
  if (left_out) delete choices.undecided[content_hash];
}

/** Notes that a text is another than what some decisions were about, though it is like that. */
export function tellApart(
  { toldApart }: Choices,
  { item_key, content_hash, body }: Pick<HostItem, 'item_key' | 'content_hash'> & Partial<HostItem>,
  decisions: string[],
): void {
  if (decisions.length === 0) return;
  const { item_keys = [item_key], from = [], trace = body && traceOf(body) } = toldApart[content_hash] ?? {};
  toldApart[content_hash] = { item_keys, from: [...new Set([...from, ...decisions])], ...(trace && { trace }) };
  for (const hash of Object.keys(toldApart).slice(0, -MOST_WANTED)) delete toldApart[hash];
}

/** Of a text that is reworded every day, the latest wordings are enough to know it by, beside the one that was meant. */
export function dropOldWordings(heldTexts: MemorySyncChoices['heldTexts']): void {
  const replaced = Object.entries(heldTexts).filter(([hash, held]) => held.item_keys.length === 0 && held.of !== hash);
  for (const wordings of Map.groupBy(replaced, ([, { of }]) => of).values()) {
    for (const [hash] of wordings.slice(0, -MOST_EARLIER_WORDINGS)) delete heldTexts[hash];
  }
}

/** Takes back that texts were left out, wherever they stand. Another wording that stands beside them was not meant. */
export function shareAgain(choices: Choices, hashes: readonly string[]): void {
  const { heldTexts, sharedAgain, items } = choices;
  const decisions = new Set<string>();
  for (const hash of hashes) {
    const held = heldTexts[hash];
    if (!held) continue;
    decisions.add(held.of);
    sharedAgain[hash] = held.item_keys;
  }
  for (const [hash, { of, left_out, item_keys }] of Object.entries(heldTexts)) {
    const isMeant = hashes.includes(hash) || item_keys.length === 0;
    if (!left_out || !decisions.has(of) || !isMeant) continue;
    delete heldTexts[hash];
    for (const itemKey of item_keys) if (items[itemKey] === 'exclude') delete items[itemKey];
  }
  for (const hash of Object.keys(sharedAgain).slice(0, -MOST_WANTED)) delete sharedAgain[hash];
}
