/** A refused request costs nothing. So what its refusal names is changed, and the request is sent again. */
import { isDeepStrictEqual } from 'node:util';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import type { ModelResponse } from './contract.ts';
import type { WireObject } from './stream-accumulator.ts';

const MAX_REFUSAL_BYTES = 16 * 1024;

/** What a refusal names, and the request as that server takes it. */
export type Remedy = readonly [named: RegExp, change: (body: WireObject) => WireObject];

/** Each remedy is tried once: a server that goes on naming the same would be asked without end. */
export async function postWithRemedies<Reply extends ModelResponse>(
  body: WireObject,
  remedies: readonly Remedy[],
  signal: AbortSignal,
  post: (body: WireObject) => Promise<Reply>,
): Promise<Reply> {
  const response = await post(body);
  if (remedies.length === 0 || (response.status !== 400 && response.status !== 422)) return response;
  const reading = readBodyUpTo(response, MAX_REFUSAL_BYTES).then(refusalWords, () => '');
  const refusal = await unlessAborted(reading, signal);
  const named = remedies.filter(([words]) => words.test(refusal));
  const changed = named.reduce((before, [, change]) => change(before), body);
  if (isDeepStrictEqual(changed, body)) return response;
  const untried = remedies.filter((remedy) => !named.includes(remedy));
  return postWithRemedies(changed, untried, signal, post);
}

/** Some servers quote the request, whose texts may name anything. From there on, no word counts as the server's. */
const QUOTED_REQUEST = /\b((content|parts|input)\\*["']\s*:|input_value=).*/s;

/** An escape of JSON would join the word after it. A gateway quotes its provider's JSON, so they may be doubled. */
function refusalWords(body: Buffer): string {
  const words = `${body}`.replace(/\\{1,8}(?:u([0-9a-fA-F]{4})|[nrt])/g, (_, code?: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : ' ',
  );
  return words.replace(QUOTED_REQUEST, '');
}
