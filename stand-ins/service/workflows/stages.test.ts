import { randomUUID } from 'node:crypto';
import { builtInPersonas } from '@tarrowind/shared/contracts/workflows/built-in-personas/catalogue.ts';
import { expect, test } from 'vitest';
import { bareRoles } from './testing/bare-roles.ts';

/**
 * Written into a row, it ends a lease or a credential at once.
 */
const PAST = '2020-01-01T00:00:00.000Z';
/**
 * The default is the status that `need` gives. The returned promise has to be awaited, or the test
 * could finish before the assertion does.
 */
const refuses = (call: Promise<unknown>, status = 409) => expect(call).rejects.toMatchObject({ status });

test('a stage goes from the phone to its result once, however often each call is repeated', async () => {
  const { standIn, account, addRole } = await bareRoles();
  const { client, claimNew, receipt, register, peer, credential } = await addRole();
  const { stage, key, claimed } = await claimNew();
  const { id, lease_id } = claimed;

  // Registering again finds the row of the same role, so the id stays.
  expect((await register()).id).toBe(peer.executor_id);
  expect(await client.claim(id, key)).toEqual(claimed);
  await refuses(client.claim(id, randomUUID()));
  // The key is the right one here, so the 404 comes from the other role's credential alone.
  await refuses((await addRole()).client.claim(id, key), 404);
  const renewalKey = randomUUID();
  const renewed = await client.renew(id, lease_id, renewalKey);
  // With a longer lease set, a renewal worked out afresh would end later. The equality below
  // therefore shows that the time was kept under its key, and only the new key after it gets the
  // longer lease. ISO times in UTC have a fixed width, so they compare correctly as strings.
  await standIn.switches({ leaseSeconds: 900 });
  expect(await client.renew(id, lease_id, renewalKey)).toEqual(renewed);
  expect((await client.renew(id, lease_id, randomUUID())).lease_until > renewed.lease_until).toBe(true);
  expect(await client.inbox()).toMatchObject([{ id, run_id: stage.runId }]);

  const sealed = await receipt(claimed, 'narwhal');
  // The client cannot know whether its result arrived, so it delivers the same one again and must
  // get the normal answer.
  await standIn.fault({ path: '/workflow-handoffs/*/result', loseReply: true, times: 1 });
  await expect(client.complete(id, lease_id, sealed)).rejects.toMatchObject({ code: 'WORKFLOW_EXECUTOR_UNREACHABLE' });
  expect(await client.complete(id, lease_id, sealed)).toEqual({ id, status: 'completed' });
  // Same lease, but another output: a stored result is not replaced.
  await refuses(client.complete(id, lease_id, await receipt(claimed, 'another')));

  expect([(await stage.result()).text, await client.inbox()]).toEqual(['narwhal', []]);
  expect((await account.workflowRun(stage.runId)).state.status).toBe('completed');
  const { assignments } = await account.nativeAssignments(stage.runId);
  expect(assignments).toEqual([{ handoff_id: id, status: 'completed' }]);
  const kept = JSON.stringify([
    await standIn.read('handoffs'),
    await standIn.read('credentials'),
    await standIn.requests(),
  ]);
  // `narwhal` was the plain text of the result, so finding it in a row or a recorded request would
  // mean that it had travelled or been kept unsealed. The credential's token must not show up
  // there either.
  expect(kept).not.toMatch(new RegExp(`walrus|narwhal|${credential.token}`));
});

test('a receipt that says something untrue, or too much, is refused', async () => {
  const { standIn, addRole } = await bareRoles();
  const { client, claimNew, receipt } = await addRole();
  const { claimed } = await claimNew();
  const { output } = await receipt(claimed, 'done');
  const deliver = (changes: object) =>
    client.complete(claimed.id, claimed.lease_id, { citations: [], output: { ...output, ...changes } });

  // The 400 sets this apart from the cases below: the output has an unwanted field, whereas those
  // are well formed and break a rule.
  await refuses(deliver({ text: 'The answer itself.' }), 400);
  // One claimed handoff serves all the cases, since a refused delivery stores nothing. The
  // exchanged envelope no longer fits the evidence's digest, the retitled step gives another
  // assignment digest, and the last output is sealed by another role's device.
  for (const changes of [
    { passed: false },
    { required_checks_count: 1 },
    { host_evidence: undefined },
    { host_evidence: { ...output.host_evidence, lease_id: randomUUID() } },
    { protected_result: (await receipt(claimed, 'other')).output.protected_result },
    (await receipt({ ...claimed, step: { ...claimed.step, title: 'Other' } }, 'done')).output,
    (await receipt(claimed, 'done', (await addRole()).device.identity)).output,
  ])
    await refuses(deliver(changes));
  // The output is sent unchanged this time, so the lease is the only thing left to refuse.
  await standIn.update('handoffs', claimed.id, { lease_until: PAST });
  await refuses(deliver({}));
});

