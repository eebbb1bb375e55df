/*
 * Runs the connection requests end to end against test servers for the models and the service.
 * Most tests start from withKeyedEndpoint, which approves one endpoint and stores its key, and
 * then send requests with ask, or with askApproved where the user's local approval is needed.
 * Changing a field of pretended turns the same folder into that of another user or mode. Refusals
 * are told apart by message or code, and the lists are read again afterwards to show what was
 * kept.
 */
import { randomUUID } from 'node:crypto';
import { providerBases } from '@tarrowind/shared/build-settings.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { leadToModels, type Models, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test } from 'vitest';
import { endpointDefinition } from '../../connections/registry.ts';
import { creditEndpointId } from '../../credit/texts.ts';
import { openConnections } from './testing/open-connections.ts';

/**
 * The first test searches for this exact text in all it collects, so it must be distinctive enough
 * not to turn up by chance.
 */
const key = 'sk-striking-4711';
/**
 * The cost limit has to stay above zero and within the credit cap, because the credits test uses
 * this budget too.
 */
const budget = { maxTurns: 4, maxTokens: 100_000, maxCostUsd: 1 };

/**
 * The name of the play also chooses the model, so a preference can be looked up again by that
 * name.
 */
function preferenceOn(models: Models, play = 'says-hello') {
  return { endpointId: models.endpoint().id, model: models.model(play), budget, localOnly: false };
}

/**
 * Approves the endpoint first and sets its key second, each with a local approval of its own. The
 * returned about holds only the endpoint's id, which is all that many requests need.
 */
async function withKeyedEndpoint() {
  const [opened, models] = await Promise.all([openConnections(), startModels({ key, retiredModels: 150 })]);
  const endpoint = models.endpoint();
  await opened.askApproved('endpoint.approve', { endpoint });
  await opened.askApproved('key.set', { endpointId: endpoint.id, key });
  return { ...opened, models, endpoint, about: { endpointId: endpoint.id } };
}

test('an approved connection is probed with its key, which goes nowhere else; a server that is down changes no model', async () => {
  const { standIn, log, ask, models, about } = await withKeyedEndpoint();
  // Saves a preference for one of the many retired models before the probe, whose list must then
  // contain that model.
  await ask('preferences.set', { preference: preferenceOn(models, 'retired-0') });
  expect(await ask('endpoint.probe', about)).toMatchObject({ healthy: true });
  const listed = await ask('endpoints');
  expect(listed).toMatchObject({
    endpoints: [{ approved: true, models: expect.arrayContaining([expect.objectContaining({ id: 'retired-0' })]) }],
  });

  // With the server gone, the probe still resolves and reports the failure, and the list stays
  // exactly as the successful probe left it.
  await models.close();
  expect(await ask('endpoint.probe', about)).toMatchObject({ healthy: false, failure: 'unreachable' });
  expect(await ask('endpoints')).toEqual(listed);

  await ask('endpoint.publish', about);
  expect(await standIn.read('endpoints')).toHaveLength(1);
  // Joins the service's requests, the log, the listed connections and the key status into one
  // text, so the key is found wherever it slipped in.
  expect(JSON.stringify([await standIn.requests(), log, listed, await ask('key.status', about)])).not.toContain(key);
});

