/** What a workflow role asks of the service under its own credential. */

import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { ChannelMembership } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import {
  HumanChatReply,
  HumanChatRequest,
  WorkerChatReply,
  WorkerChatRequest,
} from '@tarrowind/shared/contracts/workflows/chats/worker-chat.ts';
import { GrantedChildAction, GrantedChildrenListing } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import {
  PolicyPublication,
  PolicyPublicationAnswer,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import {
  NativeChildAction,
  NativeChildListing,
  PrivateChildAction,
  PrivateChildListing,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import {
  WorkerDelegationAction,
  WorkerDelegationListing,
} from '@tarrowind/shared/contracts/workflows/children/worker-delegation.ts';
import {
  ChannelRequest,
  ClaimedHandoff,
  DeliveredResult,
  ExecutorRegistration,
  ExecutorRenewal,
  HandoffClaim,
  Inbox,
  type InboxHandoff,
  LeaseRenewal,
  RegisteredExecutor,
  RenewedLease,
  ResultDelivery,
} from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { ExecutorResultReceipt } from '@tarrowind/shared/contracts/workflows/executor/step-results.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { z } from 'zod';
import type { WorkflowClientOptions } from '../../engine/identity/folder-identity.ts';

/**
 * No leading slash: it is resolved against the base, and a slash would discard the base's own
 * path.
 */
const EXECUTORS = 'workflow-executors';
const TIMEOUT_MS = 30_000;
/**
 * `URL.hostname` keeps the brackets of an IPv6 address, so they belong in the list.
 */
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
/**
 * Anchored at both ends, so a token of another kind, or one with a space or line break, does not
 * match.
 */
const CREDENTIAL = new RegExp(`^${buildSettings.executorCredentialPrefix}[\\w-]+$`);

/**
 * Checks every body before it is sent and every reply before it is returned. It never retries: whoever does must
 * repeat the same claim key, renewal key or receipt.
 *
 * @example new WorkflowExecutorClient(identity.workflowClient(getCredential))
 */
export class WorkflowExecutorClient {
  /**
   * Ends in a slash, which `safeBase` sees to and `#send` relies on.
   */
  readonly #base: URL;
  readonly #accountId: string;
  /**
   * Asked at each request and not kept, so a replaced credential takes effect without a new
   * client.
   */
  readonly #getCredential: () => Promise<string>;

  /**
   * Throws on an unfit address or an account id that is no UUID, before any request can be made.
   */
  constructor({ baseUrl, accountId, getCredential }: WorkflowClientOptions) {
    this.#base = safeBase(baseUrl);
    this.#accountId = Uuid.parse(accountId);
    this.#getCredential = getCredential;
  }

  async register(registration: ExecutorRegistration): Promise<RegisteredExecutor> {
    return RegisteredExecutor.parse(await this.#send(EXECUTORS, ExecutorRegistration.parse(registration)));
  }

  async renewRegistration(renewal: ExecutorRenewal): Promise<RegisteredExecutor> {
    const renewed = RegisteredExecutor.parse(await this.#send(EXECUTORS, ExecutorRenewal.parse(renewal)));
    // The schema proves just the form. Without this comparison the caller could go on with the
    // registration of another executor.
    if (renewed.id !== renewal.executor_id) throw new Error('Worker registration identity changed.');
    return renewed;
  }

  async inbox(): Promise<InboxHandoff[]> {
    // Without a body `#send` makes a GET, so the same path that registers with a POST lists the
    // inbox here.
    return Inbox.parse(await this.#send(EXECUTORS)).handoffs;
  }

  async nativeChildPolicies(publication: PolicyPublication): Promise<PolicyPublicationAnswer> {
    const body = PolicyPublication.parse(publication);
    return PolicyPublicationAnswer.parse(await this.#send(`${EXECUTORS}/native-child-policies`, body));
  }

  /**
   * Repeating a claim whose outcome is unknown takes the same `claimKey`; a new key would make it
   * a different claim.
   */
  claim(handoffId: string, claimKey: string): Promise<ClaimedHandoff> {
    return this.#post(handoffId, 'claim', HandoffClaim, { claim_key: claimKey }, ClaimedHandoff);
  }

  renew(handoffId: string, leaseId: string, renewalKey: string): Promise<RenewedLease> {
    return this.#post(handoffId, 'renew', LeaseRenewal, { lease_id: leaseId, renewal_key: renewalKey }, RenewedLease);
  }

  /**
   * After an unknown outcome the caller sends the same receipt again, because the first one may
   * have been delivered.
   */
  complete(handoffId: string, leaseId: string, receipt: ExecutorResultReceipt): Promise<DeliveredResult> {
    return this.#post(handoffId, 'result', ResultDelivery, { lease_id: leaseId, receipt }, DeliveredResult);
  }

  channel(handoffId: string, leaseId: string): Promise<ChannelMembership> {
    return this.#post(handoffId, 'channel', ChannelRequest, { lease_id: leaseId }, ChannelMembership);
  }

  grantedChannel(handoffId: string, leaseId: string): Promise<ChannelMembership> {
    return this.#post(handoffId, 'granted-channel', ChannelRequest, { lease_id: leaseId }, ChannelMembership);
  }

  delegations(handoffId: string, action: WorkerDelegationAction): Promise<WorkerDelegationListing> {
    return this.#post(handoffId, 'delegations', WorkerDelegationAction, action, WorkerDelegationListing);
  }

  privateNativeChildren(handoffId: string, action: PrivateChildAction): Promise<PrivateChildListing> {
    return this.#post(handoffId, 'private-native-children', PrivateChildAction, action, PrivateChildListing);
  }

  nativeChildren(handoffId: string, action: NativeChildAction): Promise<NativeChildListing> {
    return this.#post(handoffId, 'native-children', NativeChildAction, action, NativeChildListing);
  }

  grantedNativeChildren(handoffId: string, action: GrantedChildAction): Promise<GrantedChildrenListing> {
    return this.#post(handoffId, 'granted-native-children', GrantedChildAction, action, GrantedChildrenListing);
  }

  /**
   * A reply of the right form may still belong to another account, handoff or message, so it is
   * compared with the request before it is returned.
   */
  async humanChat(handoffId: string, request: z.input<typeof HumanChatRequest>): Promise<HumanChatReply> {
    const reply = await this.#post(handoffId, 'human-chat', HumanChatRequest, request, HumanChatReply);
    if (reply.accountId !== this.#accountId || !answers(reply, request, handoffId))
      throw new Error('Conversation scope changed.');
    return reply;
  }

  async workerChat(handoffId: string, request: z.input<typeof WorkerChatRequest>): Promise<WorkerChatReply> {
    const reply = await this.#post(handoffId, 'worker-chat', WorkerChatRequest, request, WorkerChatReply);
    const { operation, accountId, self } = reply;
    // `self` is the worker that the service takes the caller for, and it has to be the one of this
    // handoff.
    if (operation !== request.operation || accountId !== this.#accountId || self.handoffId !== handoffId)
      throw new Error('Worker conversation scope changed.');
    return reply;
  }

  /**
   * The shared path of the handoff calls. Id and body are parsed before `#send` runs, so wrong
   * input costs no request, and the reply is parsed after it. A `ZodError` can thus come from
   * either side of the exchange.
   */
  async #post<Body extends z.ZodType, Reply extends z.ZodType>(
    handoffId: string,
    operation: string,
    bodyRecord: Body,
    body: z.input<Body>,
    replyRecord: Reply,
  ): Promise<z.output<Reply>> {
    const path = `workflow-handoffs/${Uuid.parse(handoffId)}/${operation}`;
    return replyRecord.parse(await this.#send(path, bodyRecord.parse(body)));
  }

  /**
   * Returns the reply's JSON unchecked; the callers parse it. A failure to get a readable reply
   * becomes `outcomeUnknown`, while an HTTP error keeps its `status`, so that a caller can tell a
   * 409 from a 503.
   */
  async #send(path: string, body?: unknown): Promise<unknown> {
    const credential = await this.#getCredential();
    // Checked before the fetch, so a token of another kind does not leave this computer.
    if (!CREDENTIAL.test(credential)) throw new Error('A scoped Vextal executor credential is required.');
    const reply = await serviceFetch(new URL(path, this.#base), {
      method: body === undefined ? 'GET' : 'POST',
      headers: {
        Authorization: `Bearer ${credential}`,
        'Vextal-Account-Id': this.#accountId,
        'Content-Type': 'application/json',
      },
      body: body === undefined ? null : JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    }).catch(outcomeUnknown);
    // The service may have acted even though its answer cannot be read, so broken JSON counts as
    // an unknown outcome too.
    if (reply.ok) return reply.json().catch(outcomeUnknown);

    // The error's body is not used; cancelling it frees the connection.
    await reply.body?.cancel();
    const { status } = reply;
    const message = `Workflow executor request failed (${status}). Inspect the run; reuse the same claim or result when retrying an uncertain response.`;
    throw Object.assign(new Error(message), { status });
  }
}

/**
 * Accepts HTTPS anywhere and plain HTTP on this computer alone, because the credential goes with
 * every request. A user name, password, query or fragment is refused as well.
 */
function safeBase(address: string): URL {
  // Gives null for text that is no URL; `isSafe` is then false and the line below throws before it
  // reads a property of null.
  const url = URL.parse(address);
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSafe || url.username || url.password || url.search || url.hash)
    throw new Error('Use HTTPS, or localhost for a disposable test.');
  // Makes the path end in exactly one slash: both `/api/v1` and `/api/v1//` become `/api/v1/`.
  // Without it, resolving `workflow-executors` would replace `v1` instead of following it.
  url.pathname = url.pathname.replace(/\/*$/, '/');
  return url;
}

/**
 * Replaces the original failure with one code, which callers can recognise as retryable. As it
 * returns `never`, the `catch` leaves the type of the awaited reply unchanged.
 */
function outcomeUnknown(): never {
  throw codedError(
    'WORKFLOW_EXECUTOR_UNREACHABLE',
    'Workflow executor request did not complete. Its outcome is unknown; inspect the run and reuse the same claim or result when retrying.',
  );
}

/**
 * Whether a reply of the right form answers this very request. The account is compared by
 * `humanChat`.
 */
function answers(reply: HumanChatReply, request: z.input<typeof HumanChatRequest>, handoffId: string): boolean {
  // A `list` reply is refused first, whatever was asked.
  if (reply.operation === 'list' || reply.worker.handoffId !== handoffId) return false;
  // If either side is a `read`, both must be. A `read` reply to a `send` gives false here, and
  // past this line both sides are a `send`.
  if (reply.operation === 'read' || request.operation === 'read') return reply.operation === request.operation;
  const { id, sender } = reply.message;
  // The message must carry the id that was sent and come from this handoff's worker. With the
  // right id but a human sender it is refused.
  return id === request.message_id && sender.kind === 'registered_worker' && sender.handoffId === handoffId;
}