test('a cancelled run leaves the inbox, and its lease is worth nothing', async () => {
  const { addRole } = await bareRoles();
  const { client, claimNew } = await addRole();
  const { stage, key, claimed } = await claimNew();
  await stage.cancel();

  expect(await client.inbox()).toEqual([]);
  // Key and lease id are still the right ones and the lease time has not passed; the ended run
  // alone makes them useless.
  await refuses(client.claim(claimed.id, key));
  await refuses(client.renew(claimed.id, claimed.lease_id, randomUUID()));
  await expect(stage.result()).rejects.toThrow('cancelled');
});

test('a credential is told again, refreshed after its end, paused by private mode, and deleted for good', async () => {
  const { standIn, account, addRole } = await bareRoles();
  const { client, name, credential } = await addRole();
  // Asking again under the same name gives the same credential, not a second one.
  expect(await account.issueCredential(name, 'until_revoked')).toEqual(credential);

  await standIn.update('credentials', credential.credential_id, { expires_at: PAST });
  await refuses(client.inbox(), 401);
  // The client keeps what it holds: after the refresh the same credential works again.
  await account.refreshCredential(name, credential.credential_id);
  expect(await client.inbox()).toEqual([]);
  await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity' });
  await refuses(client.inbox(), 423);
  // Deleted while private mode is on, which is then lifted, so the 401 that follows is due to the
  // deletion and not to the pause, which answers 423.
  await account.deleteCredential(name);
  await standIn.update('accounts', standIn.demo.accountId, { private_until: null });
  await refuses(client.inbox(), 401);
  await refuses(account.refreshCredential(name, credential.credential_id), 403);

  const daily = { ...name, requestId: randomUUID() };
  // The deletion comes before the credential is issued under this request id, and it still counts:
  // the refresh is refused.
  await account.deleteCredential(daily);
  await refuses(account.refreshCredential(daily, (await account.issueCredential(daily)).credential_id));
});

test('a project has the built-in personas and its own', async () => {
  const { account } = await bareRoles();
  // The one beyond the built-in personas is the project's own.
  expect(await account.personaCatalogue()).toHaveLength(builtInPersonas.length + 1);
  expect(await account.persona('tester')).toMatchObject([{ definition: { id: 'tester' } }]);
});

test('a flow’s chat has its leased stages and who was added; a worker’s message is kept once', async () => {
  const { standIn, addRole } = await bareRoles();
  const { client, claimNew, device } = await addRole();
  const { stage, claimed } = await claimNew();
  const { id, lease_id } = claimed;
  // Two more stages share the flow. One is then cancelled, and another is claimed without this
  // flow's id; neither of those may appear among the members.
  const [neighbour, cancelled] = [await claimNew({ flowId: stage.flowId }), await claimNew({ flowId: stage.flowId })];
  await Promise.all([cancelled.stage.cancel(), claimNew()]);

  const said = await stage.say('How far are you?');
  expect((await client.grantedChannel(id, lease_id)).activeMemberIds).toEqual([
    id,
    neighbour.claimed.id,
    said.sender.handoffId,
  ]);
  await stage.showPage({ text: 'Open tasks' });
  expect((await device.client.poll()).map(({ payload }) => payload)).toMatchObject([
    said,
    { page: { text: 'Open tasks' } },
  ]);

  const worker = await standIn.workflows.addWorker(id);
  const send = {
    version: 1,
    lease_id,
    operation: 'send',
    message_id: randomUUID(),
    recipient_id: worker.handoffId,
    body: 'Ready?',
  } as const;
  // Both sends carry the same `message_id`, so the second is recognised as a repeat. With another
  // body under that id, the call after this is refused.
  expect([await client.workerChat(id, send), await client.workerChat(id, send)]).toMatchObject([
    { idempotent: false },
    { idempotent: true },
  ]);
  await refuses(client.workerChat(id, { ...send, body: 'Other' }));
  await standIn.workflows.sayAsWorker(id, worker, 'Yes.');
  // The cursor stands at 2 after one kept message each way, so the repeated send did not move it.
  // The read returns only the worker's answer, not the executor's own message.
  expect(await client.workerChat(id, { version: 1, lease_id, operation: 'read' })).toMatchObject({
    messages: [{ body: 'Yes.' }],
    cursor: 2,
  });
});
