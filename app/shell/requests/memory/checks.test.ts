/*
 * Tries the request checks and the link check on plain values, with no shell or engine started.
 * The first table pairs faulty requests with the exact sentence each is refused with, the next
 * test shows what passes and what is dropped, and the last table changes a sound link in one
 * respect at a time.
 */
import { expect, test } from 'vitest';
import { FixedRefusal } from '../../gate/refusal.ts';
import * as checks from './checks.ts';
import { checkWebAppLink } from './web-app-link.ts';

/**
 * Mixes upper and lower case, so the cases that accept it also show that identifiers match in
 * either.
 */
const ID = 'A3C9D7E1-52b8-0f06-0d34-7e1b9c0a2f02';
/**
 * 64 lower-case hex digits, the one length and case the hash check takes.
 */
const HASH = 'ab'.repeat(32);
const SUGGESTION = { reason: 'source_drift', kind: 'memory', content_hash: HASH };
/**
 * The changes are spread last and win: `kind: undefined` replaces the sound kind and counts as a
 * missing one.
 */
const answer = (changes: object) => ({ action: 'resume', suggestion: { ...SUGGESTION, ...changes } });

// Several cases stand one past a limit, such as 513 characters against 512 or 101 keys against
// 100. The forgetting case with two faults, an odd kind and 51 items, pins the order too: the list
// is measured before the kind is looked at.
test.each<[string, (value: unknown) => unknown, unknown]>([
  ['Invalid request.', checks.requireKinds, []],
  ['Invalid plans.', checks.requireKinds, { plans: null }],
  ['Unknown host.', checks.requireHostInclusion, { host: 'cursor', included: true }],
  ['Invalid includeGlobal.', checks.requireHostInclusion, { host: 'codex', included: true, includeGlobal: 1 }],
  ['Invalid pick.', checks.requirePicks, { itemKey: 'a' }],
  ['Invalid item key.', checks.requirePicks, { itemKey: 'a'.repeat(513), pick: null }],
  ['Invalid item key.', checks.requirePicks, { itemKeys: [], pick: null }],
  ['Invalid item keys.', checks.requirePicks, { itemKeys: Array(101).fill('a'), pick: null }],
  ['Invalid title.', checks.requireNote, { title: 'a'.repeat(257), body: '' }],
  ['Invalid note.', checks.requireNote, { title: 'a' }],
  ['Invalid items.', checks.requireForgetting, { kind: 'odd', items: Array(51).fill(null) }],
  ['Invalid hash.', checks.requireForgetting, { items: [{ host: 'devin', item_key: 'a', content_hash: 'ab' }] }],
  ['Invalid reason.', checks.requireForgetting, { key: 'a', reason: 'burn' }],
  ['Invalid kind.', checks.requireResume, { kind: 'constructor', key: 'a' }],
  ['Invalid setting.', checks.requireConsent, undefined],
  ['Invalid suggestion.', checks.requireSuggestionAnswer, answer({ kind: undefined })],
  ['Invalid hash.', checks.requireSuggestionAnswer, answer({ content_hash: HASH.toUpperCase() })],
  ['Invalid suppression ids.', checks.requireSuggestionAnswer, answer({ suppression_ids: Array(21).fill(ID) })],
])('%s (case %#)', (sentence, check, request) => {
  // Given an error object, `toThrow` wants the whole message to match; a plain string would only
  // have to be contained in it.
  expect(() => check(request)).toThrow(new FixedRefusal(sentence));
});

test('keys made from any file name pass, and a suggestion loses what an answer does not need', () => {
  const item_key = 'claude:memory:~/für später..<1>.md';
  expect(checks.requirePicks({ itemKey: item_key, pick: 'exclude' }).itemKeys).toBe(item_key);
  const { suggestion } = checks.requireSuggestionAnswer(
    answer({ item_key, id: ID, key: null, excerpt: 'x', title: 7 }),
  );
  // `toStrictEqual` also fails on a key that is present but undefined, so the null `key` and the
  // unknown `excerpt` have to be gone altogether.
  expect(suggestion).toStrictEqual({ ...SUGGESTION, item_key, id: ID, title: '' });
});

test.each([
  [`https://site.example/app/${ID}/feryl`, true],
  [`http://localhost:3000/app/${ID}/feryl?tab=skills`, true],
  [`http://site.example/app/${ID}/feryl`, false],
  [`https://other.example/app/${ID}/feryl`, false],
  [`https://robin@site.example/app/${ID}/feryl`, false],
  [`https://site.example/app/${ID}/feryl#top`, false],
  [`https://site.example/app/${ID}/feryl?tab=plans&tab=plans`, false],
  [`https://site.example/app/${ID}/feryl?next=plans`, false],
  [`https://site.example/app/${ID}/feryl?tab=billing`, false],
  ['https://site.example/app/1234/feryl', false],
])('the link %s may be opened: %s', (link, allowed) => {
  // The list holds the site's plain http origin as well, so that link is refused for its protocol
  // and not for an unlisted origin.
  expect(checkWebAppLink(link, ['https://site.example', 'http://site.example', 'http://localhost:3000'])).toBe(allowed);
});
