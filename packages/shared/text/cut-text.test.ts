import { expect, it } from 'vitest';
import { countCodePoints, firstCodePoints } from './cut-text.ts';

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
