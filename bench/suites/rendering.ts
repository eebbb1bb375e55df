import { renderBundle } from '@tarrowind/core/context/bundle/render-bundle.ts';
import {
  completeReceipt,
  documentOf,
  hostOfEachForm,
  payloadOf,
} from '@tarrowind/core/context/bundle/testing/payloads.ts';
import { renderProgressivePhase } from '@tarrowind/core/context/hook-text/phase.ts';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { type Figure, median, percentile, timeEach } from '../figure.ts';

const KB = 1024;
const MB = 1024 * KB;
const RUNS = 31;
const task = 'Make the cart remember its items between visits';
const prose = 'Prices are kept in cents — never as floats; round once, at the very end.\n';

/** The size of all bodies together, the number of documents, and what the bodies are made of. */
const fittingCases: [bytes: number, documents: number, name: string, filler?: string][] = [
  [10 * KB, 10, '10 KB in 10 documents'],
  [100 * KB, 1000, '100 KB in 1,000 documents'],
  [MB, 1, '1 MB of emoji in one document', '😀'],
  [MB, 64, '1 MB in 64 documents'],
  [MB, 1000, '1 MB in 1,000 documents'],
  [2 * MB, 10, '2 MB in 10 documents'],
];

export async function measure(): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const host of hostOfEachForm) {
    for (const documents of [10, 1000]) figures.push(await rendering(host, documents));
  }
  for (const host of hostOfEachForm) {
    for (const [bytes, documents, name, filler] of fittingCases) {
      figures.push(await fitting(host, name, eventLine(bytes, documents, filler)));
    }
  }
  return figures;
}

async function rendering(host: string, documents: number): Promise<Figure> {
  const payload: ResolvePayload = JSON.parse(eventLine(MB, documents));
  const render = () => renderBundle(payload, task, host, { compact: host === 'codex' });
  const value = median(await timeEach(RUNS, render)) / (Buffer.byteLength(render()) / MB);
  const stringify = () => JSON.stringify(payload);
  const reference = median(await timeEach(RUNS, stringify)) / (Buffer.byteLength(stringify()) / MB);
  return {
    name: `renderBundle, ${documents.toLocaleString('en-US')} documents, ${host}`,
    unit: 'ms/MB',
    value,
    reference: { name: 'JSON.stringify', value: reference },
    aim: { text: 'at most 8 ms a MB', met: value <= 8 },
  };
}

/** From the text of an event to its phase. It runs in one piece, so its time is also the stall of the loop. */
async function fitting(host: string, name: string, line: string): Promise<Figure> {
  const request = { phase: 'full', hotPayload: null, hotCommitted: false, task, host, hookResolveRef: 'ref' } as const;
  const samples = await timeEach(RUNS, () => renderProgressivePhase({ ...request, fullPayload: JSON.parse(line) }));
  const value = median(samples);
  const allowed = 10 * Math.max(0.1, Buffer.byteLength(line) / MB);
  const stall = percentile(samples, 0.9);
  return {
    name: `parse and fit ${name}, ${host} (p90 ${stall.toFixed(1)} ms)`,
    unit: 'ms',
    value,
    reference: {
      name: 'JSON.parse and stringify',
      value: median(await timeEach(RUNS, () => JSON.stringify(JSON.parse(line)))),
    },
    aim: { text: `10 ms a MB (${allowed.toFixed(1)} ms), p90 under 30 ms`, met: value <= allowed && stall <= 30 },
  };
}

function eventLine(bytes: number, documents: number, filler = prose): string {
  const body = filler.repeat(Math.max(1, Math.round(bytes / documents / Buffer.byteLength(filler))));
  const memory = Array.from({ length: documents }, (_, index) =>
    documentOf(crypto.randomUUID(), {
      body,
      ...(index % 4 === 0 && { source_currency: { status: 'changed', checked: 3, changed: 1, reasons: ['edited'] } }),
    }),
  );
  return JSON.stringify(
    payloadOf({ required_core: [documentOf('core')], required_core_status: completeReceipt('core'), memory }),
  );
}
