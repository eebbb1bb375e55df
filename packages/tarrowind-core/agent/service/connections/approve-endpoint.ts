/*
 * Records the user's approval of a model destination. The local intent is consumed first, then the
 * draft's shape, id, authentication and address are checked, and last the entry goes into the
 * registry through endpoints.change, which runs one edit at a time.
 */
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import { EndpointDraft, type ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { normalizeEndpointUrl } from '../../connections/destination.ts';
import { checkEndpointAuth } from '../../connections/endpoint.ts';
import { MAX_ENDPOINTS } from '../../connections/registry.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';
import type { Endpoints } from './endpoints.ts';

const INVALID = 'Invalid endpoint';

/** The only way by which a destination may come to receive tasks: the user agreed to it on this computer. */
export async function approveEndpoint(
  endpoints: Endpoints,
  approvals: LocalApprovals,
  request: unknown,
): Promise<{ approved: true }> {
  const [folder, asked] = await endpoints.open(request);
  // Comes before the draft is parsed, so a request without a valid intent is refused whatever its
  // endpoint holds.
  approvals.consumeLocalIntent(asked.localIntentId, folder);
  const draft = parseOrRefuse(EndpointDraft, asked.endpoint, INVALID);
  if (endpoints.isReserved(draft.id)) throw new Error(INVALID);
  checkEndpointAuth(draft.protocol, draft.auth);
  // The address is normalised before the fingerprint is taken, so the approval covers the form
  // that is stored. The model list starts empty, also when a known endpoint is approved again.
  const endpoint: ModelEndpoint = {
    ...draft,
    baseUrl: normalizeEndpointUrl(draft.baseUrl, draft.privateNetwork),
    models: [],
  };
  const approval = {
    accountId: folder.identity.accountId,
    fingerprint: endpointFingerprint(endpoint),
    approvedAt: new Date().toISOString(),
  };

  await endpoints.change(folder, 'Local approval identity changed', (entries) => {
    const at = entries.findIndex((entry) => entry.endpoint.id === endpoint.id);
    // Replacing does not count against the limit, so a full registry can still renew an approval.
    if (at >= 0) return entries.with(at, { endpoint, approval });
    if (entries.length >= MAX_ENDPOINTS) throw new Error('Endpoint registry is full');
    return [...entries, { endpoint, approval }];
  });
  return { approved: true };
}
