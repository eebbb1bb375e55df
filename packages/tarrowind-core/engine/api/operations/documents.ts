/** Documents, their versions and their roles. */
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import { ferylStatus } from './feryl.ts';
import { memberOf, projectFilter, route, withQuery } from './route.ts';

/**
 * What a listed document and one fetched by id have in common. The two differ in how they tell a
 * missing status, so that field is declared in each.
 */
interface DocumentFacts {
  id: string;
  kind: string;
  project_id: string | null;
  path: string | null;
  title: string;
  content: string;
  version_number: number;
}

/**
 * The status is left out when there is none, never null; `listDocuments` sees to that.
 */
export interface ListedDocument extends DocumentFacts {
  status?: string;
  updated_at: string;
  custom?: Record<string, unknown> | null;
}

/**
 * Here the status can be null, since `getDocument` hands the reply on without changing it. Code
 * that takes both kinds of document must handle both forms.
 */
export interface ServiceDocument extends DocumentFacts {
  account_id: string;
  version_id: string;
  scope: string;
  status: string | null;
  locked_to_owners?: boolean;
  metadata: Record<string, unknown> | null;
}

/** The version that a write made. */
export interface SavedVersion {
  document_id: string;
  version_number: number;
}

interface DocumentFilter {
  kinds?: readonly string[];
  scopes?: readonly string[];
  statuses?: readonly string[];
  project_id?: string | null;
  has_trigger?: boolean;
  path?: string;
}

export function documentOperations(api: ApiRequests) {
  // Stands outside the returned object because `revertDocument` calls it too.
  const getDocument = (id: string, options?: ApiRequestOptions) =>
    api.request<ServiceDocument>('GET', route`/documents/${id}`, undefined, options);
  // Tagging one document and tagging many post to the same path, so both names below are this
  // function. The body decides how many are tagged.
  const tagRoles = (tags: object, options?: AccountOption) => api.request('POST', '/roles/tag', tags, options);

  return {
    // Names in the filter are plural where the query's are singular: `kinds` is sent as `kind`,
    // and so on. A new filter has to be added to the mapping as well as to the type.
    async listDocuments(filter: DocumentFilter = {}, options?: AccountOption): Promise<ListedDocument[]> {
      const path = withQuery('/documents', {
        kind: filter.kinds,
        scope: filter.scopes,
        status: filter.statuses,
        project_id: projectFilter(filter.project_id),
        has_trigger: filter.has_trigger,
        path: filter.path,
      });
      const documents = await memberOf<ListedDocument[]>(api.request('GET', path, undefined, options), 'documents');
      // The loose `== null` catches both null and undefined, and the key itself is dropped: `{ id:
      // 'a', status: null }` becomes `{ id: 'a' }`. An empty string would stay.
      return documents.map(({ status, ...document }) => (status == null ? document : { ...document, status }));
    },
    findDocumentsByName: (q: string, limit = 10) =>
      memberOf(api.request('GET', withQuery('/documents', { q, limit })), 'documents'),
    // `search` is spread after `query`, so a key of that name in it would replace the first
    // argument.
    search: (query: string, search: object = {}) =>
      memberOf(api.request('POST', '/documents/search', { query, ...search }), 'hits'),

    getDocument,
    writeDocument: (document: object, options?: AccountOption) =>
      api.request<SavedVersion>('POST', '/documents', document, options),
    // Takes no options: the call goes out for the client's own account, with 8 seconds to finish.
    setDocumentStatus: (id: string, action: string) =>
      api.request('POST', route`/documents/${id}/status`, { action }, { requestTimeoutMs: 8000 }),
    setDocumentPinned: (pin: object, options?: AccountOption) => api.request('POST', '/documents/pin', pin, options),

    listVersions: (id: string) => memberOf(api.request('GET', route`/documents/${id}/versions`), 'versions'),
    /** Gives the new version's id. On the memory-sync edition a write must name the version that it replaces. */
    async revertDocument(id: string, targetVersionId: string, commitMessage?: string): Promise<string> {
      // The edition is asked first, and the document is fetched only when it is active, which
      // saves a request elsewhere. Without the edition `expected_version` stays undefined. If the
      // status request fails with anything but a 404, the revert fails here, before anything is
      // written.
      const current = (await ferylStatus(api))?.active ? await getDocument(id) : undefined;
      const revert = {
        target_version_id: targetVersionId,
        expected_version: current?.version_number,
        commit_message: commitMessage,
      };
      return memberOf(api.request('POST', route`/documents/${id}/revert`, revert), 'new_version_id');
    },

    recordContractVerification: (id: string, verification: object) =>
      api.request('POST', route`/documents/${id}/contract-verification`, verification),
    // `changed` comes on top of the version, so a caller can tell a new version from a sync that
    // had nothing to write.
    syncWorkspaceContract: (contract: object) =>
      api.request<SavedVersion & { changed: boolean }>('POST', '/workspace-contract/sync', contract),

    assignRoles: (roles: object, options?: AccountOption) => api.request('POST', '/roles/assign', roles, options),
    tagDocumentRoles: tagRoles,
    tagDocumentRolesBulk: tagRoles,
  };
}
