/*
 * Checks what the memory-sync models tell the user, from agents and limits to notes, plans and
 * skills. The tests build reports and views with shared helpers, change only the fields that
 * matter, and compare the finished labels, lines and actions. No screen is drawn and the time is
 * passed in, so the results don't depend on the clock. Most expected values are the exact words of
 * the interface, so a change of wording in a model has to be made here as well.
 */
import type { FerylSyncReport, MemorySyncHostRow, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { unusableIndex } from '@tarrowind/shared/failures/memory.ts';
import {
  hostRow,
  noteRow,
  PASS_AT,
  quotaOf,
  reportOf,
  suggestionOf,
} from '@tarrowind/shared/testing/memory-sync-reports.ts';
import { expect, test } from 'vitest';
import { capEntry, planItem, previewItem, previewOf, skillOf, viewOf } from '../testing/records.ts';
import { ferylHostRows, ferylPreviewModel } from './agents.ts';
import { ferylOverCapModel, ferylQuotaModel } from './limits.ts';
import { ferylNoteFormModel } from './note-form.ts';
import { ferylNoteRows, ferylSuppressionRows } from './notes.ts';
import { ferylPlansModel } from './plans.ts';
import { ferylAgentsMdModel, ferylSuggestionRows } from './questions.ts';
import { ferylSkillsModel } from './skills.ts';
import { ferylSyncModel } from './sync.ts';
import { ferylFormatBytes, ferylRelativeTime, ferylRowBadges } from './words.ts';

/**
 * The empty default lets a test pass the result of an optional chain; a missing row then fails as
 * an empty list instead of throwing.
 */
const labels = (things: { label: string }[] = []) => things.map(({ label }) => label);
/**
 * A view whose last report has just these fields changed.
 */
const after = (report: Partial<FerylSyncReport>) => viewOf({ lastReport: reportOf(report) });

test('sizes and ages are rounded before their unit is chosen', () => {
  // 10 * 1024 - 1 bytes are 9.999 KiB, which must read "10 KiB" and not "10.0 KiB". From 10 KiB on
  // there are no decimals: 16,900 bytes are about 16.5 KiB and become 17.
  const sizes = [1023, 1024, 9.9 * 1024, 10 * 1024 - 1, 16_900].map(ferylFormatBytes);
  expect(sizes).toEqual(['1023 B', '1 KiB', '9.9 KiB', '10 KiB', '17 KiB']);
  // The values lie just at the edges. 59.4 seconds round to 59 and are still "just now", while
  // 59.5 round to 60 and become a minute. In the same way 59.5 minutes become an hour, 23.5 hours
  // a day, and 36 hours, a day and a half, two days. An age of -5 stands for a time slightly ahead
  // of the clock.
  const ages = [-5, 59.4, 59.5, 59.5 * 60, 23.5 * 3600, 36 * 3600].map((seconds) =>
    ferylRelativeTime(PASS_AT, Date.parse(PASS_AT) + seconds * 1000),
  );
  expect(ages).toEqual(['just now', 'just now', '1 min ago', '1 h ago', '1 day ago', '2 days ago']);
  // A text that is no date gives "never" and not a broken age.
  expect(ferylRelativeTime('soon', 0)).toBe('never');
});

// "é" takes two bytes in UTF-8, so 8,192 of them are exactly 16 KiB and pass, with the line breaks
// around them trimmed away; one more letter is too much. The emoji takes four bytes, so 16,385 of
// them are 65,540 bytes, 4 over the 65,536 that a paid note may have. Counting characters would
// let both long texts through.
test.each([
  ['feryl', 'T', `\n${'é'.repeat(8192)}\n`, null],
  ['feryl', 'T', `${'é'.repeat(8192)}a`, 'A Feryl note is at most 16 KiB.'],
  ['paid', 'T', 'a'.repeat(65_536), null],
  ['paid', 'T', '😀'.repeat(16_385), 'A note is at most 64 KiB.'],
  ['feryl', 'T', '  ', 'Write the note.'],
  ['feryl', ' \n', 'text', 'Give the note a title.'],
  ['feryl', 'T'.repeat(257), 'text', 'A title is at most 256 characters.'],
] as const)('the note form counts bytes of the trimmed text, case %#', (mode, title, body, error) => {
  const form = ferylNoteFormModel({ mode, title, body });
  // Checks the error and the button together, so that a form can't show an error and still be
  // submitted, or refuse without a reason.
  expect([form.titleError ?? form.bodyError, form.canSubmit]).toEqual([error, error === null]);
});

test('a pass’s failures are told once each, in the app’s own words', () => {
  // The first failure comes twice, with another between, so dropping only neighbouring repeats
  // wouldn't be enough.
  const errors = [UNEXPLAINED, appFailures.outage, UNEXPLAINED];
  const view = after({ errors, dryRun: true, writes: { written: 0, noop: 2, failed: 1 } });
  // 300,000 milliseconds after the pass are the 5 minutes in the summary. toMatchObject ignores
  // fields that aren't named, but a list must have the same length, so a repeated error would
  // fail.
  expect(ferylSyncModel(view, Date.parse(PASS_AT) + 300_000)).toMatchObject({
    summary: { text: 'Last sync 5 min ago (preview only)', tone: 'warn' },
    writesLine: '0 saved · 2 unchanged · 1 failed',
    errors: ['Some memories couldn’t sync. Try Sync now again.', 'Check your internet connection, then try again.'],
  });
});

// The first case is the plain one, with nothing to pick. Each of the others adds a single reason:
// the reader's status, the flag beside another status, one skipped item, or a note held back for
// its quotes.
test.each<[string | null, Partial<MemorySyncHostRow>, MemorySyncRow['reason']?]>([
  [null, {}],
  ['claude', { reader_status: 'unscoped' }],
  ['claude', { reader_status: 'disabled_with_history', flags: ['unscoped'] }],
  ['claude', { items: { ...hostRow('claude').items, skipped: 1 } }],
  ['claude', {}, 'quotes_held_back'],
])(
  'Claude Code’s memories can be picked where that is left to the user: %s for %o %s',
  (previewHost, entry, reason) => {
    // The reason is spread in only when there is one, so the other cases keep the note as the
    // helper builds it.
    const notes = [noteRow('Team', { hosts: ['claude'], ...(reason && { reason }) })];
    const report = after({ hosts: [hostRow('claude', entry)], notes });
    // Claude Code comes first in the fixed order, hence row 0.
    expect(ferylHostRows(report, {})[0]?.previewHost).toBe(previewHost);
  },
);

// The first case sets both the used-up saves and the gate "none", so it passes only if the used-up
// saves are checked first. The last has no gate line, which the test turns into an empty text to
// match the empty pattern.
test.each([
  [{ writesExhausted: true, autoGate: 'none' }, 'feryl', 'danger', /^All 1,000 saves/],
  [{ autoGate: 'none' }, 'feryl', 'warn', /^Past 950/],
  [{ autoGate: 'new_only' }, 'feryl', 'warn', /^Past 800/],
  [{}, 'feryl', 'muted', /^At 800/],
  [{}, 'paid', 'muted', /^$/],
] as const)('usage names the strictest gate: %o, %s', (changes, mode, tone, line) => {
  // Skills are null here in order to see the dash beside three ordinary counts.
  const model = ferylQuotaModel(quotaOf({ ...changes, skills: null }), mode);
  expect([model.tone, model.gateLine ?? '']).toEqual([tone, expect.stringMatching(line)]);
  expect(model.line).toBe('Saves this month 40 / 1000 · Notes 12 / 50 · Plans 3 / 20 · Skills —');
});

test('the cap’s card tells too many notes from too many picks', () => {
  // Two notes fit under a cap of 2 and a third is left over. Each case below changes one field of
  // this.
  const overCap = { cap: 2, total: 3, fits: [capEntry('a'), capEntry('b')], overflow: [capEntry('c')] };
  const headline = (changes: object) =>
    ferylOverCapModel(reportOf({ overCap: { ...overCap, picked: 0, overPicked: false, ...changes } }))?.headline;
  // The second case leaves overPicked false, so the headline must come from 3 picks against a cap
  // of 2. In the third nothing overflows, the model is null, and the headline is undefined.
  expect([{}, { picked: 3 }, { overflow: [] }].map(headline)).toEqual([
    '2 notes fit; 1 more found — pick what matters',
    'Over cap: 3 picked, 2 fit',
    undefined,
  ]);
});

test('a row’s badges add up', () => {
  // The state and the reason of this note both speak of a limit, but only "Over the cap" may be
  // shown.
  const crowded = noteRow('a', { frozen: true, agents_disagree: true, state: 'quota_files', reason: 'over_cap' });
  expect(labels(ferylRowBadges(crowded))).toEqual(['Frozen · your edit', 'Agents disagree', 'Over the cap']);
  // Frozen as a state gives the same badge as the frozen flag above.
  expect(labels(ferylRowBadges(noteRow('a', { state: 'frozen' })))).toEqual(['Frozen · your edit']);
});

test('a question is asked once, from its first copy, and one of an unknown kind not at all', () => {
  // The excerpt is longer than what is shown, so this one record also checks the cut from 300 to
  // 280 characters.
  const first = suggestionOf('a', { excerpt: 'x'.repeat(300) });
  // The second "a" has another excerpt, which shows that the first copy is kept. The cast gets a
  // reason past the type check that the model doesn't know, and its row must be missing.
  const rows = ferylSuggestionRows([first, suggestionOf('a'), suggestionOf('b', { reason: 'later' as never })]);
  expect(rows).toMatchObject([{ suggestion: first, excerpt: 'x'.repeat(280), action: 'include_again' }]);
});

test('a forgotten text has one row, wherever it was forgotten, under the best name that is known', () => {
  // The id joins the hash and the item key, so records of the same text still differ in id. The
  // note key is left out entirely when there is none.
  const of = (content_hash: string, host: string, item_key: string, note_key?: string) => ({
    ...{ id: `${content_hash} ${item_key}`, project_id: 'p', host, item_key, content_hash, reason: 'stop_sharing' },
    ...(note_key && { note_key }),
  });
  // Five records of three texts. "titled" has a usable note key, "foreign" has only an untitled
  // one and must fall back to the path in its web key, and "bare" has nothing but its item key.
  const rows = ferylSuppressionRows([
    of('titled', 'claude', 'claude:memory:a/MEMORY.md#refunds', 'refund-rules-acad5498'),
    of('foreign', 'claude', 'claude:memory:a/b.md', 'untitled-acad5498'),
    of('titled', 'claude', 'web:memory:~/a/MEMORY.md', 'refund-rules-acad5498'),
    of('foreign', 'codex', 'web:memory:~/a/b.md', 'untitled-acad5498'),
    of('bare', 'devin', 'devin:memory:c'),
  ]);
  // Each row takes the id of the first record with its hash. "titled" was forgotten twice for
  // Claude Code, which is named once, while "foreign" names both of its agents.
  expect(rows).toEqual([
    { id: 'titled claude:memory:a/MEMORY.md#refunds', name: 'refund rules', line: 'Not shared · Claude Code' },
    { id: 'foreign claude:memory:a/b.md', name: '~/a/b.md', line: 'Not shared · Claude Code, Codex' },
    { id: 'bare devin:memory:c', name: 'devin:memory:c', line: 'Not shared · Devin Desktop' },
  ]);
});

test('the user’s choice about AGENTS.md counts before the default, and a paid plan has neither', () => {
  // A choice that was made leaves no default to tell, so defaultLabel is null.
  expect(ferylAgentsMdModel(viewOf({}, { agentsMd: false }))).toMatchObject({ checked: false, defaultLabel: null });
  expect(ferylAgentsMdModel(viewOf())).toMatchObject({ checked: true, defaultLabel: expect.any(String) });
  // Even a prompt that is still pending brings up no question on a paid plan.
  expect(ferylAgentsMdModel(viewOf({ mode: 'paid' }, { agentsMdPrompt: 'pending' }))).toBeNull();
});

test('all five agents have a row before any report', () => {
  const rows = ferylHostRows(viewOf({ lastReport: null }), {});
  const previewFirst = 'Not included — preview first';
  // Claude Code has nothing to pick without a report, so its line doesn't ask for a preview.
  // Cursor's line is empty, because it has no memories to include.
  expect(rows.map(({ line }) => line)).toEqual(['Not included', previewFirst, '', previewFirst, previewFirst]);
  // The last row is Windsurf, which is marked experimental without any report saying so.
  expect(labels(rows[4]?.badges)).toEqual(['Experimental · coming', 'Not reported yet', 'Memory not shared yet']);
});

test('a file that keeps memory from an agent is named', () => {
  const sentence = unusableIndex['not ours'].of({ file: 'vextal-shared-memory.mdc' });
  // The sentence comes from the same failure table that the app uses, so the test holds when its
  // wording changes.
  const delivery = { host: 'cursor', status: 'needs_attention', index: null, sentence } as const;
  const row = ferylHostRows(after({ hosts: [hostRow('cursor', { delivery })] }), {})[2];
  // The sentence must come last, after the general hint of the delivery status.
  expect(row?.hints.at(-1)).toBe(sentence);
});

test('Codex’s earlier groups are counted by the best source, and not told twice', () => {
  const notes = ['Codex memories are off — 2 earlier memory groups found.', 'Another note.'];
  // Codex is second in the fixed order. Each case keeps the status whose label carries the count.
  const codex = (entry: object, previews = {}) =>
    ferylHostRows(after({ hosts: [hostRow('codex', { status: 'disabled_with_history', ...entry })] }), previews)[1];
  // The sources are taken away one by one: first the preview and the notes, then the notes alone,
  // then neither, where the number of items found is used.
  const counted = [
    codex({ notes }, { codex: previewOf({ counts: { historyGroups: 1 } }) }),
    codex({ notes }),
    codex({}),
  ];
  expect(counted.map((row) => row?.badges[0]?.label.replace('Codex memories are off — ', ''))).toEqual([
    '1 earlier memory group found',
    '2 earlier memory groups found',
    '4 earlier memory groups found',
  ]);
  // The first note says the same as the badge apart from its full stop, so only the other note is
  // left.
  expect(counted[1]?.notes).toEqual(['Another note.']);
});

// The last case is both left out and reworded, and the likeness must be told first. Where a pick
// is set, "Clear pick" stands in the place of the action that made it.
test.each([
  [{}, false, 'Syncs once you include this agent', ['Include', 'Leave out']],
  [{}, true, 'Syncs', ['Include', 'Leave out']],
  [{ scope: 'suggested' }, true, 'Pick to include — not tied to this project', ['Include', 'Leave out']],
  [{ scope: 'unscoped', pick: 'include' }, true, 'Included', ['Clear pick', 'Leave out']],
  [{ pick: 'exclude' }, true, 'Left out', ['Include', 'Clear pick']],
  [{ pick: 'exclude', reworded: true }, true, 'Left out — much like a text you left out', ['Include', 'Clear pick']],
] as const)('a previewed item says whether it will sync: %o', (changes, included, state, actions) => {
  // The first badge tells the scope and the second the state, which is why the test reads index 1.
  const [item] = ferylPreviewModel(previewOf({ included, items: [previewItem('a', changes)] }), null).items;
  expect([item?.badges[1]?.label, labels(item?.actions)]).toEqual([state, actions]);
});

// "Waiting to sync" is dropped only for an included agent. Other statuses and the experimental
// badge stay, and an agent that isn't included still shows that it waits.
test.each([
  [{ included: true }, []],
  [{ included: true, experimental: true }, ['Experimental']],
  [{ included: true, status: 'no_memories_yet' }, ['No memories yet']],
  [{ included: false }, ['Waiting to sync']],
] as const)('a preview says nothing against its agent’s row, which tells what is synced: %o', (changes, badges) => {
  expect(labels(ferylPreviewModel(previewOf(changes), null).badges)).toEqual(badges);
});

test('plan files are grouped in a fixed order, and "Include again" suits where a plan lies', () => {
  // The excluded plans come first here but must end up in the last group, so the order can't come
  // from the input.
  const items = [
    planItem('ours', { pick: 'excluded' }),
    planItem('foreign', { pick: 'excluded', scope: 'unscoped' }),
    planItem('picked', { scope: 'suggested' }),
    planItem('found'),
  ];
  const list = { plans: [], items, suggestions: [] };
  const { groups } = ferylPlansModel(list, viewOf());
  // In the excluded group, the plan of this project only needs its pick cleared, which is null.
  // The unscoped one wouldn't come back that way and needs a real "include".
  expect(groups.map(({ id, rows }) => [id, ...rows.flatMap((row) => row.actions.map(({ pick }) => pick))])).toEqual([
    ['found', 'exclude'],
    ['included', 'exclude'],
    ['excluded', null, 'include'],
  ]);
  // With plans turned off, the same items give no groups, and no line about an empty list either.
  expect(ferylPlansModel(list, viewOf({}, { plansEnabled: false }))).toMatchObject({ groups: [], emptyLine: null });
});

// All three notes are archived, and only the reason differs. It decides the third action alone;
// the other three stay the same.
test.each<[string, Partial<MemorySyncRow>, string]>([
  ['the user archived', { reason: 'archived_in_vextal' }, 'Include again'],
  ['was left out', { reason: 'left_out' }, 'Archive'],
  ['became part of another', { reason: 'merged' }, 'Archive'],
])('a note that %s offers what suits it', (_, changes, action) => {
  const [row] = ferylNoteRows([noteRow('a', { state: 'archived', ...changes })]);
  expect(labels(row?.actions)).toEqual(['Forget', 'Stop sharing', action, 'Delete']);
});

test('a skill can be included that waits or was left out, with all its copies', () => {
  // Two copies, so that including by the first key alone would fail.
  const copies = ['a', 'b'].map((item_key) => ({ item_key, displayPath: item_key, locationId: item_key }));
  // All three skills are excluded, but the last has no reason. It offers nothing to include, so
  // toInclude is null and not an empty list.
  const skills = (['quotes_held_back', 'left_out', undefined] as const).map((reason) =>
    skillOf('release', { copies, state: 'excluded', ...(reason && { reason }) }),
  );
  const { skills: rows } = ferylSkillsModel({ skills, locations: [] }, viewOf());
  expect(rows.map(({ toInclude }) => toInclude)).toEqual([['a', 'b'], ['a', 'b'], null]);
});

test('a skill says who reads it and what lies beside it', () => {
  // One resource has a hash, which is cut to 12 characters in the line, and the other has none and
  // must say so.
  const resources = [
    { name: 'run.sh', size: 2048, sha256: 'f'.repeat(64) },
    { name: 'huge.bin', size: 10, sha256: null },
  ];
  // The skill is both invalid and frozen, yet the list of badges must hold just the one about its
  // SKILL.md.
  const skill = skillOf('notes', { resources, valid: false, state: 'frozen' });
  expect(ferylSkillsModel({ skills: [skill], locations: [] }, viewOf()).skills).toMatchObject([
    {
      availableLine: 'Works in Claude Code, Cursor; not in Codex',
      badges: [{ label: 'Invalid SKILL.md' }],
      resources: ['run.sh · 2 KiB · sha256 ffffffffffff…', 'huge.bin · 10 B · not hashed'],
    },
  ]);
});
