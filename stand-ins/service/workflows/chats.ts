/** Who may talk in a flow. The agents' own chat goes sealed over the relay; only that with workers is kept here. */

import { randomUUID } from 'node:crypto';
import { sameRecord } from '@tarrowind/core/agent/records/digests.ts';
import type {
  ChannelMember,
  ChannelMembership,
  GrantRelation,
} from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import {
  type ChatParticipant,
  type WorkerChatMessage,
  type WorkerChatReply,
  WorkerChatRequest,
} from '@tarrowind/shared/contracts/workflows/chats/worker-chat.ts';
import { ChannelRequest } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { Store } from '../data/store.ts';
import { found } from '../http/route.ts';
import { inSeconds, need } from './rules.ts';
import { isLeased, needLease, type Stage, type StageCall, stageOf, stagesWhere } from './stages.ts';

/**
 * The stage that asks counts towards this limit.
 */
const MAX_MEMBERS = 16;
const PAGE = 8;

/**
 * Answers whom a leased stage may talk to. A stage under a grant sees only the other ends of its
 * live relations; any other stage sees the leased stages of its flow that are outside grants, plus
 * the members that `addMember` put there.
 */
export function channel(call: StageCall): ChannelMembership {
  const { store, stage } = call;
  needLease(call, ChannelRequest.parse(call.body).lease_id);
  const self = memberOf(stage);
  const relations = relationsOf(store, stage);
  // The test is for undefined, not for emptiness: a stage with a grant but no live relation has an
  // empty list and is alone in its channel, instead of falling back to the whole flow.
  const others = relations
    ? relations.map(({ parentHandoffId: parent, childHandoffId: child }) =>
        memberOf(stageOf(store, parent === self.handoffId ? child : parent)),
      )
    : [
        ...neighboursOf(store, stage).map(memberOf),
        ...store.list('flowMembers', { flow_id: stage.handoff.flow_id }).map(({ member }) => member),
      ];
  // `self` stands first, so the cut at the limit can never drop the stage that asks.
  const members = [self, ...others].slice(0, MAX_MEMBERS);
  const activeMemberIds = members.map(({ handoffId }) => handoffId);
  return { ...scopeOf(stage), self, members, activeMemberIds, ...(relations && { granted: { relations } }) };
}

/**
 * Serves the three operations of the chat with workers: `channel` lists them, `read` pages through
 * what they sent to this stage, and what remains is a send. The lease and the absence of a grant
 * are checked before any of them.
 */
export function workerChat(call: StageCall): WorkerChatReply {
  const { store, stage } = call;
  const { flow_id } = stage.handoff;
  const request = WorkerChatRequest.parse(call.body);
  needLease(call, request.lease_id);
  need(!relationsOf(store, stage), 'a handoff under a grant has no worker chat');
  const self = participantOf(stage);
  const reply = {
    version: 1,
    transport: 'authenticated_server_text',
    authority: 'data_only',
    ...scopeOf(stage),
    self,
  } as const;
  const workers = store.list('flowWorkers', { flow_id }).map(({ worker }) => worker);

  if (request.operation === 'channel')
    return { ...reply, operation: 'channel', members: [self, ...workers].slice(0, MAX_MEMBERS) };
  if (request.operation === 'read') {
    // Cursors are numbered across the whole flow, so a reader sees gaps where messages went to
    // others. Its own messages to workers are not among the unread.
    const unread = store
      .list('workerMessages', { flow_id })
      .map(({ message }) => message)
      .filter(({ cursor, recipient }) => cursor > request.after && recipient.handoffId === self.handoffId);
    const messages = unread.slice(0, PAGE);
    // With ten unread messages, cursors 1 to 10 in order, and `after` 0, the reply holds 1 to 8,
    // cursor 8 and `hasMore` true; reading after 8 then gives 9 and 10. An empty page hands
    // `after` back, so the reader keeps its place.
    const cursor = messages.at(-1)?.cursor ?? request.after;
    return { ...reply, operation: 'read', messages, cursor, hasMore: unread.length > PAGE };
  }
  const { message_id: id, recipient_id, body, reply_to: replyTo } = request;
  const recipient = found(
    workers.find(({ handoffId }) => handoffId === recipient_id),
    'worker',
  );
  // This must be read before `post`, which stores a row under the same id; afterwards it would be
  // true for every message.
  const idempotent = Boolean(store.get('workerMessages', id));
  const message = post(store, flow_id, { id, sender: self, recipient, body, replyTo });
  return { ...reply, operation: 'send', message, idempotent };
}

/** Lets a device that runs no stage talk in this stage's flow. Adding it again gives the same member. */
export function addMember(store: Store, { handoff: { flow_id } }: Stage, deviceId: string): ChannelMember {
  const { id: nodeId, epoch: nodeEpoch } = found(store.get('devices', deviceId), 'device');
  // The match is by device within this flow. Without it, `guest` would give the device fresh ids
  // on each call, and it would show up as several members. An earlier member comes back as stored,
  // with the epoch it was added with.
  const earlier = store.list('flowMembers', { flow_id }).find(({ member }) => member.nodeId === nodeId);
  return (earlier ?? store.put('flowMembers', { flow_id, member: { ...guest(), nodeId, nodeEpoch } })).member;
}

