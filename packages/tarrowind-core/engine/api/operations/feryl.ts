/** The memory-sync edition, Vextal Feryl. All but its status act for the client's own account. */
import { apiErrorStatus } from '../errors.ts';
import { type Edition, knownEdition, noteEdition } from '../known-editions.ts';
import type { ApiRequests } from '../requests.ts';
import { memberOf, withQuery } from './route.ts';

/**
 * Only the fields of `Edition` are kept on disk by `noteEdition`. The counts below are known just
 * as long as this reply is held.
 */
export interface FerylStatus extends Edition {
  /** Used in the quota period that ends at `resets_at`. */
  writes?: number;
  files?: number;
  plans?: number;
  skills?: number;
  resets_at?: string | null;
}

/**
 * A suppressed item is known by project, host and key together with the hash of its content; `id`
 * is what `ferylUnsuppress` takes.
 */
export interface ServiceSuppression {
  id: string;
  project_id: string;
  host: string;
  item_key: string;
  content_hash: string;
  reason: string;
}

export interface ServiceSuggestion {
  id: string;
  reason: string;
  kind: string;
  title: string;
  content_hash: string;
  host: string;
  item_key: string;
  note_key?: string | null;
  document_id?: string | null;
  suppression_id?: string | null;
  display_path?: string | null;
  excerpt?: string | null;
}

export interface FerylWrite {
  noop: boolean;
  document_id: string;
  version: number;
}

/**
 * Look at `acquired` first: a reply that arrives may still refuse the lease. The token can be
 * missing or null.
 */
export interface FerylLease {
  acquired: boolean;
  fencing_token?: number | null;
}

/**
 * For calls that must not hold up their caller: one try of at most 1.5 seconds. The others leave
 * the number of retries to the client.
 */
const GLANCE = { requestTimeoutMs: 1500, maxRetries: 0 };
const SHORT = { requestTimeoutMs: 5000 };
const USUAL = { requestTimeoutMs: 8000 };
const LONG = { requestTimeoutMs: 20_000 };

/** Null when the account has no such edition. What the service says is noted, for whoever gets no answer later. */
export async function ferylStatus(api: ApiRequests, accountId?: string): Promise<FerylStatus | null> {
  const reply = api.request('GET', '/feryl', undefined, { ...GLANCE, accountId });
  // A 404 is an answer, namely that the account has no edition, so it becomes null and is noted
  // like any other. Other failures are thrown before the note, which leaves the last known edition
  // in place.
  const status = await memberOf<FerylStatus | null>(reply, 'feryl').catch((failure) => {
    if (apiErrorStatus(failure) === 404) return null;
    throw failure;
  });
  // The note needs an account to be filed under. Without one the status is still returned, just
  // not remembered.
  const account = api.refusalAccountId(true, accountId);
  // A failed write is swallowed, because the status itself is known and the note only helps later.
  // It is awaited all the same, so a caller that reads `knownEdition` next finds the new state.
  if (account) await noteEdition(account, status).catch(() => {});
  return status;
}

export function ferylOperations(api: ApiRequests) {
  // The lists differ only in path, in the member that holds the items and in their type. `Item` is
  // stated by the caller and not checked here.
  const list = <Item>(path: string, name: string) => memberOf<Item[]>(api.request('GET', path, undefined, USUAL), name);
  return {
    ferylStatus: (accountId?: string) => ferylStatus(api, accountId),
    /** For `account/edition.ts`: pages load that too, so it can't read files itself. */
    knownEdition,
    ferylWriteDocument: (document: object) => api.request<FerylWrite>('POST', '/feryl/documents', document, LONG),
    // The reply is awaited but not returned, so a refusal still rejects. The caller must know the
    // version it means to delete.
    async deleteFerylMemory(documentId: string, expectedVersion: number): Promise<void> {
      await api.request(
        'DELETE',
        '/feryl/memory',
        { document_id: documentId, expected_version: expectedVersion },
        SHORT,
      );
    },

    ferylAcquireLease: (lease: object) => api.request<FerylLease>('POST', '/feryl/lease', lease, USUAL),
    ferylReleaseLease: (lease: object) => api.request('DELETE', '/feryl/lease', lease, SHORT),
    ferylReportSync: (report: object) => api.request('POST', '/feryl/sync', report, USUAL),
    // Posts to the same path as `ferylReportSync`, but with two fields and the limits of a glance.
    // A failure still rejects, so a caller that doesn't mind has to catch it.
    async recordFerylSync(projectId: string, status: string): Promise<void> {
      await api.request('POST', '/feryl/sync', { project_id: projectId, status }, GLANCE);
    },
    listFerylAgents: () => list<unknown>('/feryl/agents', 'agents'),

    listFerylSuppressions: () => list<ServiceSuppression>('/feryl/suppressions', 'suppressions'),
    ferylSuppress: (suppression: object) => api.request('POST', '/feryl/suppressions', suppression, USUAL),
    ferylUnsuppress: (id: string) => api.request<{ removed: boolean }>('DELETE', '/feryl/suppressions', { id }, USUAL),

    // Without a status the filter is undefined. Mind the words: the list is filtered by
    // "accepted", but an answer is given as "accept".
    listFerylSuggestions: (status?: 'open' | 'accepted' | 'dismissed') =>
      list<ServiceSuggestion>(withQuery('/feryl/suggestions', { status }), 'suggestions'),
    reportFerylSuggestions: (report: object) => api.request('POST', '/feryl/suggestions', report, USUAL),
    resolveFerylSuggestion: (answer: { id: string; action: 'accept' | 'dismiss' }) =>
      api.request<{ suppression_removed?: boolean }>('PATCH', '/feryl/suggestions', answer, USUAL),
  };
}
