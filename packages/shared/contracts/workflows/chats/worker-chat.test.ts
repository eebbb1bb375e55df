/*
 * Checks the request and reply schemas of the relayed chats, both between agents and with a
 * person. The fixtures build on one another: `device` extends `worker`, and the replies share one
 * envelope, so a changed field name shows up in several records at once.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../testing/cases.ts';
import { id, offsetTime } from '../testing/records.ts';
import { HumanChatReply, HumanChatRequest, WorkerChatReply, WorkerChatRequest } from './worker-chat.ts';

const worker = {
  kind: 'registered_worker',
  handoffId: id,
  workflowRunId: id,
  stageId: id,
  stageAttempt: 1,
  executorId: id,
  personaId: 'a',
  personaRevision: 1,
};
/**
 * `kind` follows the spread and so replaces the worker’s. Without the two node fields this kind is
 * refused, as a case below shows.
 */
const device = { ...worker, kind: 'tarrowind', nodeId: id, nodeEpoch: 1 };
const reply = {
  version: 1,
  transport: 'authenticated_server_text',
  authority: 'data_only',
  accountId: id,
  projectId: id,
  flowId: id,
};
const message = { id, cursor: 1, createdAt: offsetTime, body: 'Hello', sender: worker };

describeRecord(
  'WorkerChatRequest',
  WorkerChatRequest,
  { operation: 'send', version: 1, lease_id: id, message_id: id, recipient_id: id, body: 'Hello' },
  [
    [{ body: '  ' }, 'body: *'],
    [{ recipient_id: undefined }, 'recipient_id: *'],
  ],
);

test.each([WorkerChatRequest, HumanChatRequest])(
  'a chat is read from its start unless a cursor is given (%#)',
  (schema) => {
    // `after` is left out here, so the 0 can only come from the schema’s default.
    expect(schema.parse({ operation: 'read', version: 1, lease_id: id })).toHaveProperty('after', 0);
  },
);

describeRecord(
  'WorkerChatReply',
  WorkerChatReply,
  {
    ...reply,
    operation: 'read',
    self: device,
    messages: [{ ...message, recipient: device }],
    cursor: 1,
    hasMore: false,
  },
  [
    [{ 'self.nodeId': undefined }, 'self.nodeId: *'],
    [{ authority: 'instruction' }, 'authority: *'],
  ],
);

// A device is refused with a message of its own, not as an unknown kind, which shows that the
// union still recognises it.
describeRecord(
  'HumanChatReply',
  HumanChatReply,
  { ...reply, operation: 'send', worker, canSend: true, message, idempotent: false },
  [
    [{ 'message.sender': { kind: 'human', userId: id } }],
    [{ 'message.sender': device }, 'message.sender: Use the paired-computer channel for native conversations.'],
    [{ 'message.sender': { kind: 'human', userId: 'me' } }, 'message.sender.userId: *'],
  ],
);
