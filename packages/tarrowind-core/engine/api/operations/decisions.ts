/** What waits for a person's answer: decisions, the inbox of proposals, insights; and questions to the service. */
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import { projectFilter, route, withQuery } from './route.ts';

/**
 * `via` names where the answer was given. It is optional here because `answerDecision` fills it
 * in.
 */
export interface DecisionAnswer {
  option: string;
  note?: string;
  user_quote?: string;
  via?: string;
}

export function decisionOperations(api: ApiRequests) {
  // The reads below share this, so that each states only its path and options. A GET has no body,
  // hence the undefined.
  const get = (path: string, options?: ApiRequestOptions) => api.request('GET', path, undefined, options);
  return {
    listDecisions: ({ limit }: { limit?: number } = {}, options?: ApiRequestOptions) =>
      get(withQuery('/decisions', { limit }), options),
    getDecision: (id: string, options?: AccountOption) => get(route`/decisions/${id}`, options),
    // The project may be null as well as absent. Both go through `projectFilter`, as in the other
    // lists that filter by project, so leave the conversion to it.
    listReviewDueDecisions: (projectId?: string | null, options?: AccountOption) =>
      get(withQuery('/decisions/review-due', { project_id: projectFilter(projectId) }), options),
    listEnforceDecisions: (projectId?: string | null, options?: AccountOption) =>
      get(withQuery('/decisions/enforce', { project_id: projectFilter(projectId) }), options),
    verifyDecision: (id: string, verification: object, options?: AccountOption) =>
      api.request('POST', route`/decisions/${id}/verify`, verification, options),
    // The limit of 1500 ms stands after the spread and so wins over any timeout in the options. To
    // give options but keep the default `via`, pass undefined in its place.
    markDecisionAsked: (id: string, via = 'session', options?: AccountOption) =>
      api.request('POST', route`/decisions/${id}/asked`, { via }, { ...options, requestTimeoutMs: 1500 }),
    // The note and the quote are trimmed and left undefined when blank, so an empty prompt is not
    // sent as an empty text. The option goes as it is.
    answerDecision(id: string, { option, note, user_quote, via = 'cli' }: DecisionAnswer, options?: AccountOption) {
      const answer = { option, note: unlessBlank(note), user_quote: unlessBlank(user_quote), via };
      return api.request('POST', route`/decisions/${id}/answer`, answer, options);
    },

    listInbox: (options?: AccountOption) => get('/inbox', options),
    // The note is treated as in `answerDecision`, while `feature` is passed on untouched, whatever
    // its type.
    resolveProposal: (id: string, action: string, { note, feature }: { note?: string; feature?: unknown } = {}) =>
      api.request('POST', route`/inbox/${id}`, { action, note: unlessBlank(note), feature }),

    listInsights: (
      { kind, status, limit }: { kind?: string; status?: string; limit?: number } = {},
      options?: AccountOption,
    ) => get(withQuery('/insights', { kind, status, limit }), options),
    resolveInsight: (id: string, action: string) => api.request('POST', route`/insights/${id}/resolve`, { action }),

    ask: (question: object, options?: AccountOption) => api.request('POST', '/ask', question, options),
  };
}

/**
 * `||` is needed rather than `??`: a text of blanks trims to an empty string, which `??` would
 * keep. So "  " gives undefined and " ok " gives "ok".
 */
function unlessBlank(text: string | undefined): string | undefined {
  return text?.trim() || undefined;
}
