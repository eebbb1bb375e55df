/** For many histories: `LEDGER_SEEDS=1-200 npx vitest run no-loss`. A failure tells its history step by step. */
import { ourShareOf } from '@tarrowind/shared/testing/share-of-run.ts';
import { test } from 'vitest';
import { liveHistory } from './testing/ledger/history.ts';

const [first = 1, last = first] = (process.env.LEDGER_SEEDS ?? '1-3').split('-').map(Number);
const seeds = ourShareOf(Array.from({ length: last - first + 1 }, (_, at) => first + at));

test.for(seeds)(
  'history %i of two computers loses nothing, tells no secret and comes to rest',
  async (seed, { annotate }) => {
    const doubled = await liveHistory(seed);
    if (doubled.length > 0) await annotate(`Each computer had a document of its own for ${doubled.join(', ')}.`);
  },
);
