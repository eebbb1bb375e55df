/** The receiving policies that roles publish, from which a person makes a grant. */
import { sameRecord } from '@tarrowind/core/agent/records/digests.ts';
import { sortedKeyDigest } from '@tarrowind/core/workflows/digests.ts';
import type { GrantTarget } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import {
  PolicyPublication,
  type PolicyPublicationAnswer,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { Store } from '../../data/store.ts';
import type { Row } from '../../data/tables.ts';
import { found } from '../../http/route.ts';
import { inSeconds, isAhead, need } from '../rules.ts';
import type { ExecutorCall } from '../stages.ts';

/**
 * Lets a role publish or revoke a policy for receiving children, and works out which policies a
 * given parent can use now. A publication is stored once its recipient, digests and assignment
 * agree with each other and with the calling role. Revoking marks the row and keeps it, so the id
 * cannot be published again. `targetsFor` leaves out revoked and expired policies at each reading.
 */
export function publishPolicy({ store, credential, body }: ExecutorCall): PolicyPublicationAnswer {
  const publication = PolicyPublication.parse(body);
  const id = publication.action === 'revoke' ? publication.id : publication.policy.id;
  const executor = found(store.list('executors', { credential_id: credential.id }).at(-1), 'executor');
  const earlier = store.get('childPolicies', id);
  need(!earlier || earlier.executor_id === executor.id, 'this policy is of another role');
  if (publication.action === 'revoke') {
    // An id that was never published gets a row without an offer, so a publication that arrives
    // after its revocation is refused. For a known id the spread keeps the old offer, and the
    // first revocation time stays.
    store.put('childPolicies', {
      id,
      executor_id: executor.id,
      offer: null,
      ...earlier,
      revoked_at: earlier?.revoked_at ?? inSeconds(0),
    });
    return { id, revoked: true };
  }

  // What remains after the action and assignment are taken out is the offer, which is stored and
  // compared as a whole.
  const { action, assignment, ...offer } = publication;
  const { request_id, ...configuration } = assignment;
  const { recipient, configuration_digest } = offer.policy;
  need(
    recipient.executor_id === executor.id && recipient.approval_id === executor.approval_id,
    'the recipient is another role',
  );
  need(offer.policy_digest === sortedKeyDigest(offer.policy), 'that is not the digest of the policy');
  // The policy's digest covers the assignment without its request id, so that id is compared on
  // its own.
  need(
    request_id === id && configuration_digest === sortedKeyDigest(configuration),
    'that is not the policy’s assignment',
  );
  // The identical offer may be published again; a changed one needs a new id.
  need(
    !earlier || (!earlier.revoked_at && sameRecord(earlier.offer, offer)),
    'this policy was withdrawn, or is another',
  );
  store.put('childPolicies', { id, executor_id: executor.id, offer, assignment });
  return { id };
}

/** What is on offer to this parent now. */
export function targetsFor(store: Store, parent: Row<'executors'>): GrantTarget[] {
  // Rows without an offer, left by an early revocation, fall out in the `flatMap`.
  return store
    .list('childPolicies', { revoked_at: null })
    .flatMap(({ offer }) => offer ?? [])
    .filter(({ policy }) => policy.parent.executor_id === parent.id && isAhead(policy.expires_at))
    .map((offer) => ({ ...offer, available: true, unavailable_reason: null }));
}
