import { expect, it } from 'vitest';
import { countCodePoints, firstBytes, firstCodePoints } from './cut-text.ts';

it.each(['', 'plain', 'a😀é😀', '\ud83da\ude00\ud83d😀\ud83d'])(
  'counts and cuts %j as iterating over it does',
  (text) => {
    const codePoints = [...text];
    expect(countCodePoints(text)).toBe(codePoints.length);
    for (let count = 0; count <= codePoints.length + 1; count++) {
      expect(firstCodePoints(text, count)).toBe(codePoints.slice(0, count).join(''));
    }
  },
);

it('keeps the characters whole that it fits into bytes, and a broken one as it is', () => {
  expect([9, 6, 5, 0].map((limit) => firstBytes('ééé', limit))).toEqual(['ééé', 'ééé', 'éé', '']);
  expect([4, 5].map((limit) => firstBytes('a💡', limit))).toEqual(['a', 'a💡']);
  expect([3, 2].map((limit) => firstBytes('\ud83da', limit))).toEqual(['\ud83d', '']);
});
