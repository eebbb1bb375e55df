/*
 * Loads each module of this folder and checks that the catalogue knows its fixed sentences, so a
 * table that was not added there is noticed.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { UNEXPLAINED } from './app.ts';
import { fixedSentences } from './catalogue.ts';

/** A table is frozen; some lie in a record by agent. */
function sentencesIn(value: unknown): unknown[] {
  // Templates are told by their `source` and left out, since their texts vary.
  if (typeof value !== 'object' || !value || 'source' in value) return [];
  return Object.isFrozen(value) ? Object.values(value) : Object.values(value).flatMap(sentencesIn);
}

test('the windows know the sentences of each table beside it', async () => {
  const files = readdirSync(import.meta.dirname).filter((name) => !name.endsWith('.test.ts'));
  const modules = await Promise.all(files.map((name) => import(`./${name}`)));
  const written = modules.flatMap((module) => Object.values(module).flatMap(sentencesIn));
  // Guards against an empty search, with which the next check would pass without testing anything.
  expect(written.length).toBeGreaterThan(200);
  expect(written.filter((sentence) => !fixedSentences.has(String(sentence)) && sentence !== UNEXPLAINED)).toEqual([]);
});
