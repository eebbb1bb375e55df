/** Feeds, usage records, audits and actions. */
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import { memberOf, route, withQuery } from './route.ts';

/**
 * A feed may come without `unread`. Adding it up needs a fallback, as 2 plus undefined is NaN.
 */
export interface FeedList {
  feeds: { unread?: number }[];
}

export function feedOperations(api: ApiRequests) {
  return {
    listFeeds: (options?: ApiRequestOptions) => api.request<FeedList>('GET', '/feeds', undefined, options),
    // To pass options without a filter, give undefined or `{}` as the second argument.
    getFeed: (
      id: string,
      { project, severity, limit }: { project?: string; severity?: string; limit?: number } = {},
      options?: ApiRequestOptions,
    ) => api.request('GET', withQuery(route`/feeds/${id}`, { project, severity, limit }), undefined, options),

    writeUsageEvent: (event: object, options?: AccountOption) => api.request('POST', '/usage/event', event, options),
    // All events go in one request, however many there are. Splitting a long list is up to the
    // caller.
    writeAgentActivityBatch: (events: readonly object[], options?: ApiRequestOptions) =>
      api.request('POST', '/agent/activity', { events }, options),

    replayAudit: (id: string, options?: AccountOption) =>
      api.request('GET', route`/audit/${id}/replay`, undefined, options),
    explainAudit: (id: string) => api.request('GET', route`/audit/${id}/explain`),

    // The limit is made text here, as in `report`; a missing one stays undefined.
    listActions: ({ filter, limit }: { filter?: string; limit?: number } = {}) =>
      memberOf(api.request('GET', withQuery('/actions', { filter, limit: limit?.toString() })), 'actions'),
    // The input is wrapped in an object, so the body has the same form whether it is a record, a
    // plain text or null.
    executeAction: (id: string, input: unknown) => api.request('POST', route`/actions/${id}/execute`, { input }),
    runPromptCi: (skillId: string, content: string) =>
      api.request('POST', '/prompt-ci', { skill_id: skillId, content }),
  };
}
