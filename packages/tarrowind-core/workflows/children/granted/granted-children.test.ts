/*
 * Runs GrantedChildren against a service that answers a listing and fails each other action with a
 * status the test can change. The request comes first, because pending and observe rely on the
 * record it keeps in the store. Observing then shows which failures are absorbed and which reach
 * the caller.
 */
import { nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { id, peer } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import { temporaryStore } from '../../testing/call-tools.ts';
import { UNACCEPTED } from '../parent-stage.ts';
import { grantFor } from '../testing/grants.ts';
import { GrantedChildren, type GrantedChildToolOptions } from './granted-children.ts';
import { peerIdentityOf } from './mailbox.ts';
import { GRANTED_ADMISSION } from './replies.ts';

test('a child for which the service has no room yet stays pending, and observing it does not end the run', async () => {
  const grant = { ...grantFor(['developer'], { max_concurrent: 1 }), children_reserved: 1, children_active: 1 };
  const persistence: Persistence = temporaryStore();
  const { signal } = new AbortController();
  let status = 409;
  const children = new GrantedChildren({
    crypto: { identity: peerIdentityOf(id, peer), persistence, now: Date.now } as GrantedChildToolOptions['crypto'],
    projectId: id,
    parentRunId: id,
    parentHandoffId: id,
    leaseId: id,
    parentAgentId: id,
    parentApprovalId: id,
    signal,
    patienceMs: 0,
    authorize: async () => {},
    // The status is read at each call, so a later assignment changes the next failure. The listing
    // has no requests, which is what lets observe take a 409 as a lack of room.
    async request({ action }) {
      if (action !== 'list') throw nativeStatusError(status);
      return {
        flow_id: id,
        project_id: id,
        grants: [grant],
        requests: [],
        admission: GRANTED_ADMISSION,
        ...UNACCEPTED,
      };
    },
    onGuardNotice() {},
    onExpiredUnconsumed() {},
  });
  const { policy, policy_digest } = grant.review.targets[0]!;
  const target = { kind: 'granted_native', grant_id: id, policy_id: policy.id, policy_digest } as const;

  // This resolves although the dispatch fails: the request is recorded before it is sent, so the
  // child can still be found and retried.
  await children.request(target, 'Build it', { runId: id, operationId: 'first', signal });
  const [requestId = ''] = await children.pending();
  expect(await children.observe(requestId, signal)).toMatchObject({ requestId, status: 'unconfirmed' });
  // Any other failure than a 409 must reach the caller, or a lasting refusal would look like
  // waiting.
  status = 403;
  await expect(children.observe(requestId, signal)).rejects.toMatchObject({ status });
});
