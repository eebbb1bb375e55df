/** An executor's way to its work: it registers, reads its inbox, claims a handoff and keeps the lease. */
import { randomUUID } from 'node:crypto';
import {
  type ClaimedHandoff,
  ExecutorRegistration,
  HandoffClaim,
  type Inbox,
  LeaseRenewal,
  type RegisteredExecutor,
  type RenewedLease,
} from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { personaOf } from './personas.ts';
import { inSeconds, isAhead, need } from './rules.ts';
import { type ExecutorCall, isOpen, needLease, type StageCall, stageOf } from './stages.ts';

/**
 * An executor lists this among its capabilities when it registers, and `claim` looks for it there.
 */
export const GRANT_PARENT = 'native_grant_parent_v1';

/** A role keeps its id for good, since steps name it. */
export function register({ store, credential, body }: ExecutorCall): RegisteredExecutor {
  const {
    native_agent,
    node_id,
    enabled,
    ttl_seconds = 300,
    capabilities,
    ...named
  } = ExecutorRegistration.parse(body);
  // The body names its own project and node, so both are held against the credential before
  // anything is stored.
  need(
    named.project_id === credential.project_id && node_id === credential.node_id,
    'the credential is for another place',
  );
  need(native_agent, 'a device registers one of its agents');
  const role = { ...named, ...native_agent, node_id, account_id: credential.account_id, credential_id: credential.id };
  // Called only for its refusal: a role cannot register for a persona revision that its project
  // does not have.
  personaOf(store, role);
  // The row that already matches the role is spread first, so its id survives while capabilities
  // and expiry are replaced. With `enabled` false the expiry is the present moment; with no
  // `ttl_seconds`, a registration at 12:00:00 runs to 12:05:00.
  const { id, expires_at } = store.put('executors', {
    ...store.list('executors', role)[0],
    ...role,
    capabilities,
    expires_at: inSeconds(enabled === false ? 0 : ttl_seconds),
  });
  return { id, expires_at };
}

/** A handoff stays until its result has come: only so is a stored result delivered again. */
export function inbox({ store, credential }: ExecutorCall): Inbox {
  const handoffs = store.list('executors', { credential_id: credential.id }).flatMap((executor) => {
    const { id: executor_id, persona_id, persona_revision, project_id } = executor;
    return store
      .list('handoffs', { executor_id, output: null })
      .filter(({ id }) => isOpen(store, stageOf(store, id)))
      .map(({ id, run_id, created_at }) => ({
        id,
        run_id,
        created_at,
        executor_id,
        project_id,
        persona_id,
        persona_revision,
      }));
  });
  // The handoffs were gathered executor by executor, so they are sorted again to put the oldest
  // first across all of them.
  return { handoffs: handoffs.sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at)) };
}

/** The same key gives the same lease while that lasts. Another key gets a lease only after it. */
export function claim({ store, switches, stage, body }: StageCall): ClaimedHandoff {
  const { claim_key } = HandoffClaim.parse(body);
  const { executor } = stage;
  let { handoff } = stage;
  need(isOpen(store, stage), 'this handoff is not open');
  // With a lease of 60 seconds, key A at 12:00:00 holds it to 12:01:00. At 12:00:30 A gets the
  // same lease back and B is refused; from 12:01:00 B gets a new one. The new lease starts with
  // empty `renewals`, so no renewal of the old one carries over.
  if (handoff.claim_key !== claim_key) {
    need(!isAhead(handoff.lease_until), 'another claim holds the lease');
    const lease = { claim_key, lease_id: randomUUID(), lease_until: inSeconds(switches.leaseSeconds), renewals: {} };
    handoff = store.put('handoffs', { ...handoff, ...lease });
  }
  const { id, run_id, feature_id, step, input, lease_id, lease_until, native_child, native_grant_child } = handoff;
  // The same key skips the branch above, so this is what refuses it once its lease is over.
  need(input && lease_id && lease_until && isAhead(lease_until), 'the lease has ended');
  return {
    id,
    run_id,
    feature_id,
    step,
    native_child,
    native_grant_child,
    native_grant_parent: executor.capabilities.includes(GRANT_PARENT) && !native_child && !native_grant_child,
    input,
    lease_id,
    lease_until,
    executor_id: executor.id,
    project_id: executor.project_id,
    persona_id: executor.persona_id,
    persona_revision: executor.persona_revision,
  };
}

/**
 * A repeated `renewal_key` returns the time first given for it and leaves the row alone, even if
 * `leaseSeconds` has changed since. The lease is checked first, so one that has ended cannot be
 * revived. A new end counts from now, not from the old end: with 60 seconds, renewing at 12:00:40
 * gives 12:01:40.
 */
export function renew(call: StageCall): RenewedLease {
  const { lease_id, renewal_key } = LeaseRenewal.parse(call.body);
  const { handoff } = call.stage;
  needLease(call, lease_id);
  const told = handoff.renewals[renewal_key];
  const lease_until = told ?? inSeconds(call.switches.leaseSeconds);
  if (!told)
    call.store.put('handoffs', {
      ...handoff,
      lease_until,
      renewals: { ...handoff.renewals, [renewal_key]: lease_until },
    });
  return { id: handoff.id, lease_id, lease_until };
}
