/*
 * Times the rendering of context for agents, once for each host form, against plain JSON work on
 * data of like size. Two paths are measured: a whole bundle rendered from a parsed payload, and a
 * phase fitted from the raw text of an event. Both are fed by the same generator of made-up
 * documents, which is told a total size and a document count. The work and its reference run in
 * turns within one process, so that a slow spell of the machine touches both.
 */
import { renderBundle } from '@tarrowind/core/context/bundle/render-bundle.ts';
import {
  completeReceipt,
  documentOf,
  hostOfEachForm,
  payloadOf,
} from '@tarrowind/core/context/bundle/testing/payloads.ts';
import { renderProgressivePhase } from '@tarrowind/core/context/hook-text/phase.ts';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { jsonReference } from '../context/json-reference.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, mediansInTurns, timed } from '../measuring/samples.ts';
import { longestStall } from '../measuring/stalls.ts';

const KB = 1024;
const MB = 1024 * KB;
const RUNS = 31;
const task = 'Make the cart remember its items between visits';
/**
 * The dash takes three bytes in UTF-8, so sizes must be reckoned with Buffer.byteLength and not
 * with the length of the string.
 */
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
      figures.push(...(await fitting(host, name, eventLine(bytes, documents, filler))));
    }
  }
  return figures;
}

async function rendering(host: string, documents: number): Promise<Figure> {
  // Parsed once, outside the timing: this figure is about rendering alone, whereas fitting counts
  // the parsing too.
  const payload: ResolvePayload = JSON.parse(eventLine(MB, documents));
  const render = () => renderBundle(payload, task, host, { compact: host === 'codex' });
  // Rendered ahead because the reference needs the finished text: it measures turning that text
  // into JSON.
  const text = render();
  const [value, bare] = await mediansInTurns(
    RUNS,
    () => timed(render),
    () => timed(() => JSON.stringify(text)),
  );
  return {
    name: `renderBundle, 1 MB in ${documents.toLocaleString('en-US')} documents, ${host}`,
    unit: 'ms',
    value,
    reference: { name: 'JSON.stringify of its text', value: bare },
    aim: { times: 1.5 },
  };
}

/** From the text of an event to its phase. */
async function fitting(host: string, name: string, line: string): Promise<Figure[]> {
  const request = { phase: 'full', hotPayload: null, hotCommitted: false, task, host, hookResolveRef: 'ref' } as const;
  // Parsing belongs to the timed work, and each run gets a fresh payload that no earlier run can
  // have changed.
  const fit = () => renderProgressivePhase({ ...request, fullPayload: JSON.parse(line) });
  const json = jsonReference([line]);
  const [value, bare] = await mediansInTurns(
    RUNS,
    () => timed(fit),
    () => timed(json.work),
  );
  const reference = { name: json.name, value: bare };
  return [
    { name: `parse and fit ${name}, ${host}`, unit: 'ms', value, reference, aim: { times: 1.5 } },
    { name: '  its longest stall', runsMs: await fiveRuns(() => longestStall(fit)), reference, aim: { ms: 30 } },
  ];
}

function eventLine(bytes: number, documents: number, filler = prose): string {
  // Repeats the filler until each document has its share: 1 MB in one document of four-byte emoji
  // is 1,048,576 / 4 = 262,144 repeats. The lower limit of one keeps a body from being empty.
  const body = filler.repeat(Math.max(1, Math.round(bytes / documents / Buffer.byteLength(filler))));
  // Each fourth document, from the first on, is marked as having a changed source: of ten, those
  // at 0, 4 and 8. For the others the spread of false adds no field.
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