test('a destination that the service moved loses its approval, its saved models and its key', async () => {
  const { standIn, ask, askApproved, connections, identity, models, endpoint, about } = await withKeyedEndpoint();
  const preference = preferenceOn(models);
  // Asks the connections directly and with a fresh identity, so the lookup is tested apart from
  // the preferences.get request.
  const saved = async () => connections.savedPreference(await identity(), { ...about, model: 'says-hello' });
  // Saved twice for the same endpoint and model, with maxTurns 1 and then 4. Only the second may
  // remain.
  await ask('preferences.set', { preference: { ...preference, budget: { ...budget, maxTurns: 1 } } });
  await ask('preferences.set', { preference });
  await ask('endpoint.publish', about);
  // The service returns the destination just as it was published, so the approval survives the
  // sync.
  expect(await ask('endpoints.sync')).toMatchObject({ endpoints: [{ approved: true }] });
  expect([await ask('preferences.get'), await saved()]).toEqual([{ preferences: [preference] }, preference]);

  const elsewhere = await startModels();
  const moved = { ...endpoint, baseUrl: elsewhere.endpoint().baseUrl };
  // Changes only the service's copy. This device learns of the new address from the sync that
  // follows.
  await standIn.update('endpoints', endpoint.id, { definition: { ...endpointDefinition(moved) } });
  expect(await ask('endpoints.sync')).toMatchObject({ endpoints: [{ baseUrl: moved.baseUrl, approved: false }] });
  // The probe is refused for want of approval, before the missing key can matter.
  await expect(ask('endpoint.probe', about)).rejects.toThrow('Local approval required');

  // A new approval of the same id revives neither key nor preference: both belonged to the old
  // address.
  await askApproved('endpoint.approve', { endpoint: moved });
  expect(await ask('key.status', about)).toMatchObject({ configured: false });
  expect(await ask('preferences.get')).toEqual({ preferences: [] });
  await expect(saved()).rejects.toThrow('needs configuration or renewed endpoint approval');
  await expect(ask('endpoint.probe', about)).rejects.toThrow('Provider key is not configured');
  // Through the sync, the refused probe, the approval and the second probe, nothing was sent to
  // the new server.
  expect(elsewhere.requests).toEqual([]);
});

test('nothing is approved or stored without the user, or against its rules', async () => {
  const { ask, askApproved, vault, endpoint, about } = await withKeyedEndpoint();
  const keyless = { ...endpoint, id: randomUUID(), auth: 'none' };
  // The request claims credit funding and a model of its own. The list below must show neither.
  await askApproved('endpoint.approve', { endpoint: { ...keyless, funding: 'credits', models: [{ id: 'claimed' }] } });
  // The secrets are copied here, so later changes to the vault cannot alter what the end of the
  // test compares with.
  const before = [await ask('endpoints'), [...vault.secrets]];
  expect(before[0]).toEqual({ endpoints: [endpoint, keyless].map((one) => ({ ...one, approved: true })) });

  // Each case holds the sender, the request, its body and a part of the expected message. Cases
  // sent with ask lack a captured approval; askApproved supplies one, so those cases reach the
  // checks behind it.
  const cases: [typeof ask, string, object, string][] = [
    [ask, 'endpoint.approve', { endpoint }, 'A captured local approval is required'],
    [ask, 'key.set', { ...about, key: 'other' }, 'A captured local approval is required'],
    [ask, 'key.set', { ...about, key: 'other', localIntentId: randomUUID() }, 'intent or identity changed'],
    [askApproved, 'endpoint.approve', { endpoint: { ...endpoint, name: ' ' } }, 'Invalid endpoint'],
    [
      askApproved,
      'endpoint.approve',
      { endpoint: { ...endpoint, auth: 'api_key' } },
      'Unsupported endpoint authentication',
    ],
    [askApproved, 'endpoint.approve', { endpoint: { ...endpoint, baseUrl: 'http://example.test' } }, 'HTTP'],
    [askApproved, 'key.set', { ...about, key: 'a\nb' }, 'Invalid provider credential'],
    [askApproved, 'key.set', { ...about, key: 'k'.repeat(8193) }, 'Invalid provider credential'],
    [askApproved, 'key.set', { ...about, key: 'sk-proj-…••••4711' }, agentCodeMessages.NATIVE_KEY_INVALID],
    [askApproved, 'key.set', { endpointId: keyless.id }, 'does not use authentication'],
    [ask, 'key.status', { endpointId: creditEndpointId }, 'not configured on this device'],
  ];
  // The expected text also labels the assertion, so a failing case names itself.
  for (const [send, name, request, refusal] of cases)
    await expect(send(name, request), refusal).rejects.toThrow(refusal);
  // One comparison at the end covers all the cases: none may have touched the list or the vault.
  expect([await ask('endpoints'), [...vault.secrets]]).toEqual(before);
});

