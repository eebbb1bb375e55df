import type { MemorySyncSuggestion, SuggestionAction } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { isEndpointUnsupported } from '../store/service-refusals.ts';
import { MOST_DISMISSED } from '../store/state.ts';
import { updateMemorySyncState } from '../store/state-file.ts';
import { suggestionKey } from '../sync/questions.ts';
import type { ActionContext } from './action-context.ts';
import { storeResume } from './choices.ts';

export interface SuggestionAnswer {
  /** The service recorded the answer, so no other computer asks again. */
  server: boolean;
  suppressionsRemoved: number;
  resumed: boolean;
  dismissed: boolean;
}

export async function resolveMemorySuggestion(
  context: ActionContext,
  action: SuggestionAction,
  suggestion: MemorySyncSuggestion,
): Promise<SuggestionAnswer> {
  if (action === 'include_again' && suggestion.reason !== 'suppressed_changed') {
    throw new Failure(memoryFailures.notForgotten);
  }
  if (action === 'resume' && suggestion.reason !== 'source_drift') {
    throw new Failure(memoryFailures.notFrozen);
  }

  const dismissed = action === 'dismiss';
  const { server, removed } = await tellService(context.api, suggestion, dismissed);
  const lifted = action === 'include_again' ? await liftSuppressions(context.api, suggestion, server) : 0;
  const resumedKey = action === 'resume' ? suggestion.key : undefined;
  if (resumedKey) await storeResume(context, suggestion.kind, resumedKey);
  else if (action === 'resume' && !server) throw new Failure(memoryFailures.nothingToResume);

  await updateMemorySyncState(context, (state) => {
    if (dismissed && !server) {
      state.dismissed = [...new Set([...state.dismissed, suggestionKey(suggestion)])].slice(-MOST_DISMISSED);
    }
    state.suggestions = withoutSuggestion(state.suggestions, suggestion);
    if (state.lastReport) state.lastReport.suggestions = withoutSuggestion(state.lastReport.suggestions, suggestion);
  });
  return { server, suppressionsRemoved: removed + lifted, resumed: Boolean(resumedKey), dismissed };
}

export function withoutSuggestion(all: MemorySyncSuggestion[], answered: MemorySyncSuggestion): MemorySyncSuggestion[] {
  return all.filter((other) => suggestionKey(other) !== suggestionKey(answered));
}

async function tellService(api: ApiClient, { id }: MemorySyncSuggestion, dismissed: boolean) {
  try {
    if (id) {
      const reply = await api.resolveFerylSuggestion({ id, action: dismissed ? 'dismiss' : 'accept' });
      return { server: true, removed: reply?.suppression_removed === true ? 1 : 0 };
    }
  } catch (failure) {
    if (!isEndpointUnsupported(failure)) throw failure;
  }
  return { server: false, removed: 0 };
}

/** @param answered the service has lifted what it knows of, so nothing here needs to succeed */
async function liftSuppressions(api: ApiClient, suggestion: MemorySyncSuggestion, answered: boolean): Promise<number> {
  const ids = await suppressionIds(api, suggestion);
  if (ids.length === 0 && !answered) throw new Failure(memoryFailures.noLongerForgotten);
  let lifted = 0;
  for (const id of ids) {
    try {
      if ((await api.ferylUnsuppress(id)).removed) lifted += 1;
    } catch (failure) {
      if (!answered) throw failure;
    }
  }
  return lifted;
}

async function suppressionIds(api: ApiClient, suggestion: MemorySyncSuggestion): Promise<string[]> {
  const { suppression_id, suppression_ids = [], item_key, suppressed_hashes: hashes = [] } = suggestion;
  const named = [...new Set(suppression_id ? [...suppression_ids, suppression_id] : suppression_ids)];
  if (named.length > 0 || !item_key) return named;
  return (await api.listFerylSuppressions())
    .filter((entry) => entry.item_key === item_key && (hashes.length === 0 || hashes.includes(entry.content_hash)))
    .map(({ id }) => id);
}
