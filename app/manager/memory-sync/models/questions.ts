/** What the sync asks the user: its suggestions, and whether AGENTS.md may carry the memories. */
import type { FerylView, MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import { ferylHostLabel } from './words.ts';

const FERYL_AGENTS_MD_PROMPT =
  'This project’s instruction file (AGENTS.md) is shared with your team through Git. Allow Vextal to add personal memories to it?';

/** Each question once; of two copies the earlier counts. */
export function ferylSuggestionRows(suggestions: readonly MemorySyncSuggestion[]) {
  // The hash is part of the key, so an item that changes again counts as a new question, and so
  // does the same item under another reason. Map.groupBy keeps the order of arrival, both of the
  // groups and within each.
  const copies = Map.groupBy(suggestions, (one) => `${one.reason}:${one.item_key ?? one.key}:${one.content_hash}`);
  // Takes the first copy of each group. A reason that ferylSuggestionModel does not know gives
  // null, and the row is dropped.
  return [...copies].flatMap(([key, [suggestion]]) => {
    const model = suggestion && ferylSuggestionModel(suggestion);
    return model ? [{ key, suggestion, ...model }] : [];
  });
}

function ferylSuggestionModel({ reason, title, displayPath, excerpt, host }: MemorySyncSuggestion) {
  const place = host ? ` in ${ferylHostLabel(host)}` : '';
  const shown = { title: title || 'Untitled', displayPath, excerpt: excerpt?.slice(0, 280) };
  if (reason === 'suppressed_changed') {
    const text = `You forgot this, and it has changed${place} since. Include it again?`;
    return { ...shown, text, actionLabel: 'Include again', action: 'include_again' as const };
  }
  // Unlike the case above, the item was not forgotten: its text stays, and the action is to resume
  // updates.
  if (reason === 'source_drift') {
    const text = `The text in Vextal is kept. The source changed${place} since — resume to take the new text.`;
    return { ...shown, text, actionLabel: 'Resume automatic updates', action: 'resume' as const };
  }
  // Another device may run a later version, with questions that this one can't answer.
  return null;
}

export function ferylAgentsMdModel({ mode, prefs, lastReport }: FerylView) {
  if (mode !== 'feryl') return null;
  // Missing preferences and a missing choice both become null, which the default label below tests
  // for. A choice of false stays a choice.
  const chosen = prefs?.agentsMd ?? null;
  // The user's choice comes first, then what the last report says was in force, then off. With a
  // choice of false and a report of true, the box is unchecked and no default label shows.
  const checked = chosen ?? lastReport?.delivery.agentsMd ?? false;
  const pending = prefs?.agentsMdPrompt === 'pending' || lastReport?.delivery.prompt === 'pending';
  return {
    prompt: pending ? FERYL_AGENTS_MD_PROMPT : null,
    checked,
    hint: checked
      ? 'Your agents can read shared memories from this project’s instructions.'
      : 'Memories stay out of shared project instructions. Codex can search them; other supported agents receive them separately.',
    defaultLabel: chosen === null ? 'Using the default for this repo' : null,
  };
}
