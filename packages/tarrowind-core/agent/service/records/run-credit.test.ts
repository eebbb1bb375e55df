import { expect, test, vi } from 'vitest';
import { creditEndpointId } from '../../credit/texts.ts';
import { startAgent } from '../testing/start-agent.ts';

// Only this flag is replaced and the other build settings stay real. The engine hands it to the
// service as its credit switch, and without it RunCredit reconciles nothing.
vi.mock('@tarrowind/shared/build-settings.ts', async (original) => ({
  ...(await original<object>()),
  creditFundingBuiltIn: true,
}));

async function creditTaskOn(play: string, account: { credit_usd?: number } = {}) {
  const started = await startAgent();
  const { standIn, cwd, engine } = started;
  const ask = (key: string, request: object) => engine.nativeAgent.nativeAgentRequest(key, { cwd, ...request });
  // The account's own values come last, so a test can set the balance to 0.
  await standIn.update('accounts', standIn.demo.accountId, { access_mode: 'credits', ...account });
  await ask('agent.credits.consent', { localIntentId: await started.intent() });
  const defaultModel = { endpointId: creditEndpointId, model: play };
  const limits = { maxOutputTokens: 1000, inputUsdPerMillion: 3, outputUsdPerMillion: 15 };
  const model = { provider: 'anthropic', protocol: 'anthropic-messages', ...defaultModel, ...limits };
  const budget = { maxTurns: 4, maxTokens: 500_000, maxCostUsd: 2 };
  await ask('agent.preferences.set', { preference: { endpointId: creditEndpointId, model, budget, localOnly: false } });
  const runId = await started.startTask(await started.saveAgent({ defaultModel }), 'Say hello.');
  return { ...started, runId };
}

test('a task is paid with credits, and shows and reports what the service charged', async () => {
  const { standIn, runId, ended } = await creditTaskOn('says-hello');
  const status = await ended(runId);
  const [call] = await standIn.read('creditCalls');
  expect(status).toMatchObject({
    state: 'completed',
    creditFunding: { chargedUsd: call?.actual_usd, uncertainCalls: 0 },
  });
  expect(await standIn.read('turns')).toMatchObject([{ id: call?.id, funding_mode: 'credits' }]);
  expect(await standIn.read('usage')).toMatchObject([{ id: call?.id, cost_usd: call?.actual_usd }]);
});

test('a task without credit stops with the reason, and no turn is counted', async () => {
  const { standIn, runId, ended } = await creditTaskOn('says-hello', { credit_usd: 0 });
  expect((await ended(runId)).error).toMatch(/^This workspace does not have enough Vextal credit/);
  // The refusal has to come before anything is counted: neither a turn nor usage may be recorded.
  expect([await standIn.read('turns'), await standIn.read('usage')]).toEqual([[], []]);
});

test('the text of a call that was cut off tells its charge once that is known, also after a restart', async () => {
  const { standIn, runId, ended, restart } = await creditTaskOn('breaks-off');
  expect((await ended(runId)).error).toContain('Vextal may still charge for it.');
  const [call] = await standIn.read('creditCalls');
  // The charge is settled during the restart, so the new engine can learn of it only by asking the
  // service.
  const again = await restart(() =>
    standIn.update('creditCalls', call?.id ?? '', { state: 'settled', actual_usd: 0.25 }),
  );
  expect(await again.status(runId)).toMatchObject({
    error: expect.stringContaining('Vextal charged $0.2500 for it.'),
    creditFunding: { chargedUsd: 0.25, uncertainCalls: 0 },
  });
  // Still one model request: finding out the charge must not repeat the call that may have cost
  // something.
  expect(
    await standIn.requests({ method: 'POST', path: `/agent/native/sessions/${call?.session_id}/model/*` }),
  ).toHaveLength(1);
});
