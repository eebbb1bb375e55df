/*
 * Runs reviewed children from the parent's request to its last word, with the phone in the
 * reviewer's place. The tests share one path: start a parent stage that delegates, wait until the
 * phone sees the request, then approve or decline it. After an approval the child's stage must
 * have its result before `relay` is called, since that is what the parent is waiting for. The
 * outcomes covered are a consumed result, a declined request and a result that does not fit its
 * row.
 */
import { expect, test } from 'vitest';
import { askedChildOf, CLI_CONTEXT, childOn, parentOn, startComputer, toldToService, WAIT } from '../testing/family.ts';

test.each([
  { agent: 'claude-code', where: 'same_host_native' },
  { agent: 'model', where: 'paired_native' },
] as const)('a $agent parent gets the result of a $where child that the phone reviewed', async ({ agent, where }) => {
  const computer = await startComputer();
  const parent = await parentOn(computer, { agent, sameHostChildren: where === 'same_host_native' });
  const child = await childOn(where === 'paired_native' ? await computer.secondComputer() : computer, 'helper');
  // The first call only lists. The request itself gets lost, and is repeated under its id.
  const path = '/workflow-handoffs/*/native-children';
  // A fault without delay changes nothing but is used up by the first call. So the 503 falls on
  // the second call, the request.
  await computer.standIn.fault({ path, delayMs: 0, times: 1 });
  await computer.standIn.fault({ path, status: 503, times: 1 });
  const stage = await computer.phone.startStage(parent.role, { task: 'delegate: helper = say: marzipan' });

  const asked = await askedChildOf(stage);
  expect(asked).toMatchObject({ task: 'say: marzipan', request: { target: { kind: where } } });
  // The single handoff is the parent's own: before the approval, no child has been started.
  expect(await computer.standIn.read('handoffs')).toHaveLength(1);
  const approved = await asked.approve(child.role);
  await approved.stage.result(WAIT.timeout);
  await approved.relay();

  const { text, execution } = await stage.result(WAIT.timeout);
  expect(text).toContain('helper (consumed): marzipan');
  expect(execution.status).toBe('completed');
  expect(await computer.standIn.read('reviewedChildren')).toMatchObject([{ status: 'consumed' }]);
  // The word is in the parent's task too, and a coding CLI sends its task out to have its context
  // chosen. With a model parent, no request may show it.
  expect(await toldToService(computer, /marzipan/)).toEqual(agent === 'model' ? [] : [CLI_CONTEXT]);
});

test('a parent hears that its child was declined, and can finish', async () => {
  const computer = await startComputer();
  const parent = await parentOn(computer, { sameHostChildren: true });
  await childOn(computer, 'helper');
  const stage = await computer.phone.startStage(parent.role, { task: 'delegate: helper = say: marzipan' });
  await (await askedChildOf(stage)).decline();
  const { text, execution } = await stage.result(WAIT.timeout);
  // A declined request makes the observation fail, but that failure goes to the agent as text, and
  // the stage still completes.
  expect(text).toContain('The reviewed native child operation is stopped or requires reconciliation.');
  expect(execution.status).toBe('completed');
});

test('a result that is not the one of the listed child is not consumed', async () => {
  const computer = await startComputer();
  const { phone, standIn } = computer;
  const parent = await parentOn(computer, { sameHostChildren: true });
  const child = await childOn(computer, 'helper');
  const stage = await phone.startStage(parent.role, { task: 'delegate: helper = say: marzipan' });
  const approved = await (await askedChildOf(stage)).approve(child.role);
  await approved.stage.result(WAIT.timeout);
  // Puts the parent's run id in place of the child's, so that the relayed result names another run
  // than the listed row.
  Object.assign(approved.stage, { runId: stage.runId });
  await approved.relay();
  const { text, execution } = await stage.result(WAIT.timeout);
  expect(execution.status).toBe('interrupted');
  expect(text).not.toContain('marzipan');
  // The row stays `relayed`, because the comparison fails before the consume action is sent.
  expect(await standIn.read('reviewedChildren')).toMatchObject([{ status: 'relayed' }]);
});
