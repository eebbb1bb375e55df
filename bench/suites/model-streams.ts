/** Reading a model's stream, beside a reader that only parses its JSON. The server has a process of its own. */
import { createProviderAdapter } from '@tarrowind/core/agent/providers/adapter.ts';
import type { ModelFetch } from '@tarrowind/core/agent/providers/contract.ts';
import { callOptions, responseOf, TASK } from '@tarrowind/core/agent/providers/testing/calls.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median, mediansInTurns, timed } from '../measuring/samples.ts';
import { longestStall } from '../measuring/stalls.ts';
import { withModelServer } from '../with-model-server.ts';

/**
 * For each wire protocol one long answer is fetched and recorded, and the adapter's total time is
 * then taken on replays of it. The longest stall is taken on live streams from the server instead.
 * In both cases the yardstick is a loop that only splits lines and parses JSON. The recording must
 * come first, since it fills the chunks to replay and captures the request that the bare stall
 * runs send again.
 */
const PIECES = 20_000;
const ROUNDS = 21;
const CHUNK_BYTES = 16_384;

export function measure(): Promise<Figure[]> {
  return withModelServer(async (url) => {
    const figures: Figure[] = [];
    for (const protocol of WireProtocol.options) figures.push(...(await reading(url, protocol)));
    return figures;
  });
}

/** The time is taken on a recording, since the server's own work would hide the readers' difference. */
async function reading(url: string, protocol: WireProtocol): Promise<Figure[]> {
  const chunks: Buffer[] = [];
  const replay = async () => responseOf(chunks);
  // A placeholder until the adapter makes its first request. From then on it repeats that request
  // with the same address and options, which parseOnly could not build itself.
  let askAgain = () => serviceFetch(url);
  await readBook(url, protocol, async (address, request) => {
    askAgain = () => serviceFetch(address, request);
    const bytes = await readBodyUpTo(await askAgain(), Number.POSITIVE_INFINITY);
    // Both readers get the same slices, the last one shorter: 40,000 bytes become 16,384, 16,384
    // and 7,232.
    for (let at = 0; at < bytes.length; at += CHUNK_BYTES) chunks.push(bytes.subarray(at, at + CHUNK_BYTES));
    return replay();
  });

  const [value, bare] = await mediansInTurns(
    ROUNDS,
    () => timed(() => readBook(url, protocol, replay)),
    () => timed(async () => parseOnly((await replay()).body!)),
  );
  // These runs pass the real fetch, so waiting for the server's chunks is part of them.
  const runsMs = await fiveRuns(() => longestStall(() => readBook(url, protocol, serviceFetch)));
  const bareStalls = await fiveRuns(() => longestStall(async () => parseOnly((await askAgain()).body!)));
  const name = 'parsing its JSON alone';
  return [
    { name: `${protocol}, 20,000 pieces`, unit: 'ms', value, reference: { name, value: bare }, aim: { times: 2 } },
    { name: `${protocol}, longest stall`, runsMs, reference: { name, value: median(bareStalls) }, aim: { ms: 25 } },
  ];
}

async function readBook(url: string, protocol: WireProtocol, fetch: ModelFetch): Promise<void> {
  const adapter = createProviderAdapter({ protocol, endpoint: `${url}/v1`, apiKey: '', fetch });
  let pieces = 0;
  for await (const { type } of adapter.stream(
    TASK,
    [],
    callOptions(protocol, 'writes-a-book', { maxOutputTokens: 65_536 }),
  )) {
    // Other events of the stream are read but not counted.
    if (type === 'text') pieces++;
  }
  if (pieces < PIECES) throw new Error('The book was cut, so its time says nothing.');
}

async function parseOnly(body: AsyncIterable<Uint8Array>): Promise<void> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of body) {
    // A chunk may end inside a line or a character. The decoder holds back the incomplete bytes,
    // and the last piece of the split waits in rest for the next chunk; it is empty if the chunk
    // ended with a line break.
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n');
    rest = lines.pop()!;
    // The brace in the prefix leaves out lines without a JSON object, such as "data: [DONE]".
    // Slicing off six characters keeps the brace.
    for (const line of lines) if (line.startsWith('data: {')) JSON.parse(line.slice(6));
  }
}
