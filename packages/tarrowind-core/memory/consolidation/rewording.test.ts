/*
 * Tests how well an earlier text is recognised when only its trace is left. The earlier text goes
 * through `traceOf` and `marksIn`, the later one is marked directly, and the shares of common
 * marks are held against `REWORDED` or against 1. Long texts exceed the number of marks that a
 * trace holds, so they test the estimate from the lowest marks.
 */
import { expect, test } from 'vitest';
import { marksIn, marksOf, passagesOf, REWORDED, shareKept, shareTaken, shareTold, traceOf } from './rewording.ts';

/**
 * The end is left out: `numbers(0, 3)` gives "word0 word1 word2". Ranges that overlap thus share a
 * known part: 0 to 3000 and 1000 to 4000 have 2000 of 3000 words in common.
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => `word${from + at}`).join(' ');

test.each([
  ['one word', true, 'Maria is pregnant since March', 'Maria is pregnant since April'],
  ['nearly all words', false, 'Maria is pregnant since March', 'The cart keeps its items since March'],
  [
    'a Russian word',
    true,
    'Платёжный сервис требует двойного подтверждения',
    'Платёжный сервис требует тройного согласия',
  ],
  ['all Russian words', false, 'Платёжный сервис требует двойного подтверждения', 'Тесты всегда запускаются без сети'],
  ['a Japanese word', true, 'マリアは三月から産休に入ります', 'マリアは四月から産休に入ります'],
  ['all but Japanese endings', false, 'マリアは三月から産休に入ります', 'テストはいつもネットなしで走ります'],
  [
    'all but the heading',
    false,
    '# Task Group: shop / bug fixes\nAnna leaves',
    '# Task Group: shop / bug fixes\nUse pnpm',
  ],
  ['a third of a long text', true, numbers(0, 3000), numbers(1000, 4000)],
  ['two thirds of a long text', false, numbers(0, 3000), numbers(2000, 5000)],
])('a text in which %s changed is the same one: %s', (_, isSame, earlier, later) => {
  const [before, after] = [marksIn(traceOf(earlier)), marksOf(later)];
  // Both directions must land on the same side of the limit, so neither text can pass merely by
  // containing the other.
  expect([shareKept(before, after) >= REWORDED, shareTaken(before, after) >= REWORDED]).toEqual([isSame, isSame]);
});

test('a trace holds no word of its text, and stays short', () => {
  expect(traceOf('Maria leaves')).toMatch(/^[0-9a-f]{8}$/);
  // 200 marks of four digits each, though the text has 3000 words.
  expect(traceOf(numbers(0, 3000))).toHaveLength(800);
});

test.each([
  [
    'its words side by side',
    true,
    'Maria leaves the company in March',
    'By the way: Maria leaves the company in March. Bob stays.',
  ],
  [
    'its words here and there',
    false,
    'Maria leaves the company in March',
    'In March Bob leaves. Maria stays in the company.',
  ],
  [
    'its words as a heading',
    true,
    'Maria leaves the company in March',
    '# Maria leaves the company in March\nBob stays.',
  ],
  [
    'its words around a heading',
    true,
    'Maria leaves the company in March',
    'Maria leaves the company\n## Dates\nin March',
  ],
  ['a long text', true, numbers(0, 3000), `Before. ${numbers(0, 3000)} After.`],
  ['Japanese', true, 'マリアは三月から産休に入ります', 'ところで、マリアは三月から産休に入ります。以上。'],
])('a longer text that has %s tells all of an earlier one: %s', (_, tellsAll, earlier, later) => {
  // Only the full share counts: one word missing from the best passage already makes it less than
  // 1.
  expect(shareTold(marksIn(traceOf(earlier)), passagesOf(later)) === 1).toBe(tellsAll);
});
