/*
 * Pins the exact wording of provenance lines and the way a render shares out its token budget. The
 * table calls provenanceLine directly with an unused budget, while the last test goes through
 * renderBundle for each host form, where documents compete for the same tokens.
 */
import type { BundleDocument } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { expect, it } from 'vitest';
import { renderBundle } from '../render-bundle.ts';
import { documentOf, hostOfEachForm, payloadOf } from '../testing/payloads.ts';
import { provenanceLine } from './provenance.ts';

/**
 * Deliberately uneven counts: 3.9 is floored to 3 and -1 becomes 0, so the total of not comparable
 * sources is 2 + 0 = 2.
 */
const counts = { checked: 3.9, changed: 1, unchecked: 2, unverified: -1 };
const sources = (status: string, reasons: string[] = []) => ({ source_currency: { status, ...counts, reasons } });
/**
 * The default run id loses its angle brackets and is then cut to eight characters: "abcd-efghij"
 * becomes "abcd-efg". An id of "!" has nothing left and reads "a task".
 */
const task = (state: string, verified = false, accepted = false, runId = '<ab>cd-efghij') => ({
  task_origin: { runId, version: 2, state, verified, accepted },
});

// In the first row the repeated "edited" is reported once, and "constructor" is dropped because
// the word list is a Map, which has no inherited keys. In the last row both long notes together
// exceed the item limit, so the origin falls back to its short form.
it.each<[Partial<BundleDocument>, string | undefined]>([
  [
    sources('changed', ['access_revoked', 'constructor', 'edited', 'edited']),
    '# !! provenance: Sources changed since this was saved (1 of 3): access revoked, edited — treat as possibly outdated',
  ],
  [
    sources('partly_checked'),
    '# !! provenance: Sources partly checked (3 unchanged, 2 not comparable) — not confirmed current',
  ],
  [sources('new_status'), undefined],
  [task('completed'), '# !! provenance: Saved by task abcd-efg, version 2; outcome not recorded — not verified'],
  [task('lost', false, false, '!'), '# !! provenance: Saved from a task that did not complete (a task) — not verified'],
  [
    { ...sources('current'), ...task('completed', true, true) },
    '# provenance: Sources unchanged since this was saved (3 checked) · Saved from accepted task abcd-efg, version 2',
  ],
  [
    { ...sources('unavailable'), ...task('pending', false, true) },
    '# !! provenance: Sources could not be checked — do not assume this is current · Saved from an unverified task',
  ],
])('words provenance %#', (fields, line) => {
  expect(provenanceLine(documentOf('a', fields), { provenanceTokens: 0 })).toBe(line);
});

it.each(hostOfEachForm)('gives the long notes to the documents that %s reads first, and a warning to all', (host) => {
  const changed = Array.from({ length: 15 }, (_, index) => documentOf(`goal-${index}`, sources('changed')));
  const text = renderBundle(payloadOf({ goals: changed, memory: [documentOf('last', sources('current'))] }), '', host);
  // Fourteen long notes fit in the 400 tokens and a fifteenth does not, so that goal gets the
  // short warning. The memory document's "unchanged" note has no short form and is dropped, hence
  // its absence here. New wording or another token estimate can shift these numbers.
  expect(text.match(/Sources (changed since|changed —|unchanged)/g)).toEqual([
    ...Array(14).fill('Sources changed since'),
    'Sources changed —',
  ]);
});
