/*
 * Checks the budget fitting of a hook body against a second, slower implementation kept here as an
 * oracle. fitPlainly and fillPlainly render each candidate to learn its size, while the real code
 * skips renders by lower bounds on bytes, so a bound that is too strict shows up as a difference.
 * Random payloads cover the broad case; the other tests set the budget to the exact byte or sweep
 * it where the estimates are tightest. Results are compared as JSON, including the reduced payload
 * and the order of the visible ids.
 */
import type { BundleDocument, ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { expect, it } from 'vitest';
import { bundleItemIds, idsOf, requiredCoreIds } from '../bundle/bundle-items.ts';
import { renderBundle } from '../bundle/render-bundle.ts';
import { completeReceipt, documentOf, hostOfEachForm, payloadOf, richPayload } from '../bundle/testing/payloads.ts';
import { truncationMarker } from './budget.ts';
import { type ContextPhase, type FittedBody, fitHookBody, nothingDelivered } from './fit-body.ts';
import { MORE_PINNED, mandatoryContextWithin } from './mandatory-context.ts';
import { mandatoryOnlyCandidate, stripToMandatory } from './reductions.ts';

/**
 * The order is the priority after the primary skill: fillPlainly offers documents in this
 * sequence, so it has to match the order of the real filling or the two would drop different
 * documents.
 */
const lanes = [
  'supporting_skills',
  'decisions',
  'memory',
  'schemas',
  'goals',
  'session_working',
  'open_threads',
  'pack_context',
] as const;

it('fits random payloads exactly as rendering every candidate and every cut would', () => {
  // The fixed seed makes a failure repeatable, and the round in the message tells which payload
  // caused it.
  const random = seededRandom(20_260_301);
  const outcomes = new Set<string>();
  for (let round = 0; round < 1500; round++) {
    const payload = randomPayload(random);
    const host = pick(random, hostOfEachForm);
    // The real limit is drawn in two rounds out of three, otherwise a budget from 300 to 6299.
    const budget = pick(random, [1840, 1840, 300 + random(6000)]);
    const phase = pick(random, ['hot', 'full', 'full'] as const);

    const fitted = fitHookBody(payload, 'Fix the cart', host, budget, phase);
    const plain = fitPlainly(payload, host, budget, phase);
    // The plain version never writes the sentence about further pins. It is taken out before the
    // comparison and checked apart: it may appear only in the full phase, and only when the result
    // holds fewer pins than were given.
    const lacksPins = idsOf(plain.payload.bundle.pinned).length < idsOf(payload.bundle.pinned).length;
    const rendered = fitted.rendered.replace(MORE_PINNED, '');
    if (rendered !== fitted.rendered) expect([phase, lacksPins], `round ${round}`).toEqual(['full', true]);
    expect(comparable({ ...fitted, rendered }), `round ${round}`).toBe(comparable(plain));
    outcomes.add(outcomeOf(fitted));
  }
  // Without this, a change to the generator could leave a branch of the fitting unvisited while
  // the comparison still passes.
  expect(outcomes).toEqual(new Set(['whole', 'dropped', 'cut', 'mandatory', 'capped']));
});

it.each(hostOfEachForm)(
  'takes for %s a document that fits to the byte, also by shortening the notes of others',
  (host) => {
    const changed = { source_currency: { status: 'changed', reasons: ['edited', 'retracted', 'access_revoked'] } };
    const verified = { task_origin: { runId: '', state: 'completed', verified: true, accepted: false } };
    const many = (count: number, name: string, fields: Partial<BundleDocument>) =>
      Array.from({ length: count }, (_, index) => documentOf(`${name}${index}`, fields));

    // The first bundles fill one lane each. The last six put one to six verified goals behind
    // twelve changed memories, so that a later document can use up the allowance for provenance
    // notes and shorten those of earlier ones.
    const bundles = [
      ...lanes.map((lane) => ({ [lane]: many(4, 'plain', {}) })),
      ...[1, 2, 3, 4, 5, 6].map((count) => ({
        memory: many(12, 'changed', changed),
        goals: many(count, 'goal', verified),
      })),
    ];
    for (const bundle of bundles) {
      // The architecture is the first thing to go, which leaves exactly room for all the documents.
      const payload = payloadOf({ ...bundle, architecture: richPayload().bundle.architecture! });
      // This is the payload expected after filling: no architecture, and marked as truncated. Its
      // rendered size becomes the budget, so an estimate that is one byte too high would already
      // refuse the last document.
      const all = { ...payloadOf(bundle), token_budget: { ...payload.token_budget, truncated: true } };
      const budget = Buffer.byteLength(renderBundle(all, 'Fix the cart', host, { compact: host === 'codex' }));
      const fitted = fitHookBody(payload, 'Fix the cart', host, budget, 'hot');
      expect(comparable(fitted)).toBe(comparable(fitPlainly(payload, host, budget, 'hot')));
    }
  },
);

it.each(hostOfEachForm)('takes for %s the emptiest document that fits to the byte after one that did not', (host) => {
  const citation = { path: 'p', version_number: 1, updated_at: 'u', author_id: null };
  // Nearly nothing but markup is left of this document. The one before it differs by a title of
  // one byte, fails after a render and thereby makes the filling measure the room of the lane;
  // that tighter bound must still admit this one.
  const tiny = documentOf('i', { kind: '', title: '', body: '', citation, thread: { status: '' } });
  for (const lane of lanes) {
    const payload = payloadOf({ [lane]: [{ ...tiny, id: 'j', title: 'x' }, tiny] });
    const alone = { ...payloadOf({ [lane]: [tiny] }), token_budget: { ...payload.token_budget, truncated: true } };
    const budget = Buffer.byteLength(renderBundle(alone, 'Fix the cart', host, { compact: host === 'codex' }));
    expect([...fitHookBody(payload, 'Fix the cart', host, budget, 'hot').visibleDocumentIds], lane).toEqual(['i']);
  }
});

it('cuts a session note where the plain way does, although a longer prefix can render shorter', () => {
  const body = `## Current task\nShip\n## Latest exchange\nDone\n## Log\n${'x'.repeat(5000)}`;
  const payload = payloadOf({ session_working: [documentOf('note', { body })] });
  // A single budget might agree by luck. Stepping through 500 neighbouring ones moves the end of
  // the search across many cuts.
  for (let budget = 600; budget < 1100; budget++) {
    const fitted = fitHookBody(payload, 'Fix the cart', 'codex', budget);
    expect(comparable(fitted)).toBe(comparable(fitPlainly(payload, 'codex', budget, 'full')));
  }
});

/** The rule without any short cut: whether something fits is always found out by rendering it. */
function fitPlainly(payload: ResolvePayload, host: string, budget: number, phase: ContextPhase): FittedBody {
  const render = (selection: ResolvePayload) =>
    renderBundle(selection, 'Fix the cart', host, { compact: host === 'codex' });
  const within = (text: string) => Buffer.byteLength(text) <= budget;
  if (within(render(payload))) {
    return { rendered: render(payload), capped: false, visibleDocumentIds: bundleItemIds(payload), payload };
  }
  // Stays undefined without a core or pins, and mandatoryOnly then ends in the notice that nothing
  // was delivered.
  const mandatory =
    requiredCoreIds(payload).length || payload.bundle.pinned?.length
      ? mandatoryOnlyCandidate(payload, budget)
      : undefined;
  const mandatoryOnly = (capped: boolean) => {
    const rendered = mandatory && mandatoryContextWithin(mandatory.payload, budget);
    return rendered && within(rendered) ? { rendered, capped, ...mandatory } : nothingDelivered(payload);
  };
  if (mandatory?.payload.bundle.required_core_status?.complete === false) return mandatoryOnly(true);

  // Even the bare mandatory content can be too long in the form of the host. The shorter mandatory
  // block is then the next attempt, and it does not count as capped.
  const filled = fillPlainly(payload, (selection) => within(render(selection)), phase);
  const rendered = render(filled.payload);
  return within(rendered) ? { rendered, capped: false, ...filled } : mandatoryOnly(false);
}

function fillPlainly(given: ResolvePayload, fits: (selection: ResolvePayload) => boolean, phase: ContextPhase) {
  let payload = stripToMandatory(given);
  const visibleDocumentIds = new Set([...idsOf(payload.bundle.required_core), ...idsOf(payload.bundle.pinned)]);
  const { primary_skill } = given.bundle;
  const candidates = [
    ...(primary_skill ? [['primary_skill', primary_skill] as const] : []),
    ...lanes.flatMap((lane) => (given.bundle[lane] ?? []).map((document) => [lane, document] as const)),
  ];
  // Reads the payload at the time of the call, so each candidate is tried on top of those already
  // accepted.
  const plus = (lane: (typeof candidates)[number][0], document: BundleDocument) => ({
    ...payload,
    bundle: { ...payload.bundle, [lane]: lane === 'primary_skill' ? document : [...payload.bundle[lane]!, document] },
  });

  // The filter is run for its side effect too: an accepted document grows the payload, and a
  // rejected one does not stop smaller ones after it. Only the first rejected is kept for cutting.
  const [firstRejected] = candidates.filter(([lane, document]) => {
    if (!fits(plus(lane, document))) return true;
    payload = plus(lane, document);
    visibleDocumentIds.add(document.id);
    return false;
  });
  if (phase === 'hot' || !firstRejected) return { payload, visibleDocumentIds };

  const [lane, document] = firstRejected;
  const codePoints = [...document.body];
  let best = payload;
  // The midpoints have to be those of the real search, because fitting is not monotone in the
  // length. For 5 code points it tries 2, then 4 if that fitted. Length 0 is allowed, which leaves
  // the marker alone.
  for (let low = 0, high = codePoints.length; low <= high; ) {
    const middle = Math.floor((low + high) / 2);
    const cut = plus(lane, { ...document, body: codePoints.slice(0, middle).join('') + truncationMarker });
    if (fits(cut)) [best, low] = [cut, middle + 1];
    else high = middle - 1;
  }
  // The id of the cut document is not added, so a document shown in part does not count as
  // visible.
  return { payload: best, visibleDocumentIds };
}

function comparable({ rendered, capped, visibleDocumentIds, payload }: FittedBody): string {
  return JSON.stringify([rendered, capped, [...visibleDocumentIds], payload]);
}

function outcomeOf({ rendered, capped, payload }: FittedBody): string {
  // The order matters: a capped result can also carry the mandatory heading, and a mandatory block
  // can also contain a cut pin.
  if (capped) return 'capped';
  if (rendered.startsWith('# Vextal mandatory context')) return 'mandatory';
  if (rendered.includes('…[truncated]')) return 'cut';
  return payload.token_budget.truncated ? 'dropped' : 'whole';
}

/** Gives a whole number below its argument. */
type Random = (below: number) => number;

function seededRandom(seed: number): Random {
  let state = seed;
  return (below) => {
    // The product stays below 2^53, so the arithmetic is exact. The seed gives 879930186 first,
    // and modulo 4 that is 2, which picks 300 as the longest text of the first payload.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

function pick<T>(random: Random, choices: readonly T[]): T {
  return choices[random(choices.length)]!;
}

function randomPayload(random: Random): ResolvePayload {
  let documents = 0;
  const longest = pick(random, [3, 30, 300, 1500]);
  // The first factor is zero half of the time, so empty lanes are common. The counter keeps ids
  // unique within a payload.
  const some = (most: number) =>
    Array.from({ length: random(2) * random(most + 1) }, () => randomDocument(random, `d${documents++}`, longest));
  const required_core = some(2);
  return payloadOf({
    primary_skill: some(1)[0] ?? null,
    ...Object.fromEntries(lanes.map((lane) => [lane, some(4)])),
    required_core,
    pinned: some(3),
    ...(random(10) > 0 && { required_core_status: completeReceipt(...idsOf(required_core)) }),
  });
}

function randomDocument(random: Random, id: string, longest: number): BundleDocument {
  // The headings feed the resume packet, through which a longer prefix can render shorter.
  const pieces = ['word ', 'word ', 'é', '😀', '\n', '   ', '\n## Current task\n', '\n## Latest exchange\n', '\n## x'];
  // Blank padding of up to 2998 characters is trimmed in the size estimate but counts as code
  // points in the search for a cut, so the two must not be mixed up.
  const padding = () => pick(random, ['', '', '', ' \n'.repeat(random(1500))]);
  const text = Array.from({ length: random(longest) }, () => pick(random, pieces)).join('');
  return documentOf(id, {
    title: 't'.repeat(random(40)),
    body: padding() + text + padding(),
    ...(random(2) > 0 && { source_currency: { status: pick(random, ['changed', 'current', 'unchecked']) } }),
    ...(random(3) === 0 && {
      task_origin: { runId: id, state: 'completed', verified: random(2) > 0, accepted: false },
    }),
  });
}
