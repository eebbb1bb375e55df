import { test } from 'vitest';
import { SMALL_REPOSITORIES } from './corpus.ts';
import { checkFacts } from './known-facts.ts';

for (const repository of SMALL_REPOSITORIES) {
  // Not yet: a scan does not follow the references of a tsconfig.
  const fails = repository.name.includes('tsconfig');
  test(`a scan tells what there is in ${repository.name}`, { fails }, () => checkFacts(repository));
}
