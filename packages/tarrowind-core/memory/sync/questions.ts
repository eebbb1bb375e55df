/** When two suggestions are the same question. */
import type { MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { ServiceSuggestion } from '../../engine/api/operations/feryl.ts';
import type { Run } from './run-record.ts';

export function suggestionKey(suggestion: MemorySyncSuggestion): string {
  const { kind, reason, item_key, key, document_id, content_hash } = suggestion;
  return [kind, reason, item_key ?? key ?? document_id ?? '', content_hash].join('|');
}

export function sameSuggestion(local: MemorySyncSuggestion, served: ServiceSuggestion): boolean {
  if (local.reason !== served.reason || local.content_hash !== served.content_hash) return false;
  return [
    [local.item_key, served.item_key],
    [local.key, served.note_key],
    [local.document_id, served.document_id],
  ].some(([ours, theirs]) => ours && ours === theirs);
}

/** The texts that the user wants shared, although they once held back another wording or that very one. */
export function textsSharedAgain(run: Run): Set<string> {
  return textsAccepted(run).union(new Set(Object.keys(run.state.sharedAgain)));
}

/** Those about which they were asked. */
export function textsAccepted({ answers }: Run): Set<string> {
  const accepted = answers.accepted.filter(({ reason }) => reason === 'suppressed_changed');
  return new Set(accepted.map(({ content_hash }) => content_hash));
}

/** On this computer or on the service. */
export function isAnswered({ state, answers }: Run, suggestion: MemorySyncSuggestion): boolean {
  return (
    state.dismissed.includes(suggestionKey(suggestion)) ||
    [answers.accepted, answers.dismissed].some((list) => list.some((answer) => sameSuggestion(suggestion, answer)))
  );
}
