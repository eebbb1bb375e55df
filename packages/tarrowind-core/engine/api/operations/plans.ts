import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import type { SavedVersion } from './documents.ts';
import { memberOf, projectFilter, route, withQuery } from './route.ts';

export interface ListedPlan extends SavedVersion {
  title: string;
  status: string;
  project_id: string | null;
  scope: string;
}

/** A plan's text, mostly with what the listing tells of it. */
export type PlanDetail = { body: string } | (ListedPlan & { body: string });

export interface PlanFilter {
  status?: string | undefined;
  project_id?: string | null | undefined;
  updated_after?: string | null | undefined;
}

export function planOperations(api: ApiRequests) {
  return {
    listPlans({ status, project_id, updated_after }: PlanFilter = {}, options?: ApiRequestOptions) {
      const path = withQuery('/plans', { status, project_id: projectFilter(project_id), updated_after });
      return memberOf<ListedPlan[]>(api.request('GET', path, undefined, options), 'plans');
    },
    getPlan: (id: string, options?: ApiRequestOptions) =>
      api.request<PlanDetail>('GET', route`/plans/${id}`, undefined, options),
    pushPlan: (plan: object, options?: AccountOption) =>
      api.request<SavedVersion & { project_id: string | null }>('POST', '/plans', plan, options),
    updatePlan: (id: string, changes: object, options?: AccountOption) =>
      api.request<SavedVersion>('PATCH', route`/plans/${id}`, changes, options),
    /** Makes a plan of a document that memory sync wrote. */
    backfillPlanRow: (documentId: string) =>
      api.request('POST', '/plans', { document_id: documentId }, { requestTimeoutMs: 8000 }),
  };
}
