/** Model calls that a workspace pays for with credits: set credit aside, let the stand-in models answer, charge. */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { perform } from '../../../models/perform.ts';
import { allPlays } from '../../../models/plays/all-plays.ts';
import { anthropicMessages } from '../../../models/protocols/anthropic-messages.ts';
import type { Row } from '../../data/tables.ts';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { ownSession } from './sessions.ts';

/**
 * Dollars for 1000 tokens, the same for each model.
 */
const PRICES = { price_input_1k: 0.003, price_output_1k: 0.015 };

/**
 * Strict objects refuse unknown fields, both around the request and in it, while the messages and
 * tools pass unchecked. Only streamed calls are taken.
 */
const gatewayCall = z.strictObject({
  invocation_id: z.uuid(),
  run_id: z.uuid(),
  run_cap_usd: z.number().positive(),
  context_manifest_hash: z.string(),
  request: z.strictObject({
    model: z.string(),
    max_tokens: z.int().positive(),
    stream: z.literal(true),
    system: z.string().optional(),
    messages: z.array(z.unknown()),
    tools: z.array(z.unknown()).optional(),
  }),
});

export const creditEndpoints: Endpoint[] = [
  { method: 'GET', path: '/agent/models', handle: listModels },
  { method: 'POST', path: '/agent/native/sessions/:id/model/anthropic-messages', writes: 'work', handle: callModel },
  { method: 'GET', path: '/agent/native/sessions/:id/model/invocations/:id', handle: readCall },
];

function listModels({ account }: AccountCall): Reply {
  // `holdCredit` checks a model against these same keys, so what is listed here is also priced
  // there.
  const models = Object.keys(allPlays).map((play) => ({
    provider: 'anthropic',
    registry_id: play,
    label: play,
    ...PRICES,
  }));
  return json({ access_mode: account.access_mode, models });
}

function readCall(call: AccountCall): Reply {
  // The last part of the path is the invocation's id. The session is part of the search, so a call
  // made in another session is not found.
  const wanted = { id: call.path.split('/').at(-1) ?? '', session_id: ownSession(call).id };
  const { id, ...invocation } = found(call.store.list('creditCalls', wanted)[0], 'invocation');
  return json({ invocation: { invocation_id: id, ...invocation } });
}

async function callModel(call: AccountCall): Promise<Reply> {
  const { request, ...asked } = gatewayCall.parse(call.body);
  const bytes = Buffer.from(JSON.stringify(request));
  // The credit is set aside before the model is asked, so that a second call meanwhile counts this
  // one. `holdCredit` has no `await` between adding up and storing, so two calls cannot both pass
  // on the same credit.
  const held = holdCredit(call, { ...asked, request }, bytes);
  const toProvider = { ...call, headers: { 'anthropic-version': '2023-06-01' }, body: request, bytes };
  const { status, headers, body } = await perform(anthropicMessages, toProvider, ({ model }) => allPlays[model]);
  const named = { status, headers: { ...headers, 'vextal-native-invocation-id': held.id } };
  // A stream is charged while it is passed on. Any other body gives the credit back, as no model
  // output was streamed. `in` throws on a string, so the type is checked first.
  if (typeof body !== 'string' && Symbol.asyncIterator in body) return { ...named, body: charging(call, held, body) };
  call.store.put('creditCalls', { ...held, state: 'released' });
  return { ...named, body };
}

