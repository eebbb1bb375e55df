/*
 * Checks that `readResearchSources` drops incomplete entries, looks no further than its limit, and
 * answers malformed metadata with an empty list.
 */
import { expect, it } from 'vitest';
import { readResearchSources } from './research-sources.ts';

it('keeps the complete entries among the first hundred', () => {
  const entry = { source: 'web', id: '1', revision: 'r' };
  // Of these 150 entries the first 100 are examined; `null` and the empty revision fall out, which
  // leaves 98.
  const sources = [
    null,
    { ...entry, revision: '' },
    { ...entry, url: '', scope: 's', more: 1 },
    ...Array(147).fill(entry),
  ];
  const read = readResearchSources({ research_sources: { sources } });
  expect(read).toHaveLength(98);
  // Strict equality also proves that the empty `url` leaves no key behind.
  expect(read[0]).toStrictEqual({ ...entry, title: '', scope: 's' });
});

it.each([undefined, { research_sources: [] }, { research_sources: { sources: 'x' } }])('finds none in %j', (metadata) =>
  expect(readResearchSources(metadata)).toEqual([]),
);