test('approvals that come at once are all kept, and belong to one user', async () => {
  const { ask, askApproved, pretended, endpoint } = await withKeyedEndpoint();
  // Four new ids at once join the endpoint from the set-up, which makes five. If two edits started
  // from the same old list, one would be lost and the count would fall short.
  await Promise.all(
    [1, 2, 3, 4].map(() => askApproved('endpoint.approve', { endpoint: { ...endpoint, id: randomUUID() } })),
  );
  expect(await ask('endpoints')).toHaveProperty('endpoints.length', 5);
  // The folder stays the same and only the signed-in subject changes, yet the list must be empty.
  pretended.subject = 'somebody else';
  expect(await ask('endpoints')).toEqual({ endpoints: [] });
});

test('the findings of a probe are dropped when the connection was changed meanwhile', async () => {
  const { ask, askApproved } = await openConnections();
  // The play runs when the probe's request reaches the server, so the new approval lands in the
  // middle of the probe. It may name models before the declaration below, because it is called
  // only after that has been set.
  const plays = {
    async only() {
      await askApproved('endpoint.approve', { endpoint: { ...models.endpoint(), localInference: true } });
      return { text: 'Hi.' };
    },
  };
  const models: Models = await startModels({ plays });
  await askApproved('endpoint.approve', { endpoint: models.endpoint() });
  await expect(ask('endpoint.probe', { endpointId: models.endpoint().id })).rejects.toThrow('changed during probe');
  // What remains is the entry approved during the probe, with localInference set and no models,
  // and nothing from the probe itself.
  expect(await ask('endpoints')).toMatchObject({ endpoints: [{ localInference: true, models: [] }] });
});

test('a discovered server is only shown', async () => {
  const { ask } = await openConnections();
  // Leads discovery to a server that nobody has approved.
  await leadToModels({ ollama: await startModels({ kind: 'ollama' }) });
  expect(await ask('endpoints.discover')).toMatchObject({ endpoints: [{ kind: 'ollama' }] });
  // Being found adds no entry to the registry.
  expect(await ask('endpoints')).toEqual({ endpoints: [] });
});

test('a key moves to another device only for the very same destination', async () => {
  const { connections, cwd, pretended, ask, askApproved, endpoint, about } = await withKeyedEndpoint();
  const { transfer } = connections;
  // Exported while the first user is still signed in; the same parcel is then offered twice to the
  // second one.
  const sent = await transfer.exportApprovedEndpointKey(cwd, endpoint.id);
  expect(sent).toMatchObject({ key, protocol: 'openai-chat' });

  // A new subject plays the second device. It starts with neither approvals nor a key.
  pretended.subject = 'the same user on a new device';
  // The address is the same and only localInference differs, which is enough to give another
  // fingerprint.
  await askApproved('endpoint.approve', { endpoint: { ...endpoint, localInference: true } });
  await expect(transfer.importApprovedEndpointKey(cwd, sent)).rejects.toThrow('Provider credential transfer rejected');
  // The endpoint is approved for this subject, but no key has been stored for it yet, so there is
  // nothing to export.
  await expect(transfer.exportApprovedEndpointKey(cwd, endpoint.id)).rejects.toThrow('transfer rejected');
  await askApproved('endpoint.approve', { endpoint });
  // After the identical approval the same parcel is accepted, and the import returns what
  // key.status reports.
  expect(await transfer.importApprovedEndpointKey(cwd, sent)).toEqual(await ask('key.status', about));
});

test('an image is prepared only by the process that owns the app, and not in Private mode', async () => {
  let owned = true;
  const { ask, askApproved, pretended } = await openConnections({
    // Reads the variable on every call, so setting it to false below takes ownership away. The
    // failed expectation is itself the error, and carries the text the last line looks for.
    assertProcessOwnership: () => expect(owned, 'lost').toBe(true),
  });
  const gemini = {
    id: randomUUID(),
    name: 'Gemini',
    baseUrl: providerBases['google-gemini'],
    protocol: 'google-gemini',
    kind: 'provider',
    auth: 'api_key',
    privateNetwork: false,
  };
  await askApproved('endpoint.approve', { endpoint: gemini });
  // Draws a new request id each time, so a later call is not a repeat of the first.
  const prepare = () =>
    ask('image.prepare', {
      requestId: randomUUID(),
      endpointId: gemini.id,
      model: 'gemini-2.5-flash-image',
      prompt: 'A fox',
      title: 'Fox',
    });
  expect(await prepare()).toMatchObject({ state: 'prepared' });
  // The process still owns the app here, so only the mode can be the reason for the refusal.
  pretended.captureMode = 'private';
  await expect(prepare()).rejects.toMatchObject({ code: 'NATIVE_PRIVATE_MODE' });
  // The mode is still private, yet the error is now the one about ownership, which shows that
  // ownership is checked first.
  owned = false;
  await expect(prepare()).rejects.toThrow('lost');
});

