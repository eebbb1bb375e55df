/** Features, and the handoffs by which agents pass work on. */
import { isRecord } from '@tarrowind/shared/json.ts';
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import { projectFilter, route, withQuery } from './route.ts';

interface ListFilter {
  project_id?: string | null;
  status?: string;
  limit?: number;
}

export interface HandoffFilter extends ListFilter {
  target_agent_kind?: string;
  target_session_id?: string;
}

/**
 * The account is part of this filter, whereas `listHandoffs` takes it as a second argument.
 */
export interface FeatureFilter extends ListFilter, AccountOption {
  q?: string;
  include?: string;
  cursor?: string;
}

export interface FeatureBinding {
  binding: { feature_id: string; via: string } | null;
  auto_link: boolean;
}

export function featureOperations(api: ApiRequests) {
  return {
    listHandoffs(filter: HandoffFilter = {}, options?: AccountOption) {
      // `include_thoughts` has no filter of its own but follows from the session: a target session
      // of "s1" gives true, none or an empty one gives false.
      const path = withQuery('/handoffs', {
        project_id: projectFilter(filter.project_id),
        target_agent_kind: filter.target_agent_kind,
        target_session_id: filter.target_session_id,
        include_thoughts: Boolean(filter.target_session_id),
        status: filter.status,
        limit: filter.limit,
      });
      return api.request('GET', path, undefined, options);
    },
    createHandoff: (handoff: object) => api.request('POST', '/handoffs', handoff),
    // The session and the summary are taken out of the last argument for the body, under the
    // service's names. What remains are the request options.
    updateHandoff(
      id: string,
      action: string,
      { sessionId, resultSummary, ...options }: AccountOption & { sessionId?: string; resultSummary?: string } = {},
    ) {
      const update = { action, target_session_id: sessionId, result_summary: resultSummary };
      return api.request('PATCH', route`/handoffs/${id}`, update, options);
    },

    listFeatures({ project_id, status, q, limit, include, cursor, accountId }: FeatureFilter = {}) {
      const path = withQuery('/features', { project_id: projectFilter(project_id), status, q, limit, include, cursor });
      // Only the account is handed on as an option; everything else in the filter has already gone
      // into the query.
      return api.request('GET', path, undefined, { accountId });
    },
    createFeature: (feature: object, options?: ApiRequestOptions) => api.request('POST', '/features', feature, options),
    getFeature: (id: string, options?: ApiRequestOptions) =>
      api.request('GET', route`/features/${id}`, undefined, options),
    updateFeature: (id: string, changes: object, options?: ApiRequestOptions) =>
      api.request('PATCH', route`/features/${id}`, changes, options),
    // The source is wrapped in an object of its own, so its fields can't mix with others in the
    // body.
    addFeatureMember: (id: string, source: object, options?: ApiRequestOptions) =>
      api.request('POST', route`/features/${id}/members`, { source }, options),
    // The link to remove is named in the query, and the DELETE has no body.
    removeFeatureMember: (id: string, linkId: string, options?: ApiRequestOptions) =>
      api.request('DELETE', withQuery(route`/features/${id}/members`, { link_id: linkId }), undefined, options),

    // Rejects when the reply has not the expected form, instead of passing it off as "not bound".
    // A feature without a binding is a proper answer: `binding` is then null.
    async getFeatureBinding(query: Record<string, string>, options?: ApiRequestOptions): Promise<FeatureBinding> {
      const binding = await bindingOf(
        await api.request('GET', withQuery('/features/binding', query), undefined, options),
      );
      if (!binding) throw new Error('Feature binding response is invalid.');
      return binding;
    },
    /** A null `feature_id` removes the binding. */
    setFeatureBinding: (
      binding: { feature_id: string | null; [other: string]: unknown },
      options?: ApiRequestOptions,
    ) => api.request(binding.feature_id === null ? 'DELETE' : 'PUT', '/features/binding', binding, options),
  };
}

/**
 * Gives undefined for a reply that can't be trusted in form. `{ binding: null }` gives `{ binding:
 * null, auto_link: false }`, while `{}` gives undefined, because a missing binding is not the same
 * as none.
 */
async function bindingOf(reply: unknown): Promise<FeatureBinding | undefined> {
  if (!isRecord(reply)) return undefined;
  // The default applies to a missing `auto_link` only. A null one keeps its value and fails the
  // next test.
  const { binding, auto_link = false } = reply;
  if (typeof auto_link !== 'boolean') return undefined;
  // Null must be let through before the test for a record, which would otherwise refuse it as
  // malformed.
  if (binding === null) return { binding, auto_link };
  if (!isRecord(binding) || typeof binding.via !== 'string') return undefined;
  // Loaded only once there is a feature id to check, so an unbound reply never needs the schemas.
  const { FeatureBindingHint } = await import('../records/features.ts');
  // `safeParse` does not throw: `data` is undefined for an id that doesn't fit, and the whole
  // reply then counts as invalid. The id used is the one the schema gives back.
  const feature_id = FeatureBindingHint.safeParse({ feature_id: binding.feature_id }).data?.feature_id;
  // The binding is built anew from the two checked fields, so any others in the reply are dropped.
  return feature_id ? { binding: { feature_id, via: binding.via }, auto_link } : undefined;
}