export function addWorker(store: Store, { handoff: { flow_id } }: Stage): ChatParticipant {
  const worker = { kind: 'registered_worker', ...guest(), executorId: randomUUID() } as const;
  // The row's id is the worker's `handoffId`, so `sayAsWorker` can look the worker up by it and
  // `workerChat` can match `recipient_id` against it.
  return store.put('flowWorkers', { id: worker.handoffId, flow_id, worker }).worker;
}

export function sayAsWorker(store: Store, stage: Stage, workerId: string, body: string): WorkerChatMessage {
  const { worker: sender } = found(store.get('flowWorkers', workerId), 'worker');
  return post(store, stage.handoff.flow_id, { id: randomUUID(), sender, recipient: participantOf(stage), body });
}

/**
 * Stores a message once per id. A repeat with the same content returns the stored message, and one
 * with other content is refused.
 */
function post(store: Store, flow_id: string, said: Omit<WorkerChatMessage, 'cursor' | 'createdAt'>): WorkerChatMessage {
  const earlier = store.get('workerMessages', said.id)?.message;
  if (earlier) {
    // The caller knows neither cursor nor time, so both are taken from the stored message; the
    // comparison then rests on sender, recipient, body and `replyTo`.
    need(
      sameRecord(earlier, { ...said, cursor: earlier.cursor, createdAt: earlier.createdAt }),
      'another message has this id',
    );
    return earlier;
  }
  // The fourth message of a flow gets cursor 4. This counts on messages staying in the store,
  // since removing one would let a cursor be used twice.
  const message = { ...said, cursor: store.list('workerMessages', { flow_id }).length + 1, createdAt: inSeconds(0) };
  return store.put('workerMessages', { id: said.id, flow_id, message }).message;
}

/** Undefined for a stage that has nothing to do with a grant. */
function relationsOf(store: Store, stage: Stage): GrantRelation[] | undefined {
  const { id, native_grant_child } = stage.handoff;
  // Having given a grant is enough to count as a parent, even before any child exists; the result
  // is then an empty list.
  if (!native_grant_child && store.list('childGrants', { parent_handoff_id: id }).length === 0) return undefined;
  // A child sees just its own relation, a parent those of all its granted children.
  const children = native_grant_child
    ? [stage]
    : store.list('grantedChildren', { parent_handoff_id: id }).map(({ handoff_id }) => stageOf(store, handoff_id));
  return children.flatMap((child) => {
    const { native_grant_child: claim, lease_id: childLeaseId } = child.handoff;
    if (!claim || !childLeaseId) return [];
    // Both ends must hold their leases, so a relation vanishes from both channels as soon as
    // either lapses.
    if (!isLeased(store, child) || !isLeased(store, stageOf(store, claim.parent_handoff_id))) return [];
    return {
      grantId: claim.grant_id,
      requestId: claim.request_id,
      policyDigest: claim.policy_digest,
      parentHandoffId: claim.parent_handoff_id,
      parentLeaseId: claim.parent_lease_id,
      childHandoffId: child.handoff.id,
      childLeaseId,
      maxParentBytes: claim.policy.task_scope.max_task_bytes,
      maxChildBytes: claim.max_result_bytes,
      expiresAt: claim.expires_at,
    };
  });
}

function neighboursOf(store: Store, { handoff }: Stage): Stage[] {
  // A parent whose relations are an empty list is left out as well, because an empty array is
  // truthy.
  return stagesWhere(store, { flow_id: handoff.flow_id }).filter(
    (other) => other.handoff.id !== handoff.id && isLeased(store, other) && !relationsOf(store, other),
  );
}

function scopeOf({ run, handoff }: Stage) {
  return { accountId: run.account_id, projectId: run.project_id, flowId: handoff.flow_id };
}

function memberOf({ handoff, executor, device }: Stage): ChannelMember {
  return {
    handoffId: handoff.id,
    workflowRunId: handoff.run_id,
    stageId: handoff.stage_id,
    stageAttempt: 1,
    nodeId: device.id,
    nodeEpoch: device.epoch,
    personaId: executor.persona_id,
    personaRevision: executor.persona_revision,
  };
}

function participantOf(stage: Stage): ChatParticipant {
  return { kind: 'tarrowind', ...memberOf(stage), executorId: stage.executor.id };
}

/**
 * Guests run no stage, so their ids are made up. The caller adds what tells them apart: the
 * device's node, or an executor id.
 */
function guest() {
  const ids = { handoffId: randomUUID(), workflowRunId: randomUUID(), stageId: randomUUID() };
  return { ...ids, stageAttempt: 1, personaId: 'guest', personaRevision: 1 };
}
