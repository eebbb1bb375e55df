/** A role's own credential for the executor API. */

import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { setupRefusal } from '../../refusals.ts';
import { credentialKey, credentialName, isAhead, isInForce, type RoleGrant, sameGrant } from '../grants/grant.ts';
import { readGrant, saveGrant, withGrantsLocked } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/**
 * A refresh that fails leaves the old credential usable for up to this long, so later ticks can
 * try again.
 */
const REFRESH_BEFORE_MS = 30 * 60_000;

/**
 * Compares the caller's copy with the grant stored now, since the role may have been disabled or
 * replaced after that copy was read.
 */
export async function isStillInForce(session: RoleSession, grant: RoleGrant): Promise<boolean> {
  const stored = await readGrant(session, grant.approval.id);
  return sameGrant(stored, grant) && isInForce(stored);
}

/**
 * Callers get a string they can use without another check. releaseRole and refreshCredential
 * ignore the string and call this for the refusal alone.
 */
export async function readCredential(session: RoleSession, grant: RoleGrant): Promise<string> {
  const credential = await session.vault.get(credentialKey(grant));
  setupRefusal.need(credential, 'NATIVE_WORKFLOW_ACCESS_MISSING');
  return credential;
}

/** Gives the grant with its new expiry; the credential itself stays. Only a role "until revoked" is ever refreshed. */
export async function refreshCredential(
  { validity }: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
): Promise<RoleGrant> {
  if (!isDue(grant)) return grant;
  // Reading, checking and saving share one lock, so the copy saved below can't undo what
  // disableRole writes under the same lock.
  return withGrantsLocked(session, async () => {
    const stored = await readGrant(session, grant.approval.id);
    setupRefusal.need(sameGrant(stored, grant));
    // A tick and the user's Retry may both have found it due.
    if (!isDue(stored)) return stored;
    const { credentialId } = stored;
    setupRefusal.need(credentialId);
    const terms = await between(() => validity.stillValid(session, grant))(async () => {
      // Fails before the service is asked if the vault has lost the credential, as a new expiry
      // would be of no use without it.
      await readCredential(session, grant);
      return new WorkflowAccountApi(session.identity, setupRefusal).refreshCredential(
        credentialName(grant),
        credentialId,
      );
    });
    // An answer for another credential or another lifetime is refused before saving, so the stored
    // grant then keeps its old expiry.
    setupRefusal.need(
      terms.credential_id === credentialId && terms.approval_lifetime === 'until_revoked' && isAhead(terms.expires_at),
    );
    const refreshed = { ...stored, credentialExpiresAt: terms.expires_at };
    await saveGrant(session, refreshed);
    return refreshed;
  });
}

/**
 * With an expiry at 12:00 this turns true at 11:30 and stays true after 12:00. A date that can't
 * be parsed gives NaN, which fails the comparison, so no refresh is tried.
 */
function isDue({ enabled, review, credentialExpiresAt = '' }: RoleGrant): boolean {
  return (
    enabled &&
    review.approvalLifetime === 'until_revoked' &&
    Date.parse(credentialExpiresAt) - serviceNow() <= REFRESH_BEFORE_MS
  );
}
