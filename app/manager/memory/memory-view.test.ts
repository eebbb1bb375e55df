/*
 * Checks the texts and offers of the Memory screen as plain functions, without drawing anything.
 * Made-up machine states go through the view model, and the tables name what must be offered or
 * said for each. The wording helpers are tested beside it, including their rounding edges and the
 * sentence that tells how a takeover ended.
 */
import type { TakeoverResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { editionRefusals, memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { expect, test } from 'vitest';
import { memoryViewModel } from './memory-view.ts';
import { formatTokens, memoryDirLabel, takeoverProblem } from './memory-words.ts';
import { dirOf, memoryStateOf } from './testing/memory-records.ts';

/**
 * A field counts as offered when it is truthy. The filter keeps this order, so the expected
 * strings below must list their names in the same order.
 */
const OFFERS = [
  'driftBanner',
  'showTokensSaved',
  'ferylNotice',
  'takeoverOffer',
  'takeoverEnabled',
  'disableOnlyOffer',
  'enableOnlyOffer',
] as const;

// Signing out removes only takeoverEnabled, because the offer itself turns into a request to sign
// in. An archive under managed memory removes enableOnlyOffer, and a live folder beside it brings
// back the takeover along with the drift banner.
test.each([
  [{ live: ['a'] }, 'showTokensSaved takeoverOffer takeoverEnabled disableOnlyOffer'],
  [{ live: ['a'], signedIn: false }, 'showTokensSaved takeoverOffer disableOnlyOffer'],
  [{ managed: true }, 'showTokensSaved enableOnlyOffer'],
  [{ managed: true, archived: ['a'] }, 'showTokensSaved'],
  [{ managed: true, archived: ['a'], live: ['b'] }, 'driftBanner showTokensSaved takeoverOffer takeoverEnabled'],
  [{ feryl: true, live: ['a'], archived: ['b'] }, 'ferylNotice'],
  [{ feryl: true, live: ['a'], managed: true }, 'ferylNotice enableOnlyOffer'],
])('%j offers %s', (machine, offers) => {
  const view = memoryViewModel(memoryStateOf(machine), null);
  expect(OFFERS.filter((name) => view[name]).join(' ')).toBe(offers);
});

// The rows follow the order in which the line is decided. The first two carry a token count of 1
// that must not appear, since a removed feature and a place elsewhere both come before any count.
test.each([
  [{ removed: 'Gone.' }, true, 1, 'Memories — Gone.'],
  [{ storedAt: 'a server' }, true, 1, 'Memories — stored at a server.'],
  [{}, true, 2500, '≈2.5k tokens in `~/m` (3 file(s)).'],
  [{}, true, null, 'Memories — 3 file(s) in `~/m`.'],
  [{}, false, 0, 'No local memories found (`~/m`).'],
])("another tool's line: %j, %s, %s", (differing, exists, approxTokens, stateLine) => {
  const facts = {
    native: 'Memories',
    storedAt: '`~/m`',
    hasToggle: false,
    steps: 'Prune it.',
    verifiedAt: '2026-07-20',
  };
  // The file count is 3 in every case, even where no memories exist, which shows that the last row
  // ignores it.
  const foreignHosts = [{ hostId: 'codex', exists, approxTokens, fileCount: 3, facts: { ...facts, ...differing } }];
  expect(memoryViewModel(memoryStateOf({ foreignHosts }), null).foreignRows).toEqual([
    { label: 'Codex', stateLine, actionLine: 'Prune it. (facts verified 2026-07-20)' },
  ]);
});

test('numbers and folders are shortened', () => {
  // 1049 and 1050 lie on either side of the rounding to one decimal, giving 1k and 1.1k. 999,950
  // would round to 1000k and must move up to 1M. What is not a number, or is below zero, counts as
  // 0.
  const counts = [Number.NaN, -1, 999, 1049, 1050, 12_345, 999_950, 1_000_000, 2_500_000];
  expect(counts.map(formatTokens).join(' ')).toBe('0 0 999 1k 1.1k 12.3k 1M 1M 2.5M');
  // A closing memory folder and a trailing slash are dropped and the last remaining name is kept,
  // with either kind of slash. A bare /memory has no parent to be named after, so it stays whole.
  expect([dirOf('-app'), 'C:\\a\\b\\memory\\', '/a/b', '/memory'].map(memoryDirLabel)).toEqual([
    '-app',
    'b',
    'b',
    '/memory',
  ]);
});

/**
 * One finished project; listing it twice is enough to test the plural.
 */
const earlier = { dir: dirOf('a'), receipt: null, backupDir: '/backups/a' };

// Each case is laid over a refusal with nothing completed. A done takeover still needs disabled to
// be true, or the sentence says that native memory could not be turned off. When projects were
// completed before the stop, the managed flag in the state decides between "was left ON" and
// "stays off".
test.each<[Partial<TakeoverResult>, RegExp]>([
  [{ status: 'done', disabled: true }, /^$/],
  [{ status: 'nothing-to-do' }, /^$/],
  [{ status: 'done' }, /could not be turned off — try again\.$/],
  [{ refusedDir: dirOf('b') }, /^Memory import stopped before b: .* couldn’t import .* is unchanged\.$/],
  [{ refusedDir: dirOf('b'), status: 'backup-failed' }, /save a backup.* unchanged — no file is touched/],
  [{ refusedDir: dirOf('b'), completed: [earlier] }, /1 earlier project is already .* was left ON/],
  [
    { refusedDir: dirOf('b'), completed: [earlier, earlier], state: memoryStateOf({ managed: true }) },
    /2 earlier projects are .* stays off/,
  ],
  [{ reason: 'not signed in' }, /^Sign in/],
  [{ reason: editionRefusals.takeover }, /isn't part of Vextal Feryl/],
  [{ reason: UNEXPLAINED }, /^Tarrowind couldn’t import/],
  [{ reason: memoryFailures.paused, refusedDir: dirOf('b') }, /before b: Private mode is on.* is unchanged\.$/],
])('the end of a takeover is told truly (%#)', (result, sentence) => {
  expect(
    takeoverProblem({ status: 'refused', completed: [], disabled: false, state: memoryStateOf(), ...result }),
  ).toMatch(sentence);
});