function holdCredit(call: AccountCall, asked: z.output<typeof gatewayCall>, request: Buffer): Row<'creditCalls'> {
  const { store, account } = call;
  const { invocation_id: id, run_id } = asked;
  const session = ownSession(call);
  const request_hash = sha256Hex(request);
  const refusal = (status: number, code: string) => new Refusal(status, code, code.replaceAll('_', ' '));
  if (account.access_mode !== 'credits') throw refusal(403, 'credits_mode_required');
  if (asked.context_manifest_hash !== session.context_manifest_hash) throw refusal(409, 'native_receipt_conflict');
  if (!Object.hasOwn(allPlays, asked.request.model)) throw refusal(409, 'model_pricing_unavailable');
  const earlier = store.get('creditCalls', id);
  // An invocation id works once, even if its call was released. The hash only decides which
  // refusal the caller gets: the same request again, or another one under a used id.
  if (earlier?.request_hash === request_hash) throw refusal(409, 'native_credit_already_dispatched');
  if (earlier) throw refusal(409, 'native_credit_request_conflict');

  // Holds an upper guess: a token for every four bytes, and all the output that the request
  // allows. 4000 bytes with `max_tokens` 1000 hold (1000 × 0.003 + 1000 × 0.015) / 1000 = 0.018
  // dollars.
  const held_usd = priceOf(Math.ceil(request.length / 4), asked.request.max_tokens);
  const calls = store.list('creditCalls', { account_id: account.id });
  // `credit_usd` is not lowered by calls; what is spent is added up from the rows each time. With
  // 0.05 of credit and 0.04 spent, a hold of 0.018 is refused. A hold that fits exactly passes.
  if (held_usd + spentOn(calls) > account.credit_usd) throw refusal(402, 'credit_balance');
  if (held_usd + spentOn(calls.filter((one) => one.run_id === run_id)) > asked.run_cap_usd)
    throw refusal(402, 'run_cap');
  return store.put('creditCalls', {
    id,
    account_id: account.id,
    session_id: session.id,
    run_id,
    request_hash,
    held_usd,
  });
}

function spentOn(calls: Row<'creditCalls'>[]): number {
  // A released call costs nothing and a settled one its actual price. Any other, an uncertain one
  // too, goes on counting with the full amount held.
  return calls.reduce(
    (sum, { state, actual_usd, held_usd }) => sum + (state === 'released' ? 0 : (actual_usd ?? held_usd)),
    0,
  );
}

function priceOf(inputTokens: number, outputTokens: number): number {
  return (inputTokens * PRICES.price_input_1k + outputTokens * PRICES.price_output_1k) / 1000;
}

/** Passes the provider's stream on. One that does not come to its end leaves the charge uncertain. */
async function* charging({ store }: AccountCall, held: Row<'creditCalls'>, stream: AsyncIterable<string | Uint8Array>) {
  const pieces: Buffer[] = [];
  try {
    for await (const piece of stream) {
      // Kept before it is yielded, so a piece that the reader has received is counted even if the
      // reader stops there.
      pieces.push(Buffer.from(piece));
      yield piece;
    }
  } finally {
    // `finally` also runs when the stream fails or the reader leaves early, so a call that was
    // being passed on does not stay merely held.
    const usage = finalUsage(Buffer.concat(pieces).toString());
    const settled = usage && {
      state: 'settled' as const,
      ...usage,
      actual_usd: priceOf(usage.input_tokens, usage.output_tokens),
    };
    store.put('creditCalls', {
      ...held,
      ...(settled ?? { state: 'uncertain', uncertain_reason: 'stream_incomplete' }),
    });
  }
}

function finalUsage(stream: string): { input_tokens: number; output_tokens: number } | undefined {
  // Takes the `data:` lines of the event stream and drops those that hold no JSON object.
  const events = [...stream.matchAll(/^data: (.+)/gm)].map(([, data]) => parseJson(data ?? '')).filter(isRecord);
  // The input tokens stand in the first event, the output tokens in the `message_delta` near the
  // end. A stream cut off before that gives undefined, which leaves the call uncertain. The
  // schemas drop other usage fields, so only the two counts reach the stored row.
  const start = z.object({ message: z.object({ usage: z.object({ input_tokens: z.int() }) }) }).safeParse(events[0]);
  const end = z
    .object({ usage: z.object({ output_tokens: z.int() }) })
    .safeParse(events.find(({ type }) => type === 'message_delta'));
  return start.data && end.data && { ...start.data.message.usage, ...end.data.usage };
}
