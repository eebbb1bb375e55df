/** Stages that talk, from the phone through the service to the agent and back. */
import { randomUUID } from 'node:crypto';
import type { WorkflowChatPage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { expect, test } from 'vitest';
import { type RoleOrder, type StartedWorkflows, startWorkflows } from '../testing/start-workflows.ts';
import { newMember } from './testing/two-agents.ts';

/**
 * Stages run in the background, so their effects are polled for up to a minute.
 */
const PATIENTLY = { timeout: 60_000, interval: 200 };

const persona = { capabilities: ['reasoning', 'agent_chat'] };
/**
 * Writes one step of a task as the agent reads it: tool('list_agents') gives "tool: list_agents
 * {}".
 */
const tool = (name: string, input: object = {}) => `tool: ${name} ${JSON.stringify(input)}`;
/**
 * Uses the longest wait that read_channel accepts, but the step ends as soon as a message after
 * the cursors is there.
 */
const waitFor = (cursors: object = {}) => tool('read_channel', { ...cursors, timeoutSeconds: 60 });

/** A task names its recipients, so they are in the flow before its stage starts. */
async function flowWithGuests(agent: RoleOrder['agent'] = 'model') {
  const workflows = await startWorkflows();
  const { phone, standIn } = workflows;
  const role = await workflows.approveRole({ agent, persona });
  const flowId = randomUUID();
  // The member gets the phone's own device id, so what the stage sends to it arrives at the phone.
  const member = { ...newMember(), nodeId: phone.identity.deviceId };
  // Takes the two node fields off, because a worker is recorded with an executorId instead.
  const { nodeId, nodeEpoch, ...guest } = newMember();
  const worker = { kind: 'registered_worker', ...guest, executorId: randomUUID() } as const;
  await standIn.seed('flowMembers', { flow_id: flowId, member });
  await standIn.seed('flowWorkers', { id: worker.handoffId, flow_id: flowId, worker });
  const start = (...steps: string[]) => phone.startStage(role, { task: steps.join('\n') }, { flowId });
  return { ...workflows, role, phoneId: member.handoffId, worker, start };
}

/**
 * The result is a function that asks for the chat page, with opened attached to it. Awaiting
 * opened holds a test back until the stage's conversation can be read.
 */
function chatOf({ devices, cwd }: StartedWorkflows, approvalId: string, handoffId: string) {
  const chat = (request: object = {}) => devices.workflowChat({ cwd, approvalId, handoffId, ...request });
  return Object.assign(chat, { opened: () => expect.poll(chat, PATIENTLY).toMatchObject({ handoffId }) });
}

test.each(['model', 'codex'] as const)(
  'a %s asks the phone, answers the person, and leaves a history',
  async (agent) => {
    const flow = await flowWithGuests(agent);
    const { phone, phoneId, role } = flow;
    const message = { id: randomUUID(), body: 'How far are you, walrus?' };
    // The phone's answer takes received cursor 1. Reading after 1 skips it, so the second step
    // really waits for the person's message; from 0 it would return at once with the old answer.
    const stage = await flow.start(
      tool('ask_agent', { recipientId: phoneId, body: 'Which colour, walrus?', timeoutSeconds: 60 }),
      waitFor({ after: 1 }),
      tool('send_message', { recipientId: 'human', body: 'Nearly done.', replyTo: message.id }),
    );
    const question = await phone.hear(stage);
    expect(question).toMatchObject({ body: 'Which colour, walrus?', sender: { handoffId: stage.handoffId } });
    // Names the question's id, since ask_agent accepts only a reply to its own message.
    await stage.say('Teal.', question.id);
    const ids = { approvalId: role.approvalId, handoffId: stage.handoffId };
    const chat = chatOf(flow, ids.approvalId, ids.handoffId);
    // Waits until the answer is stored before the person writes, which keeps the two conversations
    // in step with the task.
    await expect.poll(async () => (await chat({ peers: {} })).peers?.received, PATIENTLY).toHaveLength(1);
    expect(await flow.ask<WorkflowChatPage>('workflow_chat', { ...ids, message })).toMatchObject({
      messages: expect.arrayContaining([expect.objectContaining({ ...message, source: 'paired' })]),
    });
    expect((await stage.result()).execution.status).toBe('completed');

    // The page turns read-only once the stage has ended, so this polls until the history takes
    // over. The person's message comes before the agent's reply to it.
    await expect
      .poll(() => chat({ peers: {} }), PATIENTLY)
      .toMatchObject({
        readOnly: true,
        messages: [{ author: 'human' }, { author: 'agent', body: 'Nearly done.', replyTo: message.id }],
        peers: { sent: [{ id: question.id }], received: [{ body: 'Teal.', replyTo: question.id }] },
      });
    // The ended conversation can still be read, but it takes no further message.
    await expect(chat({ message: { id: randomUUID(), body: 'Too late' } })).rejects.toThrow();
  },
);

test.each(['model', 'claude-code'] as const)(
  'a %s is stopped at the seventh message that says the same',
  async (agent) => {
    const { phone, phoneId, start, role, roleStatusWhen } = await flowWithGuests(agent);
    // The texts differ only in their number, which is meant to count as saying the same.
    const say = (count: number) => tool('send_message', { recipientId: phoneId, body: `Is step ${count} done?` });
    // The rounds give: say 1, read after 0, say 3, read after 1, say 5, read after 2. Each read
    // skips the answers already seen and waits for the next. Message 7 is the one to be stopped,
    // and the long wait behind it keeps the stage from completing by itself.
    const stage = await start(
      ...[0, 1, 2].flatMap((round) => [say(2 * round + 1), waitFor({ after: round })]),
      say(7),
      'wait: 60',
    );
    // The phone answers 1, 3 and 5 with 2, 4 and 6, which makes six messages before the agent's
    // seventh.
    for (const count of [1, 3, 5]) {
      expect((await phone.hear(stage)).body).toBe(`Is step ${count} done?`);
      await stage.say(`Is step ${count + 1} done?`);
    }
    const { execution } = await stage.result();
    const stopCause = { reason: 'guard_limit', limit: 'repeated_steps' };
    expect(execution).toMatchObject({ status: 'unable', value: { stopCause } });
    const { activity } = await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
    // The count is 6, as the seventh message is not part of the exchange.
    expect(activity).toMatchObject([{ stopCause, notices: [{ kind: 'repeated_steps', count: 6 }] }]);
    // Nothing more is waiting for the phone in this flow: the guard answers in place of the tool,
    // so message 7 was not sent.
    expect((await phone.client.poll()).filter(({ runId }) => runId === stage.flowId)).toEqual([]);
  },
);

test('two roles on one computer talk without the relay', async () => {
  const workflows = await startWorkflows();
  const { phone, approveRole } = workflows;
  const [listener, speaker] = [await approveRole({ persona }), await approveRole({ persona })];
  const listening = await phone.startStage(listener, { task: waitFor() });
  // The listener must have its conversation open before the speaker starts, because the speaker's
  // first step writes to it.
  await chatOf(workflows, listener.approvalId, listening.handoffId).opened();
  const task = [tool('send_message', { recipientId: listening.handoffId, body: 'The build is green.' }), waitFor()];
  // Joining the listener's flow makes the two stages members of one chat.
  const speaking = await phone.startStage(speaker, { task: task.join('\n') }, { flowId: listening.flowId });

  expect((await listening.result()).text).toContain('The build is green.');
  // The speaker's last step is a read, and this message from the person lets it return.
  await chatOf(workflows, speaker.approvalId, speaking.handoffId)({ message: { id: randomUUID(), body: 'Thanks.' } });
  expect((await speaking.result()).text).toContain('"source":"local"');
});

test('an agent talks with a worker, and goes on after a message that is refused', async () => {
  const flow = await flowWithGuests();
  const { standIn, worker, role } = flow;
  // The first two steps address ids that nobody has. Their refusals must leave the stage running,
  // or the later steps would not happen.
  const stage = await flow.start(
    tool('send_message', { recipientId: randomUUID(), body: 'Anyone?' }),
    tool('send_worker_message', { recipient_id: randomUUID(), body: 'Anyone?' }),
    tool('send_worker_message', { recipient_id: worker.handoffId, body: 'Send the logs.' }),
    waitFor(),
    tool('read_worker_channel'),
  );
  const chat = chatOf(flow, role.approvalId, stage.handoffId);
  await chat.opened();
  // Sent before the person's message, which ends the wait in read_channel. The worker's words are
  // therefore there when the last step reads the worker channel.
  await standIn.workflows.sayAsWorker(stage.handoffId, worker, 'The logs are empty.');
  await chat({ message: { id: randomUUID(), body: 'Go on.' } });

  const { execution, text } = await stage.result();
  expect(execution.status).toBe('completed');
  expect(text).toContain('The logs are empty.');
  // Holds the two real messages only, so the refused "Anyone?" was not stored.
  const bodies = (await standIn.read('workerMessages')).map(({ message }) => message.body);
  expect(bodies.toSorted()).toEqual(['Send the logs.', 'The logs are empty.']);
});

test('a stage has only the tools that its persona and its input ask for', async () => {
  const { approveRole, phone } = await startWorkflows();
  // The role is approved without the chat persona and the task has no workflow file input, so
  // neither tool should be there to call.
  const task = [tool('list_agents'), tool('return_workflow_file', { name: 'a.md', title: 'A', content: 'a' })];
  const result = await (
    await phone.startStage(await approveRole({ agent: 'codex' }), { task: task.join('\n') })
  ).result();
  // A working list_agents would have put the scope flow_roles into the text.
  expect(result.text).not.toMatch(/flow_roles|encrypted_result/);
  expect(result.execution.value).not.toHaveProperty('workflowFiles');
});
