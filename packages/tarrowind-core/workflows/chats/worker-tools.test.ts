/*
 * Tests the worker chat tools against a fake service that records each request and answers with
 * the caller's own identity. The cases cover repeated and stopped sends, replies under another
 * identity, and arguments that are refused with advice.
 */
import type { WorkerChatReply, WorkerChatRequest } from '@tarrowind/shared/contracts/workflows/chats/worker-chat.ts';
import { id, idOf } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import { callerOf } from '../testing/call-tools.ts';
import { workerChatTools } from './worker-tools.ts';

function workerChat(seenAs: object = {}) {
  const [scope, stop] = [{ accountId: id, projectId: id }, new AbortController()];
  const self = { handoffId: idOf(1), nodeId: idOf(2), nodeEpoch: 1 };
  const requests: WorkerChatRequest[] = [];
  const tools = workerChatTools({
    ...scope,
    ...self,
    leaseId: idOf(3),
    signal: stop.signal,
    async authorize() {},
    async request(body) {
      requests.push(body);
      // `seenAs` is spread last, so `{ nodeEpoch: 2 }` replaces the epoch 1 of `self` and the
      // reply no longer matches the options.
      return {
        ...scope,
        operation: body.operation,
        self: { kind: 'tarrowind', ...self, ...seenAs },
      } as WorkerChatReply;
    },
  });
  return { call: callerOf(tools), requests, stop };
}

test('a repeated operation sends the same message id, and a stopped stage nothing', async () => {
  const { call, requests, stop } = workerChat();
  const send = (operationId: string) => call('send_worker_message', { recipient_id: id, body: 'Hi' }, { operationId });
  // The message id is derived from the operation id, so the two sends for 'one' must be equal in
  // every field and 'two' must differ.
  for (const operationId of ['one', 'one', 'two']) await send(operationId);
  stop.abort();
  await expect(send('three')).rejects.toThrow('Worker conversation stopped.');
  // Still three: the send after the abort failed before it reached the service.
  expect(requests).toHaveLength(3);
  expect(requests[1]).toEqual(requests[0]);
  expect(requests[2]).not.toEqual(requests[0]);
});

test.each([{ nodeEpoch: 2 }, { nodeId: id }, { kind: 'registered_worker' }])(
  'a reply for %o is refused',
  async (other) => {
    await expect(workerChat(other).call('list_worker_agents')).rejects.toThrow('Worker conversation identity changed.');
  },
);

test.each([
  ['list_worker_agents', { after: 1 }, 'This tool takes no arguments.'],
  ['read_worker_channel', { lease_id: id }, 'Send one object with only these fields: after.'],
  ['read_worker_channel', { after: -1 }, 'the cursor from read_worker_channel.'],
  ['send_worker_message', { body: ' ', reply_to: id }, 'Check recipient_id, body: recipient_id and reply_to are IDs'],
])('%s refuses %o', async (tool, input, advice) => {
  // Refused arguments come back as a result with `invalid` set, not as a rejected promise.
  expect((await workerChat().call(tool, input)).invalid).toContain(advice);
});
