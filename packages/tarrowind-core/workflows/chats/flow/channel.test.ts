/*
 * Runs two agents of one flow against each other and checks what their chat channel lets through,
 * stores and shows. Messages leave through the agent's tools, reach the relay that the flow
 * records, and come in through the channel's receive. Most cases start from a valid setup and
 * spoil one thing, then expect the same refusal and no trace in the relay or the store. The later
 * groups cover byte budgets under a grant, waits that end in different ways, the person's side,
 * and the advice given on wrong arguments.
 */
import { randomUUID } from 'node:crypto';
import type { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { WorkflowChatPage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { describe, expect, test, vi } from 'vitest';
import type { RelayMessage } from '../../../devices/sealed/envelope.ts';
import { newMember, twoAgents } from '../testing/two-agents.ts';
import { conversationKey } from './conversation-file.ts';
import { humanChatHistory } from './history.ts';

type Agents = ReturnType<typeof twoAgents>;

/**
 * Broken rules of very different kinds end in this one answer, so a test that gets it must spoil a
 * single thing to show which rule was at work.
 */
const REFUSED = {
  name: 'ToolRefusal',
  message: 'This agent conversation is unavailable. Check its current Flow roles and paired computers.',
};
const refused = (call: Promise<unknown>) => expect(call).rejects.toMatchObject(REFUSED);

/**
 * Reads through the agent's own tool, so the result is what the model would see, not what the
 * store holds.
 */
async function bodiesRead(agent: Agents['ann'], input = {}): Promise<string[]> {
  const { messages } = await agent.call<{ messages: { message: FlowChatMessage }[] }>('read_channel', input);
  return messages.map(({ message }) => message.body);
}

describe('sending', () => {
  test('a message whose delivery failed is kept, and the same operation delivers that very message', async () => {
    const { flow, ann, ben } = twoAgents();
    // The fixed operation id makes every call a retry of the first one, not a new message.
    const say = (body: string) => ann.call('send_message', { recipientId: ben.id, body }, { operationId: 'one' });
    flow.isRelayDown = true;
    // A relay failure keeps its own message, unlike a refusal by the conversation's rules.
    await expect(say('Hello')).rejects.toMatchObject({ name: 'ToolRefusal', message: 'The relay is down.' });
    flow.isRelayDown = false;
    const { messageId } = await say('Hello');
    expect(await say('Hello')).toEqual({ messageId, status: 'sent', recipientId: ben.id, authority: 'data_only' });
    // An operation id stays tied to its first body; reusing it for other words is refused.
    await refused(say('Something else'));

    // The failed attempt already took sequence number 1, and the retry goes out under it.
    expect(flow.relayed[0]?.payload).toMatchObject({ id: messageId, sequence: 1 });
    // Id, sequence and body are the same on each delivery, which is how Ben ends up with a single
    // message.
    expect(flow.relayed[1]?.payload).toEqual(flow.relayed[0]?.payload);
    expect(await bodiesRead(ben)).toEqual(['Hello']);
  });

  // A case either returns fields that replace the valid input or changes the flow and returns
  // undefined, which spreads to nothing. A raised epoch no longer equals the one in Ben's
  // membership. A new flowId at each question makes a later membership differ from the earlier
  // one. JSON.parse('down') throws, yet the agent sees just the common refusal.
  test.each<[string, (agents: Agents) => unknown]>([
    ['to itself', ({ ann }) => ({ recipientId: ann.id })],
    ['to a stranger', () => ({ recipientId: randomUUID() })],
    ['in reply to nothing', () => ({ replyTo: randomUUID() })],
    ['to a member that has ended', ({ flow, ben }) => void flow.inactive.push(ben.id)],
    ['to a revoked device', ({ flow, ben }) => void flow.devices.delete(ben.member.nodeId)],
    ['to a device with a new key', ({ flow, ben }) => void flow.devices.get(ben.member.nodeId)!.epoch++],
    ['after the stage was stopped', ({ ann }) => ann.stop.abort()],
    ['while the flow changes', ({ flow }) => void Object.assign(flow, { onAsked: () => (flow.flowId = randomUUID()) })],
    ['while the service is down', ({ flow }) => void Object.assign(flow, { onAsked: () => JSON.parse('down') })],
  ])('nothing leaves %s', async (_, arrange) => {
    const agents = twoAgents();
    const input = { recipientId: agents.ben.id, body: 'Hello', ...(arrange(agents) as object) };
    await refused(agents.ann.call('send_message', input));
    expect(agents.flow.relayed).toEqual([]);
  });

  // Writes a nearly full conversation straight into the store, as the three lists have separate
  // limits of 100.
  test('the hundredth message is the last, in each direction and with the person', async () => {
    const { store, ann, ben, fromBen } = twoAgents();
    const key = conversationKey(ann.scope);
    const tell = (recipientId: string) => ann.call('send_message', { recipientId, body: 'Hello' });
    const oneOfEach = () => [tell(ben.id), tell('human'), ann.channel.receive(fromBen())];
    // One real round first, so that the stored state holds a valid entry of each kind to copy.
    await Promise.all(oneOfEach());
    const state = (await store.read<Record<'sent' | 'received' | 'human', object[]>>(key))!;
    // Received and human entries must be numbered 1, 2, 3 and so on without gaps, or the state
    // fails to load; the copies therefore get cursors 1 to 99.
    const many = ([first]: object[]) => Array.from({ length: 99 }, (_, index) => ({ ...first, cursor: index + 1 }));
    // Sent messages are stored without a cursor, so plain copies will do.
    const sent = Array(99).fill(state.sent[0]);
    await store.write(key, { ...state, sent, received: many(state.received), human: many(state.human) });

    // Brings each list from 99 to 100, which is still allowed; the next round would make 101.
    await Promise.all(oneOfEach());
    await Promise.all(oneOfEach().map(refused));
  });

  test('the list leaves out a member whose device is no longer trusted', async () => {
    const { flow, ann, ben } = twoAgents();
    expect(await ann.call('list_agents')).toMatchObject({ scope: 'flow_roles', members: [ann.member, ben.member] });
    // Ben stays a member of the flow; it is the missing device alone that takes him off the list.
    flow.devices.delete(ben.member.nodeId);
    expect(await ann.call('list_agents')).toMatchObject({ self: ann.member, members: [ann.member] });
  });
});

describe('receiving', () => {
  // Each case builds an otherwise valid message. The envelope and the payload inside it both name
  // a sender and an id, so cases that change just one of the two check that they must agree.
  test.each<[string, (agents: Agents) => RelayMessage]>([
    ['a sender that is no member', ({ fromBen }) => fromBen({ sender: newMember() })],
    ['a member under another persona', ({ fromBen, ben }) => fromBen({ sender: { ...ben.member, personaId: 'boss' } })],
    ['its own name', ({ fromBen, ann }) => fromBen({ sender: ann.member })],
    ['another device', ({ fromBen }) => ({ ...fromBen(), sender: fromBen({ sender: newMember() }).sender })],
    ['another flow', ({ fromBen }) => fromBen({ flowId: randomUUID() })],
    ['another project', ({ fromBen }) => fromBen({ projectId: randomUUID() })],
    ['an envelope of another message', ({ fromBen }) => ({ ...fromBen(), messageId: randomUUID() })],
    ['an expired envelope', ({ fromBen }) => ({ ...fromBen(), expiresAt: Date.now() - 1 })],
    ['a reply to nothing', ({ fromBen }) => fromBen({ replyTo: randomUUID() })],
    ['a grant that the flow lacks', ({ fromBen }) => fromBen({ grant: twoAgents({}).flow.relation })],
    ['a blank body', ({ fromBen }) => fromBen({ body: ' \n' })],
  ])('a message with %s is refused', async (_, make) => {
    const agents = twoAgents();
    await refused(agents.ann.channel.receive(make(agents)));
    // A refused first message must not even create the conversation's record.
    expect(await agents.store.read(conversationKey(agents.ann.scope))).toBeNull();
  });

  test('a message is stored once; its id and its sequence number are never used again', async () => {
    const { ann, fromBen } = twoAgents();
    const first = fromBen({ sequence: 1 });
    // Two deliveries at once both report success, since the message is stored, but the second adds
    // nothing.
    expect(await Promise.all([ann.channel.receive(first), ann.channel.receive(first)])).toEqual([true, true]);
    // The two refusals differ: first a known id with other words, then a new id with a sequence
    // number already used.
    await refused(ann.channel.receive(fromBen({ id: first.messageId, body: 'Other' })));
    await refused(ann.channel.receive(fromBen({ sequence: 1 })));
    // A message for another recipient, or with a body of 4001 characters, gives false and not a
    // refusal.
    expect(await ann.channel.receive(fromBen({ recipientId: randomUUID() }))).toBe(false);
    expect(await ann.channel.receive(fromBen({ body: 'x'.repeat(4001) }))).toBe(false);
    expect(await bodiesRead(ann)).toEqual(['Hello']);
  });

  test('pages hold eight, and hide what a former member said', async () => {
    const { flow, ann, fromBen } = twoAgents();
    // Nine messages are one more than a page holds: the first page ends at cursor 8 with more to
    // come, and reading after 8 gives the ninth.
    for (let count = 1; count <= 9; count++) await ann.channel.receive(fromBen({ body: `${count}` }));
    expect(await ann.call('read_channel')).toMatchObject({ cursor: 8, hasMore: true, authority: 'data_only' });
    expect(await bodiesRead(ann, { after: 8 })).toEqual(['9']);
    // With the sender gone from the members, its nine messages are filtered out on reading though
    // they stay stored.
    flow.members.pop();
    const empty = { messages: [], hasMore: false, humanMessages: [], humanHasMore: false, authority: 'data_only' };
    // An empty page moves the cursor to the end of the list, 9, so hidden messages are not looked
    // through again. The human cursor comes back as it was asked, 3.
    expect(await ann.call('read_channel', { humanAfter: 3 })).toEqual({ ...empty, cursor: 9, humanCursor: 3 });
  });
});

describe('under a grant', () => {
  test('each direction has its own bytes, which both ends count', async () => {
    const { ann, ben, fromBen } = twoAgents({ maxParentBytes: 100, maxChildBytes: 10 });
    // Bytes are counted, not characters: 'é' takes two in UTF-8, so 49 of them use 98 of the 100.
    await ann.call('send_message', { recipientId: ben.id, body: 'é'.repeat(49) });
    // Three more bytes would make 101. The refusal uses up nothing, so the two bytes that follow
    // still fit exactly.
    await refused(ann.call('send_message', { recipientId: ben.id, body: 'abc' }));
    await ann.call('send_message', { recipientId: ben.id, body: 'ab' });
    // Ben's direction has its own 10 bytes, untouched by what Ann sent; this message fills them
    // and one more byte is refused.
    await ann.channel.receive(fromBen({ body: 'x'.repeat(10) }));
    await refused(ann.channel.receive(fromBen({ body: 'x' })));
  });

  test('a message must name the live relation, and goes out of sight with it', async () => {
    const { flow, ann, ben, fromBen } = twoAgents({});
    // Under a grant a message without one is refused, and so is one whose grant differs from the
    // live relation in a single limit.
    await refused(ann.channel.receive(fromBen({ grant: undefined })));
    await refused(ann.channel.receive(fromBen({ grant: { ...flow.relation!, maxChildBytes: 31_000 } })));
    await ann.channel.receive(fromBen());
    expect(await bodiesRead(ann)).toEqual(['Hello']);
    // Once the relation has expired, reading gives an empty list without failing, while sending is
    // refused.
    flow.relation!.expiresAt = new Date(Date.now() - 1).toISOString();
    expect(await bodiesRead(ann)).toEqual([]);
    await refused(ann.call('send_message', { recipientId: ben.id, body: 'Late' }));
  });
});

describe('waiting', () => {
  test('a question is answered only by a reply to it, also behind a page of other messages', async () => {
    const { flow, ann, ben, fromBen } = twoAgents();
    // Nine unrelated messages fill more than a page, so the answer lies beyond the first eight
    // entries and the wait has to look past them.
    for (let count = 0; count < 9; count++) await ann.channel.receive(fromBen());
    const asking = ann.call('ask_agent', { recipientId: ben.id, body: 'Ready?' });
    // The read waits if the question has not arrived yet, so it makes sure that the question is
    // out before Ben answers.
    expect(await bodiesRead(ben, { timeoutSeconds: 60 })).toEqual(['Ready?']);
    await ben.call('send_message', { recipientId: ann.id, body: 'By the way' });
    // Receiving relays nothing, so the first relayed message is Ann's question. 'By the way' comes
    // from the right agent but names no question, and must not end the wait.
    await ben.call('send_message', { recipientId: ann.id, body: 'Yes', replyTo: flow.relayed[0]?.messageId });
    expect(await asking).toMatchObject({ status: 'answered', reply: { body: 'Yes' } });
  });

  test('a wait that ends empty is no failure', async () => {
    const { ann, ben } = twoAgents();
    const question = { recipientId: ben.id, body: 'Ready?', timeoutSeconds: 1 };
    // Both calls resolve with a status and a reason that the model can read, where a rejection
    // would look like a failed tool.
    expect(
      await Promise.all([ann.call('ask_agent', question), ann.call('read_channel', { timeoutSeconds: 1 })]),
    ).toMatchObject([
      { status: 'waiting', reason: expect.stringMatching(/^No reply before/) },
      { status: 'waiting', reason: expect.stringMatching(/^No new permitted messages/) },
    ]);
  });

  test('wake-ups without news end a read at its sixteenth look', async () => {
    const { flow, ann, fromBen } = twoAgents();
    const known = fromBen();
    let page: object | undefined;
    // Starts after the only message, so there is nothing to show, and each repeated delivery wakes
    // the read for no news.
    const reading = ann.call('read_channel', { after: 1, timeoutSeconds: 60 }).then((answer) => (page = answer));
    // Each await lets the read take its turn; the loop ends as soon as the answer has set the
    // page.
    while (!page) await ann.channel.receive(known);
    expect(await reading).toMatchObject({ reason: expect.stringMatching(/^The bounded observation limit/) });
    expect(flow.relayed).toEqual([]);
  });

  test.each<[string, (ann: Agents['ann'], call: AbortController) => void]>([
    ['the channel closes', (ann) => ann.channel.close()],
    ['the stage stops', (ann) => ann.stop.abort()],
    ['the call is cancelled', (_, call) => call.abort()],
  ])('a wait is refused when %s', async (_, end) => {
    const { flow, ann } = twoAgents();
    const [call, asked] = [new AbortController(), vi.fn()];
    flow.onAsked = asked;
    const reading = ann.call('read_channel', { timeoutSeconds: 60 }, { signal: call.signal });
    // Waits for a second question to the flow, so that the read is under way before it is ended
    // and is not merely refused at its start.
    await expect.poll(() => asked.mock.calls.length).toBeGreaterThan(1);
    end(ann, call);
    await refused(reading);
  });
});

describe('the person', () => {
  test('talks with the agent, and each answers only the other', async () => {
    const { flow, ann } = twoAgents();
    const message = { id: randomUUID(), body: 'How far are you?' };
    const reading = ann.call('read_channel', { timeoutSeconds: 60 });
    await ann.channel.human({ message }, 'paired');
    // The same message from the same source is accepted again but stored once, as the human cursor
    // of 1 shows.
    await ann.channel.human({ message }, 'paired');
    expect(await reading).toMatchObject({ humanMessages: [{ ...message, author: 'human' }], humanCursor: 1 });

    // The same id from another source is not taken for a repeat.
    await refused(ann.channel.human({ message }, 'local'));
    // The person may not reply to their own message; the agent's reply to it, just below, is
    // allowed.
    await refused(ann.channel.human({ message: { id: randomUUID(), body: 'Hm?', replyTo: message.id } }, 'local'));
    await ann.call('send_message', { recipientId: 'human', body: 'Half.', replyTo: message.id });
    // Both sides share one numbered list: the question has cursor 1, so reading after it gives
    // just the agent's reply at 2.
    expect(await ann.channel.human({ after: 1 }, 'local')).toMatchObject({
      messages: [{ body: 'Half.', author: 'agent', source: 'agent', replyTo: message.id }],
      cursor: 2,
    });
    // Talk with the person stays between the channel and the store and does not use the relay.
    expect(flow.relayed).toEqual([]);
  });

  test('reads an ended conversation, but only under the approval that it began with', async () => {
    const { flow, ann, ben, fromBen } = twoAgents({});
    // Nothing was said yet, so there is no record to show, and history refuses where a live
    // channel would begin an empty conversation.
    await refused(humanChatHistory(ann.scope));
    await ann.call('send_message', { recipientId: ben.id, body: 'Go on' });
    for (let count = 0; count < 9; count++) await ann.channel.receive(fromBen());
    // Closing ends the live way in, but history reads the stored record without the channel.
    ann.channel.close();
    await refused(ann.channel.human({}, 'local'));

    const page = WorkflowChatPage.parse(await humanChatHistory({ ...ann.scope, peers: {} }));
    expect(page).toMatchObject({ readOnly: true, flowId: flow.flowId, messages: [], cursor: 0 });
    // The peers' part is paged as well: one message sent, and eight of the nine received with more
    // to come.
    expect(page.peers).toMatchObject({ sentCursor: 1, receivedCursor: 8, hasMore: true });
    expect(page.peers?.sent).toMatchObject([{ body: 'Go on', nativeGrant: { childHandoffId: ben.id } }]);
    // The record opens just for the binding it was begun with and for the handoff's own device;
    // changing either one is refused.
    await refused(humanChatHistory({ ...ann.scope, historyBinding: 'b'.repeat(64) }));
    await refused(humanChatHistory({ ...ann.scope, nodeId: randomUUID() }));
  });
});

/**
 * A well-formed id lets the recipient check pass, so that the advice is about the next wrong
 * field.
 */
const someone = randomUUID();
// Several rows sit at an edge: 101 is one past the 100 messages that a list holds, and 2667
// characters of three bytes each make 8001 bytes. The person can be sent a message but not asked a
// question, so 'human' is wrong for ask_agent.
test.each([
  ['list_agents', [], 'Send one object with this tool’s fields.'],
  ['list_agents', { all: true }, 'This tool takes no arguments. Send an empty object: {}.'],
  [
    'read_channel',
    { before: 1 },
    'This tool takes only these fields: after, humanAfter, timeoutSeconds. Remove the others.',
  ],
  ['read_channel', { after: 1.5 }, 'after must be a whole number of 0 or more: the cursor from read_channel.'],
  ['read_channel', { humanAfter: 101 }, 'humanAfter must be a whole number from 0 to 100'],
  ['send_message', {}, 'Required: recipientId, body.'],
  ['send_message', { recipientId: 'Ben', body: '' }, 'recipientId must be "human" or the handoffId'],
  ['send_message', { recipientId: 'human', body: '', replyTo: null }, 'replyTo must be the id of a message'],
  ['send_message', { recipientId: 'human', body: '語'.repeat(2667) }, 'body must be a non-empty string'],
  ['send_message', { recipientId: someone, body: ' ' }, 'body must be a non-empty string'],
  ['ask_agent', { recipientId: 'human', body: 'Hi' }, 'recipientId must be the handoffId'],
  [
    'ask_agent',
    { recipientId: someone, body: 'Hi', timeoutSeconds: 0 },
    'timeoutSeconds must be a whole number from 1 to 60.',
  ],
])('%s tells the model what is wrong with its arguments (%#)', async (tool, input, advice) => {
  // Wrong arguments resolve with an `invalid` text and do not reject, so the model can read the
  // advice and try again.
  expect((await twoAgents().ann.call(tool, input)).invalid).toContain(advice);
});
