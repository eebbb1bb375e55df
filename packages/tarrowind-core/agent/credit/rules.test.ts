import { creditTexts } from '@tarrowind/shared/failures/credit.ts';
import { expect, test } from 'vitest';
import { type CreditRecord, dispatchedRecord } from './call-state.ts';
import { parseCreditCatalogue } from './catalogue.ts';
import { creditModelRequest } from './gateway-request.ts';
import { creditStopMessage, creditUsageView } from './notices.ts';
import { creditRefusal } from './refusals.ts';

test('the catalogue keeps each priced Anthropic model once', () => {
  const model = { provider: 'anthropic', registry_id: 'a', price_input_1k: 0.003, price_output_1k: '0.015' };
  const unusable = [
    { provider: 'openai' },
    { price_input_1k: 0 },
    { price_output_1k: null },
    { price_output_1k: true },
    { registry_id: '-b' },
  ];
  const models = [
    null,
    model,
    { ...model, label: 'Again' },
    ...unusable.map((change) => ({ ...model, registry_id: 'b', ...change })),
  ];
  expect(parseCreditCatalogue({ models })).toEqual({
    accessMode: '',
    models: [{ id: 'a', label: 'a', inputUsdPerMillion: 3, outputUsdPerMillion: 15 }],
  });
});

test('the gateway gets only what it can price', () => {
  const request = (block: object) =>
    creditModelRequest(
      JSON.stringify({ model: 'm', temperature: 1, tools: [], messages: [{ role: 'user', content: [block] }] }),
    );
  expect(request({ type: 'text', text: 'Hi', cache_control: {} })).toEqual({
    model: 'm',
    stream: true,
    messages: [{ role: 'user', content: [{ type: 'text', text: 'Hi' }] }],
  });
  expect(() => request({ type: 'image' })).toThrow('unsupported content');
});

test('a refusal whose code is no plain word is told by its status', () => {
  expect(creditRefusal(402, 'Run-Cap')).toMatchObject({
    code: 'http_402',
    costLimit: false,
    message: expect.stringMatching(/^Vextal could not set credit aside/),
  });
});

const record = (id: string, changes: Partial<CreditRecord> = {}) => ({ ...dispatchedRecord(id, 'run'), ...changes });

test('lost replies and open charges are told, but not the call in progress', () => {
  const settled = { state: 'settled', chargedUsd: 0.25 } as const;
  const records = [
    record('a', settled),
    record('b', { ...settled, replied: true }),
    record('c'),
    record('d', { state: 'uncertain' }),
    record('now'),
  ];
  expect(creditUsageView(records, 'now')).toMatchObject({
    chargedUsd: 0.5,
    uncertainCalls: 2,
    notice: `The reply to one model call this task sent was lost before the task received it. Vextal still charged for it. Vextal has not confirmed the charge for 2 model calls this task sent. The credit set aside for them stays unavailable until Vextal confirms or releases it. ${creditTexts.retry}`,
  });
});

test.each([
  ['cut_off', { state: 'held' }, 'it finished. Vextal may still charge for it.'],
  ['cut_off', { state: 'settled', chargedUsd: 0.01234 }, 'it finished. Vextal charged $0.0123 for it.'],
  ['unconfirmed', { state: 'held' }, 'until Vextal confirms or releases it.'],
  ['unconfirmed', { state: 'released' }, 'when this task stopped. Vextal did not charge for it.'],
] as const)('the text of a stop (%s) follows the charge (%o)', (kind, changes, words) => {
  expect(creditStopMessage({ kind, invocationId: 'a' }, [record('a', changes)])).toContain(
    `${words} ${creditTexts.retry}`,
  );
});
