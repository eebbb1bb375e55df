/*
 * Drives the conversation section in a page against a scripted workflowChat, and checks both what
 * is shown and what was requested. Each test begins with openChat, which opens the conversation of
 * the live task, so the first recorded request is that opening read. The messages array and the
 * task record are shared between test and host: pushing to the array, setting task.ended or
 * replacing host.workflowChat decides what the next read brings.
 */
import type {
  PeerChatMessage,
  StoredChatMessage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { expect, test } from 'vitest';
import { SHOP, TIDES } from '../../testing/records.ts';
import { openRoles } from '../testing/open-roles.ts';
import { entryOf, fail, inMinutes, messageOf, NOON, pageOf, roleNamed } from '../testing/role-records.ts';

const UP_TO_DATE = 'Up to date. The agent reads messages when it checks its conversation.';
const MORE = 'More saved messages are available.';
const ENDED = 'This task has ended. Saved messages are read-only. Any unsent text is retained below for copying.';

/** A role at work on the task "live", which has ended the task "saved". The first is open. */
async function openChat(messages: StoredChatMessage[] = []) {
  const saved = entryOf('saved', { phase: 'completed', conversation: { approvalId: 'developer', name: 'Earlier' } });
  const shown = await openRoles([roleNamed('Developer', { state: 'working', conversationId: 'live' })], [saved]);
  const task = { messages, ended: false };
  const chat = ({ handoffId, after = 0, message }: WorkflowChatRequest) => {
    if (handoffId === 'saved') return { ...pageOf([messageOf('Long ago')]), handoffId, readOnly: true };
    // A message already stored under this id is not added again, so a retry after a lost reply
    // leaves one copy.
    if (message && !messages.some(({ id }) => id === message.id)) {
      messages.push(messageOf(message.id, { body: message.body, author: 'human', source: 'local' }));
    }
    // The cursor counts the messages passed, at most eight a page. With nine stored, a read after
    // 0 gives cursor 8 and hasMore, and a read after 8 gives cursor 9 and no more.
    const cursor = Math.min(after + 8, messages.length);
    return {
      ...pageOf(messages.slice(after, cursor)),
      cursor,
      hasMore: cursor < messages.length,
      readOnly: task.ended,
    };
  };
  shown.host.workflowChat = chat;
  await shown.button('Open conversation').click().then(shown.idle);
  return {
    ...shown,
    task,
    chat,
    composer: shown.section.getByLabel('Message the agent'),
    press: (name: string) => shown.button(name).click().then(shown.idle),
    lines: () => shown.section.getByRole('list', { name: 'Conversation messages' }).locator('li > *').allTextContents(),
    requests: () => shown.callsOf('nativeDevices.workflowChat').flat() as WorkflowChatRequest[],
    // Pushes the flush event and waits for one more recorded answer. The count taken before the
    // push is therefore the index of the new answer, whose second argument carries the saved flag.
    async maySafelyClose() {
      const answers = () => shown.callsOf('nativeAgent.onFlushLocalView');
      const before = answers().length;
      await shown.push('nativeAgent.onFlushLocalView', 'ticket');
      await expect.poll(answers).toHaveLength(before + 1);
      return Object(answers()[before]?.[1]).saved;
    },
  };
}

test('messages are shown as plain text under their writers, and opening again goes on where it was', async () => {
  const said = [messageOf('<b>Hi</b>'), messageOf('From afar', { author: 'human', source: 'paired' })];
  const { composer, press, says, lines, requests, focused } = await openChat(said);
  expect(await focused()).toBe('Conversation · Developer');
  await composer.fill('  How far?\n');
  await press('Send message');
  await press('Open conversation');
  await says(UP_TO_DATE);
  // The time is cut from each heading, and the typed text comes back without its outer spaces and
  // line break, since sendMessage trims it.
  expect((await lines()).map((line) => line.replace(/ · 12:00:00\sPM$/, ':'))).toEqual([
    ...['Developer:', '<b>Hi</b>'],
    ...['Human · paired device:', 'From afar'],
    ...['Human · this computer:', 'How far?'],
  ]);
  // The opening read starts at 0 and takes two messages. The send asks after 2 and gets its own
  // message back, which moves the cursor to 3, where the second opening goes on.
  expect([requests().map(({ after }) => after), await composer.inputValue()]).toEqual([[0, 2, 3], '']);
});

test('a message whose reply is lost goes again as it was, and is pending until a page shows it', async () => {
  const { host, task, chat, composer, press, says, requests } = await openChat();
  // Eight messages come first, so the one sent becomes the ninth and falls just outside the first
  // page.
  task.messages.push(...Array.from({ length: 8 }, (_, index) => messageOf(`Step ${index}`)));
  // The host stores the message before the reply fails, so the panel cannot tell whether it
  // arrived.
  host.workflowChat = (request) => chat(request) && fail();
  await composer.fill('Stop soon');
  await press('Send message');
  await says('Delivery is unconfirmed. Refresh or retry this same message; your text is retained.');

  host.workflowChat = chat;
  await press('Retry same message');
  await says(MORE);
  // The failed read did not move the cursor, so the retry gets the first eight messages and not
  // the sent one. It stays pending, with the composer locked and its text kept.
  expect([await composer.isDisabled(), await composer.inputValue()]).toEqual([true, 'Stop soon']);
  await press('Load more messages');
  await says(UP_TO_DATE);
  expect([await composer.isDisabled(), await composer.inputValue()]).toEqual([false, '']);
  const sent = { id: task.messages[8]?.id, body: 'Stop soon' };
  // In order: the opening, the lost send, the retry under the same id and body, and the loading of
  // the second page, which carries no message.
  expect(requests().map(({ message }) => message)).toEqual([undefined, sent, sent, undefined]);
});

test('spaces are not sent, and neither is a text over 8,000 bytes, which says so', async () => {
  const { section, composer, press, requests } = await openChat();
  await composer.fill('  \n ');
  await press('Send message');
  // This character takes three bytes in UTF-8, so 2,667 of them make 8,001 bytes, one over the
  // limit, though the text has far fewer than 8,000 characters.
  await composer.fill('潮'.repeat(2667));
  await press('Send message');
  await section.getByText('This message is too long to send.').waitFor();
  // The one request is the opening read; neither press of the send button led to another.
  expect([await composer.getAttribute('aria-invalid'), requests().length]).toEqual(['true', 1]);
  // 2,666 times three bytes and two letters make exactly 8,000. The trailing space does not count,
  // because the size is taken from the trimmed text.
  await composer.fill(`${'潮'.repeat(2666)}ab `);
  await press('Send message');
  expect(requests()).toHaveLength(2);
});

test('unsent text outlasts its task, and is given up for another task, project or a close only when asked', async () => {
  const shown = await openChat();
  const { page, panel, task, composer, button, press, choose, answer, says, lines, maySafelyClose } = shown;
  expect(await maySafelyClose()).toBe(true);
  await composer.fill('Wait');
  task.ended = true;
  await press('Refresh conversation');
  await says(ENDED);
  // The field is read-only but not disabled, so the text in it can still be selected and copied.
  expect([await composer.isEditable(), await composer.isEnabled(), await button('Send message').count()]).toEqual([
    false,
    true,
    0,
  ]);

  await choose('Project', TIDES);
  await page.getByText('Discard the unsent conversation message before switching projects?').waitFor();
  await answer('Cancel');
  // With another folder selected on the Agents screen, the Manage devices button would switch
  // projects too, so it has to ask as well.
  shown.agent.selectedWorkspace = () => ({ root: TIDES });
  await button('Manage devices').click();
  await answer('Cancel');
  await button('View saved conversation').click();
  await page.getByText('Discard the unsent conversation message before switching tasks?').waitFor();
  await answer('Cancel');
  const project = await panel.getByRole('combobox', { name: 'Project' }).inputValue();
  // After three refusals project and text are as they were, and the panel still reports unsent
  // text when the window is to close.
  expect([project, await composer.inputValue(), await maySafelyClose()]).toEqual([SHOP, 'Wait', false]);

  await button('View saved conversation').click();
  await answer('Discard message');
  await expect.poll(lines).toEqual([expect.stringMatching(/^Earlier/), 'Long ago']);
  // A read-only conversation with nothing typed has no composer, unlike the ended one above, which
  // kept it for the sake of its text.
  expect([await composer.count(), await maySafelyClose()]).toEqual([0, true]);
});

test('another project has none of the conversation', async () => {
  const { section, composer, choose, answer, maySafelyClose } = await openChat([messageOf('Hi')]);
  await composer.fill('Wait');
  await choose('Project', TIDES);
  await answer('Discard message');
  // Waiting for the enabled button shows that the new project has been read. Without it the count
  // of zero below could be taken too early and prove nothing.
  await section.getByRole('button', { name: 'Open conversation', disabled: false }).waitFor();
  expect([await section.getByText('Conversation ·').count(), await maySafelyClose()]).toEqual([0, true]);
});

test('a failed read, or a page of another task, leaves what was read', async () => {
  const { host, press, says, lines } = await openChat([messageOf('Hi')]);
  host.workflowChat = fail;
  await press('Refresh conversation');
  await says('Conversation unavailable. Check the active task and its connection.');
  // The page succeeds but names another handoffId, so readPage leaves both the messages and the
  // status alone.
  host.workflowChat = () => ({ ...pageOf([messageOf('Stray')]), handoffId: 'other' });
  await press('Refresh conversation');
  expect(await lines()).toEqual([expect.any(String), 'Hi']);
});

test('the agent’s exchanges are read by cursors of their own', async () => {
  const { host, section, press, says, requests } = await openChat();
  const exchange = (id: string, from: string, facts: Partial<PeerChatMessage> = {}): PeerChatMessage => ({
    ...{ id, body: `Text ${id}`, cursor: 1, createdAt: NOON.getTime(), recipientId: 'there', ...facts },
    sender: { handoffId: from, nodeId: 'desk', personaId: 'designer', personaRevision: 3 },
  });
  const nativeGrant = {
    grantId: 'g',
    requestId: 'r',
    parentHandoffId: '',
    childHandoffId: '',
    expiresAt: inMinutes(9),
  };
  // An exchange sent from the open task is listed under the name of its role, while one from
  // another task goes by its personaId.
  const sent = [exchange('out', 'live')];
  const received = [exchange('in', 'other', { replyTo: 'out', nativeGrant })];
  // The two cursors differ, so mixing them up would show in the next request. More exchanges are
  // enough for the status to say that there is more to load.
  host.workflowChat = () => ({
    ...pageOf([]),
    peers: { sent, received, sentCursor: 1, receivedCursor: 8, hasMore: true },
  });
  await press('Refresh conversation');
  await says(MORE);
  await press('Load more messages');
  // What the page gave as sentCursor and receivedCursor goes back as sentAfter and receivedAfter.
  expect(requests().at(-1)?.peers).toEqual({ sentAfter: 1, receivedAfter: 8 });

  await section.getByText('Agent exchanges').click();
  const listed = (name: string) => section.getByRole('list', { name }).getByRole('listitem').allTextContents();
  expect([await listed('Saved outgoing messages'), await listed('Received by this agent')]).toEqual([
    [expect.stringMatching(/^Developer · revision 3 .*Text out.*To task there$/)],
    [
      expect.stringMatching(
        /^designer · revision 3 .*Text in.* · Reply to outApproved .* g · Child request r · Ends by 1\/1/,
      ),
    ],
  ]);
});
