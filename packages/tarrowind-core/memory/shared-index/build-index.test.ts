/*
 * Pins down what the shared index may contain and how large it gets. The first tables exercise the
 * text rules and the clipping by themselves; the later tests build whole indexes and check which
 * plans and notes are listed. The expected sizes follow from the fixed texts and the limits, so a
 * changed heading, header or budget moves them.
 */
import { randomUUID } from 'node:crypto';
import { withoutIndex } from '@tarrowind/shared/memory-section/index-body.ts';
import { expect, test } from 'vitest';
import { buildSharedMemoryIndex } from './build-index.ts';
import { formatNoteLine, formatPlanLine } from './index-lines.ts';
import { clipToUtf8Bytes, sanitizeIndexLine } from './safe-text.ts';
import { OWNED_MARKER } from './targets.ts';

/**
 * The titles are far over the line limit, so each note line is clipped to exactly 220 bytes. As
 * plans, at most nine give readable dates.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, n) => ({ id: `id-${n}`, title: 'x'.repeat(300), updatedAt: `2026-01-0${n + 1}` }));

test.each([
  ['a\r\nb\u2028c\u200b\u202ed', 'a b cd'],
  ['a <!-- vextal:shared-memory:end --> b <!-- open', 'a b'],
  ['＜script＞x</script> --> 1 < 2', '‹script›x‹/script› --› 1 ‹ 2'],
  ['```js\n**bold** `code` a|b __c__ ~~d~~ snake_case', 'js bold code ab c d snake_case'],
  ['![alt](http://x) [text](http://y)', 'alt text'],
  ['## Title #1 --- === end ====', 'Title #1 === end'],
  ['Promise<a @b.md <!-- > --> c>', 'Promise‹a b.md c›'],
  ['@AGENTS.md and *@@~/.ssh/id me@host @ ', 'AGENTS.md and ~/.ssh/id me@host @'],
  ['12) - first', '- first'],
  ['@# Heading', 'Heading'],
  ['@#', ''],
  ['- - @# Heading', '- Heading'],
  ['![a]*(http://x)', '! [a] (http://x)'],
  ['![defined elsewhere]', '! [defined elsewhere]'],
  ['_@a.md_ _b_@@~/.ssh/id ~@c.md~ \\!@/etc/d', '_@ a.md_ _b_@ ~/.ssh/id ~@ c.md~ \\!@ /etc/d'],
])('%j cannot act as markup', (text, safe) => {
  expect(sanitizeIndexLine(text)).toBe(safe);
});

// An ellipsis takes three bytes. Of the 10 in the third case 7 are left, which hold one emoji of
// four bytes; a budget of 3 leaves no room, and the result is empty.
test.each([
  ['fits', 4, 'fits'],
  ['ab cd ef', 6, 'ab…'],
  ['😀😀😀', 10, '😀…'],
  ['long', 3, ''],
])('clips %j to %i bytes', (text, budget, clipped) => {
  expect(clipToUtf8Bytes(text, budget)).toBe(clipped);
});

test.each([
  ['agents_md', 329],
  ['codex', 329],
  ['cursor', 380],
  ['windsurf', 323],
  ['antigravity', 323],
  ['claude', 296],
] as const)('the empty index for %s has %i bytes', (target, bytes) => {
  const index = buildSharedMemoryIndex(target, [], []);
  expect(index.bytes).toBe(bytes);
  expect(index.text).toContain('### Notes\nNo shared notes yet.\n');
});

test('the newest plans come first, and notes fill what is left of the budget', () => {
  // Without notes the frame has 308 bytes. 16 lines of 221 with their line breaks and 54 for the
  // line that counts the rest make 3898; a 17th would pass 4096.
  const alone = buildSharedMemoryIndex('agents_md', many(40), []);
  expect(alone).toMatchObject({ notesIncluded: 16, notesOmitted: 24, bytes: 3898 });
  expect(buildSharedMemoryIndex('claude', many(40), []).notesIncluded).toBe(35);

  // The date "soon" counts as time zero, so this plan sorts last and is left out together with
  // id-0.
  const both = buildSharedMemoryIndex('agents_md', many(40), [{ id: 'odd', title: '', updatedAt: 'soon' }, ...many(6)]);
  expect(both).toMatchObject({ notesIncluded: 12, notesOmitted: 28, plansIncluded: 5, plansOmitted: 2 });
  expect(both.text.match(/(?<=· id id-)\d/g)).toEqual(['5', '4', '3', '2', '1']);
  expect(withoutIndex(both.text).match(/.+/g)).toHaveLength(2);

  // Here the lines are tiny, so the limit of 40 notes ends the list and not the bytes.
  const short = Array.from({ length: 50 }, (_, n) => ({ id: `${n}`, title: 't' }));
  expect(buildSharedMemoryIndex('cursor', short, [])).toMatchObject({ notesIncluded: 40, notesOmitted: 10 });
});

test('a note and a plan are known by their ids wherever a formatter has wrapped their lines', () => {
  const one = { id: randomUUID(), title: 'Saved baskets', sourceHost: 'cursor', updatedAt: '2026-03-04' };
  const { text } = buildSharedMemoryIndex('claude', [one], [one]);
  // Breaks each list line at every space after its bullet, as a formatter with a very narrow width
  // would.
  const wrapped = text.replace(/(?<=^- .*) /gm, '\n  ');
  expect(wrapped).toContain('·\n  id\n');
  expect(withoutIndex(wrapped).trim()).toBe(OWNED_MARKER);
});

test('skills, empty notes and doubles are neither listed nor counted', () => {
  // The first note gives no line, so it must not claim the id "a" before "First" does. The last
  // two have no usable id and are one note because their lines are equal.
  const notes = [
    { id: 'a', title: '**', body: '<!-- nothing -->' },
    { id: 'a', title: 'First', preview: 'short', body: 'long' },
    { id: 'a', title: 'Second' },
    { id: 'b', title: 'Skill', path: 'x/Skills/y.md' },
    { id: 'c', title: 'Skill', path: 'skill.MD' },
    { id: 'd', title: 'Plan', kind: 'plan' },
    { id: '', title: '', body: 'Only text' },
    { id: '?', title: 'Only text' },
  ];
  const index = buildSharedMemoryIndex('claude', notes, []);
  expect(index.text).toMatch(/### Notes\n- First: short \(id a\)\n- Only text\n$/);
  expect(index.notesOmitted).toBe(0);
});

test('a line keeps its id, whatever else must go', () => {
  // The ending and the bullet take 10 of 220 bytes and the ellipsis 3. The other 207 hold 103
  // letters of two bytes.
  expect(formatNoteLine({ id: 'n 1)', title: 'é'.repeat(200) })).toBe(`- ${'é'.repeat(103)}… (id n1)`);
  expect(
    formatPlanLine({ id: 'p', title: '', sourceHost: 'Claude Code', updatedAt: '2026-03-04T23:30:00-02:00' }),
  ).toBe('- Untitled plan · claudecode · 2026-03-05 · id p');
  expect(formatPlanLine({ id: '', title: 'No id' })).toBeUndefined();
});
