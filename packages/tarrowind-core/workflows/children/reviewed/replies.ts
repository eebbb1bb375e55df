/** What the parent's agent reads while a reviewed child has no result. */
import type { NativeChildRequest } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { UNACCEPTED } from '../parent-stage.ts';

/**
 * `observedOneOf` compares this value with the `admission` of a reply, so a changed reply field
 * must be changed there too.
 */
export const REVIEWED_ADMISSION = 'per_child_human_review';

/**
 * Every status but `pending_review` gets the second message, `relayed` included. `requestId`,
 * `admission` and `nextAction` are read again by `observedOneOf` to recognise a mere look.
 */
export function waitingReply({ id, status }: NativeChildRequest) {
  const message =
    status === 'pending_review'
      ? 'Waiting for exact human review in Flow. Keep this request ID; do not create a replacement.'
      : 'Original child is running or awaiting reviewed return. Observe this same request; do not accept or finish the parent with unresolved children.';
  return { requestId: id, status, admission: REVIEWED_ADMISSION, ...UNACCEPTED, nextAction: 'observe', message };
}

/**
 * Given when sending failed without telling whether the service has the request. The id is already
 * noted on this side, so observing it can send the request again.
 */
export function unconfirmedReply(requestId: string) {
  const message =
    'The original request reply was not confirmed. Observe this exact ID or recover it with list_native_child_agents; an absent immediate listing does not mean it failed. Do not submit a replacement request.';
  return { requestId, status: 'unconfirmed', nextAction: 'observe', ...UNACCEPTED, message };
}
