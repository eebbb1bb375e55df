import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { expect, test } from 'vitest';
import { creditGateway } from '../../../../../engine/identity/identity-requests.ts';
import { creditEndpointId as endpointId } from '../../../../credit/texts.ts';
import { startModelAgent } from '../../../testing/start-model-agent.ts';

/** The release has no gateway in its identities, so this one is given one. */
async function payingWithCredits() {
  // Refers to `agent`, which is declared below, so it can only be called once that has been
  // assigned.
  const identity = async (cwd: string) => {
    const { access_token } = await agent.standIn.grant();
    const own = await agent.engine.nativeAgent.nativeIdentity(cwd);
    const access = { ...own, baseUrl: buildSettings.apiBaseUrl, checkedToken: async () => access_token };
    return { ...own, creditGateway: creditGateway(access) };
  };
  // The type is written out because the initializer refers to `agent` through `identity`, and
  // TypeScript cannot infer a type from itself.
  const agent: Awaited<ReturnType<typeof startModelAgent>> = await startModelAgent({
    settings: { identity, creditFundingEnabled: true },
  });
  await agent.standIn.update('accounts', agent.standIn.demo.accountId, { access_mode: 'credits' });
  await agent.request('agent.credits.consent', { localIntentId: await agent.intent() });
  const listed = { provider: 'anthropic', endpointId, inputUsdPerMillion: 3, outputUsdPerMillion: 15 } as const;
  // Waits until the task has ended, whether it completed or stopped, so the tests can read the
  // records at once.
  const run = async (play: string) =>
    agent.ended(
      await agent.startRun({ models: [{ endpointId, model: agent.models.model(play, 'anthropic-messages', listed) }] }),
    );
  return { ...agent, run };
}

test('a call paid with credits costs what the service charged, and one that it refuses nothing', async () => {
  const { run, standIn, request, ended } = await payingWithCredits();
  const done = await run('says-hello');
  // The expected charge is read from the service's record and not calculated here, so the test
  // does not depend on a price.
  const chargedUsd = (await standIn.read('creditCalls'))[0]!.actual_usd;
  expect(done).toMatchObject({ state: 'completed', creditFunding: { chargedUsd, uncertainCalls: 0 } });

  await standIn.update('accounts', standIn.demo.accountId, { credit_usd: 0 });
  const refused = await run('says-hello');
  expect(refused.error).toMatch(/does not have enough Vextal credit/);
  // Matching an array also fixes its length: after two runs there is one turn and one usage
  // record, so the refused call left neither.
  expect(await standIn.read('turns')).toMatchObject([{ funding_mode: 'credits' }]);
  expect(await standIn.read('usage')).toMatchObject([{ cost_usd: chargedUsd }]);

  await standIn.update('accounts', standIn.demo.accountId, { credit_usd: 5 });
  await request('agent.resume', { runId: refused.id });
  // The resumed run shows the charge of a single call, so the refusal added nothing to it.
  expect(await ended(refused.id)).toMatchObject({ state: 'completed', creditFunding: { chargedUsd } });
});

test('a reply that is cut off says that it may still be charged', async () => {
  const { run } = await payingWithCredits();
  expect(await run('breaks-off')).toMatchObject({
    state: 'needs_attention',
    error: expect.stringMatching(/stopped before it finished\. Vextal may still charge/),
    stopCause: { reason: 'endpoint_unavailable' },
    creditFunding: { uncertainCalls: 1 },
  });
});

test('a resumed task tells the charge of the call that was cut off, and never sends it again', async () => {
  const { run, request, ended, standIn } = await payingWithCredits();
  const { id: runId } = await run('breaks-off');
  const [call] = await standIn.read('creditCalls');
  // The service settles the call while the task is stopped. The resumed task must find this out,
  // and shows 0.25 as $0.2500.
  await standIn.update('creditCalls', call!.id, { state: 'settled', actual_usd: 0.25 });
  // Forgets the requests of the first run, so that the last check sees only what the resumed one
  // sent.
  await standIn.clearRequests();
  await request('agent.resume', { runId });
  expect((await ended(runId)).error).toMatch(/^This task was interrupted during .* Vextal charged \$0\.2500 for it\./);
  expect((await standIn.requests()).filter(({ path }) => path.endsWith('/anthropic-messages'))).toEqual([]);
});

test('a charge that cannot be confirmed stops the task; resumed, it completes on the reply that was paid for', async () => {
  const { run, request, ended, standIn } = await payingWithCredits();
  // Two reads of the session fail, and then the fault is used up, so the resumed task can get its
  // confirmation.
  await standIn.fault({ method: 'GET', path: '/agent/native/sessions/*', status: 503, times: 2 });
  const stopped = await run('says-hello');
  expect(stopped).toMatchObject({
    state: 'needs_attention',
    error: expect.stringMatching(/^Vextal has not confirmed the charge for one model call/),
    stopCause: { reason: 'usage_unconfirmed' },
  });

  await request('agent.resume', { runId: stopped.id });
  const [done, calls] = [await ended(stopped.id), await standIn.read('creditCalls')];
  // One credit call in all means that the resumed task used the reply it already had, and the
  // notice about the charge is gone.
  expect([done.state, done.creditFunding?.notice, calls.length]).toEqual(['completed', undefined, 1]);
  expect(done.creditFunding?.chargedUsd).toBe(calls[0]!.actual_usd);
});
