/*
 * Registers one test per small repository, which scans it and compares the outcome with its listed
 * facts.
 */
import { test } from 'vitest';
import { SMALL_REPOSITORIES } from './corpus.ts';
import { checkFacts } from './known-facts.ts';

for (const repository of SMALL_REPOSITORIES) {
  test(`a scan tells what there is in ${repository.name}`, () => checkFacts(repository));
}
