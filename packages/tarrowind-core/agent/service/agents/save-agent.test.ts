import { randomUUID } from 'node:crypto';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { linkFolder, startAgent } from '../testing/start-agent.ts';

/**
 * The id stays the same through the first test, so once one save has passed, the later ones are
 * edits of a saved agent.
 */
const coder = {
  id: randomUUID(),
  name: 'Coder',
  paused: false,
  maxConcurrentRuns: 1,
  execution: { kind: 'cli', provider: 'codex' },
};

test('whatever gives an agent more power needs the user’s word, for this folder and once', async () => {
  const { handlers, cwd, intent, service, standIn } = await startAgent();
  // Gives the outcome as a plain value: 'saved', the error's code, or its message where there is
  // no code.
  const save = (changes: object, intentId?: string) =>
    handlers['agent.local.save']({ cwd, agent: { ...coder, ...changes }, intentId }).then(
      () => 'saved',
      (error) => error.code ?? error.message,
    );
  const notApproved = 'Local approval intent or identity changed';

  expect(await save({})).toBe('NATIVE_CLI_APPROVAL');
  // The token is fresh, but it was made for another folder, so its `cwd` does not match.
  expect(await save({}, await service.approvals.createLocalIntent((await linkFolder(standIn, 'other')).cwd))).toBe(
    notApproved,
  );
  const once = await intent();
  // The rename needs no token: the saved provider is still codex, and the first save has written
  // the consent for it.
  expect([await save({}, once), await save({ name: 'Renamed' })]).toEqual(['saved', 'saved']);

  const more = { memoryMode: 'read-write', execution: { kind: 'cli', provider: 'cursor' } };
  // Without a token, the save stops at the memory test, which comes before the one for the CLI.
  // `once` was spent above. The fresh token then covers both the memory and the change to cursor.
  expect([await save(more), await save(more, once), await save(more, await intent())]).toEqual([
    'NATIVE_MEMORY_APPROVAL',
    notApproved,
    'saved',
  ]);
  // This goes back to codex while cursor is the saved provider, so the CLI needs a new approval.
  // Memory is already on and asks for none.
  expect(await save({ memoryMode: 'read-write' })).toBe('NATIVE_CLI_APPROVAL');
});

test('a folder holds at most 32 agents, and a full one can still be edited', async () => {
  const { handlers, cwd, saveCliAgent } = await startAgent();
  const names = async () => (await handlers['agent.local.list']({ cwd })).agents.map(({ name }) => name);
  const first = await saveCliAgent('codex', { name: 'first' });
  // Adds 31 to the first one, which makes the full 32.
  for (let more = 1; more < 32; more++) await saveCliAgent('codex');

  await expect(saveCliAgent('codex')).rejects.toThrow('Local agent limit reached');
  await handlers['agent.local.save']({ cwd, agent: { ...first, name: 'renamed' } });
  // A save writes the other agents first and the saved one last, so the edited agent moves from
  // the front to the end.
  expect(await names()).toEqual([...Array(31).fill('Helper'), 'renamed']);
});

test('a CLI agent is not ready in Read-only mode, nor under another login until it is approved there', async () => {
  standInAgents();
  const { handlers, cwd, intent, standIn, engine, service, saveCliAgent, startTask } = await startAgent();
  const agent = await saveCliAgent('codex');
  const listed = async () => {
    await service.readiness(cwd);
    return (await handlers['agent.local.list']({ cwd })).agents[0];
  };
  expect(await listed()).toMatchObject({ availability: 'ready' });

  await engine.privateMode.setPrivateMode('1h', 'read_only');
  expect(await listed()).toMatchObject({
    availability: 'needs_setup',
    readinessMessage: expect.stringMatching(/^Read-only mode is on/),
  });
  await expect(startTask(agent, 'say: no')).rejects.toHaveProperty('code', 'NATIVE_CLI_READ_ONLY');
  await engine.privateMode.setPrivateMode('off');

  await standIn.signIn({ accountId: (await standIn.seed('accounts', { name: 'Team' })).id });
  await engine.tokens.checkNow('test');
  // The consent names the login account it was given under, so it does not hold for the new one.
  expect(await listed()).toMatchObject({
    availability: 'needs_setup',
    readinessMessage: expect.stringMatching(/^Edit and save this CLI agent/),
  });
  const remembering = { ...agent, memoryMode: 'read-write' };
  // The token itself is good, but `onlyMemory` keeps it from counting as approval of the CLI.
  const switchedOn = { cwd, agent: remembering, intentId: await intent(), onlyMemory: true };
  await expect(handlers['agent.local.save'](switchedOn)).rejects.toHaveProperty('code', 'NATIVE_CLI_APPROVAL');
  await expect(startTask(agent, 'say: no')).rejects.toHaveProperty('code', 'NATIVE_CLI_APPROVAL');
});

test('an agent whose connection has changed needs setup, and can still be paused', async () => {
  const models = await startModels();
  const { handlers, cwd, intent, saveModelAgent, saveAgent } = await startAgent();
  const agent = await saveModelAgent(models, 'follows-the-task');
  // Approves the endpoint with another base URL, so the model that the agent has saved no longer
  // fits its connection.
  const { models: _, ...moved } = models.endpoint('openai-chat', { baseUrl: 'https://elsewhere.example/v1' });
  await handlers['agent.endpoint.approve']({ cwd, endpoint: moved, localIntentId: await intent() });

  expect((await handlers['agent.local.list']({ cwd })).agents).toMatchObject([{ availability: 'needs_setup' }]);
  await expect(saveAgent(agent)).rejects.toThrow('The saved model needs configuration');
  // Pausing with the model unchanged skips the lookup of the saved preference, which is what made
  // the save before it fail.
  await saveAgent({ ...agent, paused: true });
});

test('a list that is polled asks neither the service nor the CLI again', async () => {
  const { codex } = standInAgents();
  const { handlers, cwd, standIn, saveCliAgent } = await startAgent();
  await Promise.all([saveCliAgent('codex'), saveCliAgent('codex')]);
  await standIn.clearRequests();
  for (let poll = 0; poll < 5; poll++) await handlers['agent.local.list']({ cwd });
  // Ten probes, five polls of two agents, come to one CLI call: both agents use codex, and its
  // status is reused for up to 15 seconds. The saves read no CLI status and add nothing.
  expect([(await standIn.requests({ path: '/account/private-mode' })).length, codex.calls().length]).toEqual([1, 1]);
});

test.each([
  [{ status: 404 }, 'server-update-required', /^Vextal Agent server support is not available on this server/],
  [{ status: 200, body: { ready: true, capabilities: {} } }, 'server-update-required', /support is not ready/],
  [{ status: 401 }, 'sign-in-required', /^Sign in to Vextal again/],
  [{ status: 403 }, 'unavailable', /^Your account does not have access/],
  [{ drop: true }, 'server-unavailable', /could not reach its server support\. Check your connection/],
  [{ path: '/me', drop: true }, 'server-unavailable', /could not reach its server support\. Check your connection/],
])('with %j from the service, a folder’s readiness is %s', async (fault, state, told) => {
  const { service, standIn, cwd } = await startAgent();
  expect(await service.readiness(cwd)).toMatchObject({ state: 'ready', context: { projectName: 'shop' } });
  // A row may bring a path of its own, which wins because it is spread last; the final row breaks
  // '/me' in this way.
  await standIn.fault({ path: '/agent/native/status', ...fault });
  // `toEqual` also makes sure that a failure comes without a context, which `toMatchObject` would
  // let pass.
  expect(await service.readiness(cwd)).toEqual({ state, message: expect.stringMatching(told) });
});
