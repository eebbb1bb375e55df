/*
 * Carries the user's answer to a suggestion to the service and then into the local state. An
 * answer that the service can't record is kept here instead: a dismissal as a key, a resume as a
 * stored choice. Sharing a forgotten text again also lifts its suppressions, which are found by
 * text so that each source of it is covered. The local state changes last, so a failure before
 * that leaves the suggestion open for another try.
 */
import type { MemorySyncSuggestion, SuggestionAction } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { ServiceSuppression } from '../../engine/api/operations/feryl.ts';
import { isEndpointUnsupported } from '../store/service-refusals.ts';
import { MOST_DISMISSED } from '../store/state.ts';
import { updateMemorySyncState } from '../store/state-file.ts';
import { suggestionKey } from '../sync/questions.ts';
import type { ActionContext } from './action-context.ts';
import { storeResume } from './choices.ts';

export interface SuggestionAnswer {
  /** The service recorded the answer, so no other computer asks again. */
  server: boolean;
  /**
   * Adds the one that the service reports with its reply to those lifted one by one here.
   */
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
  // Listed before the service is told, because its acceptance may remove a suppression, and the
  // entries for the same text could then no longer be found through it.
  const forgotten = action === 'include_again' ? await suppressionsOf(context.api, suggestion) : [];
  const { server, removed } = await tellService(context.api, suggestion, dismissed);
  // With no entry to lift and no answer recorded, nothing would have changed, so this must not
  // pass for a success.
  if (action === 'include_again' && forgotten.length === 0 && !server)
    throw new Failure(memoryFailures.noLongerForgotten);
  const lifted = await lift(context.api, forgotten, server);
  const resumedKey = action === 'resume' ? suggestion.key : undefined;
  // Without a key there is no record here to resume, and the answer counts only if the service
  // took it.
  if (resumedKey) await storeResume(context, suggestion.kind, resumedKey);
  else if (action === 'resume' && !server) throw new Failure(memoryFailures.nothingToResume);

  await updateMemorySyncState(context, (state) => {
    if (dismissed && !server) {
      // The newest keys are at the end, so the slice drops the oldest. With a limit of 2, adding c
      // to a and b leaves b and c.
      state.dismissed = [...new Set([...state.dismissed, suggestionKey(suggestion)])].slice(-MOST_DISMISSED);
    }
    state.suggestions = withoutSuggestion(state.suggestions, suggestion);
    if (state.lastReport) state.lastReport.suggestions = withoutSuggestion(state.lastReport.suggestions, suggestion);
  });
  return { server, suppressionsRemoved: removed + lifted, resumed: Boolean(resumedKey), dismissed };
}

/**
 * Compares keys, not objects, so a suggestion from an older copy of the report still matches.
 */
export function withoutSuggestion(all: MemorySyncSuggestion[], answered: MemorySyncSuggestion): MemorySyncSuggestion[] {
  return all.filter((other) => suggestionKey(other) !== suggestionKey(answered));
}

/**
 * Any action but a dismissal is sent as an acceptance. A suggestion without an id, or a service
 * without this endpoint, gives server: false, and the caller then relies on local state; other
 * failures are thrown.
 */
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

/** Shares a forgotten text again, wherever it was forgotten: the list has an entry for each of its sources. */
export async function shareForgottenAgain(api: ApiClient, id: string): Promise<{ removed: boolean }> {
  const all = await api.listFerylSuppressions();
  const forgotten = ofSameTexts(all, (entry) => entry.id === id);
  return { removed: (await lift(api, forgotten, false)) > 0 };
}

async function suppressionsOf(api: ApiClient, suggestion: MemorySyncSuggestion): Promise<ServiceSuppression[]> {
  const { suppression_id, suppression_ids = [], item_key, suppressed_hashes: hashes = [] } = suggestion;
  const named = new Set([...suppression_ids, suppression_id]);
  const all = await api.listFerylSuppressions();
  const ofNamed = ofSameTexts(all, ({ id }) => named.has(id));
  // The item key is only a fallback for when no named suppression is listed any more. Hashes
  // narrow it if the suggestion has some; otherwise each entry of that item counts.
  if (ofNamed.length > 0 || !item_key) return ofNamed;
  return ofSameTexts(
    all,
    (entry) => entry.item_key === item_key && (hashes.length === 0 || hashes.includes(entry.content_hash)),
  );
}

/**
 * Widens the meant entries to all with the same project and content hash. If the meant one is p1
 * h1, another source's p1 h1 comes along, but p2 h1 does not.
 */
function ofSameTexts(all: ServiceSuppression[], isMeant: (entry: ServiceSuppression) => boolean): ServiceSuppression[] {
  const textOf = ({ project_id, content_hash }: ServiceSuppression) => `${project_id} ${content_hash}`;
  const texts = new Set(all.filter(isMeant).map(textOf));
  return all.filter((entry) => texts.has(textOf(entry)));
}

/** @param answered the service has lifted what it knows of, so nothing here needs to succeed */
async function lift(api: ApiClient, forgotten: ServiceSuppression[], answered: boolean): Promise<number> {
  let lifted = 0;
  for (const { id } of forgotten) {
    try {
      if ((await api.ferylUnsuppress(id)).removed) lifted += 1;
    } catch (failure) {
      // Unless the service has answered, the first failure ends the loop; what was lifted before
      // it stays lifted, and a new try lists only the rest.
      if (!answered) throw failure;
    }
  }
  return lifted;
}
