/**
 * Claude Code's index has a line on each of its files. When somebody deletes or renames one by hand, the line stays and
 * still tells of it.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { holdText } from '../../store/held-texts.ts';
import { lastSourceHash } from '../../store/state.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import type { Here } from './held-places.ts';
import { knownTextOf } from './later-wordings.ts';

/** Holds back the lines on files whose text was held back, unless the user wants such a line shared. */
export async function holdLinesOnLostFiles(run: Run, here: Here): Promise<void> {
  const { state, suppressions } = run;
  const { heldTexts, items: picks, keys, docs } = state;
  const lines = here.items.filter(({ linked_key, content_hash }) => linked_key && !heldTexts[content_hash]);
  if (lines.length === 0) return;
  const sharedAgain = textsSharedAgain(run);
  const forgotten = new Set(suppressions?.map(({ content_hash }) => content_hash));
  const known = new Set(state.knownTexts);
  // A link need not have the capitals of its file.
  const files = new Map([...Object.keys(keys.memory), ...here.stoodAt.keys()].map((key) => [key.toLowerCase(), key]));

  for (const line of lines) {
    await restWhenDue();
    const file = files.get(line.linked_key?.toLowerCase() ?? '') ?? '';
    const record = docs.memory[keys.memory[file] ?? ''];
    const lastText = record && lastSourceHash(record);
    // Its text may have been forgotten elsewhere, and was gone before a pass here heard of that.
    const isUnheard = lastText && forgotten.has(lastText) && !known.has(knownTextOf(line.content_hash));
    const text = here.stoodAt.get(file) ?? (isUnheard ? lastText : undefined);
    if (!text) continue;
    const held = heldTexts[text] ?? { of: text, item_keys: [] };
    if (sharedAgain.has(line.content_hash) || picks[line.item_key] === 'include') {
      // From now on that name says nothing, or the line would be held back again once it is reworded.
      held.item_keys = held.item_keys.map((key) => (key === file ? `${key}#` : key));
      delete keys.memory[file];
      if (picks[file] === 'exclude') delete picks[file];
    } else {
      holdText(state, line, held);
    }
  }
}