test('credits are offered where they are switched on and paid with, and are used only after the agreement', async () => {
  const { standIn, ask, askApproved, pretended } = await openConnections({ creditFundingEnabled: true });
  // Sits exactly at the output limit and at the listed prices, so each change made below breaks
  // just one condition.
  const model = {
    provider: 'anthropic',
    protocol: 'anthropic-messages',
    model: 'says-hello',
    endpointId: creditEndpointId,
    maxOutputTokens: 64_000,
    inputUsdPerMillion: 3,
    outputUsdPerMillion: 15,
  };
  const save = (changes: object = {}) =>
    ask('preferences.set', {
      preference: { endpointId: creditEndpointId, model, budget, localOnly: false, ...changes },
    });
  // Gives the error's code, or the normal reply if the save succeeds, so an unexpected success
  // fails the comparison.
  const refusal = (changes?: object) => save(changes).catch((error) => error.code);
  // The switch is on, but the account does not pay with credits yet, so there is no offer.
  expect(await ask('endpoints')).toEqual({ endpoints: [] });
  await standIn.update('accounts', demo.accountId, { access_mode: 'credits' });
  // The offer appears before any agreement, marked as not approved, and saving a preference on it
  // is still refused.
  expect(await ask('endpoints')).toMatchObject({ endpoints: [{ id: creditEndpointId, approved: false }] });
  expect(await refusal()).toBe('NATIVE_CREDIT_CONSENT');
  // An invented intent id does not count as the user's approval.
  await expect(ask('credits.consent', { localIntentId: randomUUID() })).rejects.toThrow('intent or identity changed');

  await askApproved('credits.consent');
  expect(await save()).toEqual({ saved: true });
  expect(await ask('endpoints')).toMatchObject({ endpoints: [{ approved: true, creditConsent: true }] });
  // One token over the limit, a price of 0 instead of 3, and a model missing from the catalogue.
  // All three get the same code.
  for (const changes of [{ maxOutputTokens: 64_001 }, { inputUsdPerMillion: 0 }, { model: 'unlisted' }]) {
    expect(await refusal({ model: { ...model, ...changes } })).toBe('NATIVE_CREDIT_REQUEST');
  }
  // A limit of 0 is refused, not taken as no limit.
  expect(await refusal({ budget: { ...budget, maxCostUsd: 0 } })).toBe('NATIVE_CREDIT_REQUEST');
  expect(await refusal({ localOnly: true })).toBe('NATIVE_CREDIT_LOCAL_ONLY');
  await expect(ask('endpoint.probe', { endpointId: creditEndpointId })).rejects.toThrow('Invalid endpoint');

  // Fails a single catalogue read. The list still resolves, only without the offer, and the next
  // request is answered normally.
  await standIn.fault({ path: '/agent/models', status: 503, times: 1 });
  expect(await ask('endpoints')).toEqual({ endpoints: [] });
  // The consent is still stored, so this refusal comes from the account's access mode alone.
  await standIn.update('accounts', demo.accountId, { access_mode: 'byok' });
  expect(await refusal()).toBe('NATIVE_CREDIT_MODE');
  // The access mode would still be refused as well, but private mode is reported, because the
  // route is refused before the catalogue is read.
  pretended.captureMode = 'private';
  expect(await refusal()).toBe('NATIVE_CREDIT_PRIVATE');
});

test('switched off, credits are neither offered nor agreed to', async () => {
  const { standIn, ask, askApproved } = await openConnections();
  // The account does pay with credits, which leaves the switch as the only reason for the empty
  // list.
  await standIn.update('accounts', demo.accountId, { access_mode: 'credits' });
  expect(await ask('endpoints')).toEqual({ endpoints: [] });
  // Even with a local approval in hand, the agreement is refused while the switch is off.
  await expect(askApproved('credits.consent')).rejects.toMatchObject({ code: 'NATIVE_CREDIT_UNAVAILABLE' });
});
