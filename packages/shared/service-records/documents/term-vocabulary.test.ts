/*
 * Checks that the lookups built from the vocabulary table agree with it, and pins the number of
 * forms and of terms per facet, so a change to the table has to be matched here.
 */
import { expect, test } from 'vitest';
import { TERM_VOCABULARY, VOCABULARY_FORM_TERMS, VOCABULARY_TERM_FACETS, VOCABULARY_TERMS } from './term-vocabulary.ts';

test('finds a term through its forms, and not through its key', () => {
  const found = ['sev-1', 'we decided', 'licence', 'planning'].map((form) => VOCABULARY_FORM_TERMS.get(form));
  expect(found).toEqual(['incident', 'decision', 'licensing', undefined]);
  expect(VOCABULARY_TERMS.has('planning')).toBe(true);
});

// A Map keeps one entry per key, so a form listed twice would leave its size below the length of
// the flattened list.
test('gives no form to two terms', () => {
  expect(TERM_VOCABULARY.flatMap(({ forms }) => forms)).toHaveLength(243);
  expect(VOCABULARY_FORM_TERMS.size).toBe(243);
});

test('puts every term in one facet', () => {
  const byFacet = Map.groupBy(VOCABULARY_TERMS, (term) => VOCABULARY_TERM_FACETS.get(term));
  const counts = Object.fromEntries([...byFacet].map(([facet, terms]) => [facet, terms.length]));
  expect(counts).toEqual({ process: 13, commercial: 13, people: 7, product: 9, operations: 14 });
});
