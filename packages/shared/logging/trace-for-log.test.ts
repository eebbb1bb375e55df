import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { codedError, nativeStatusError } from '../agent/errors.ts';
import { type Refusal, refusal } from '../refusal.ts';
import { traceForLog } from './trace-for-log.ts';

const SECRET = 'Pay ann\n    at secret (/srv/secret.ts:1:2)';
const refused: Refusal = refusal(() => new Error('The one sentence.'));

const failing = {
  needs: () => refused.need(false),
  reads: () => refused.read(z.literal(1), 2),
  refuses: () => Promise.reject(refused.error()),
  parses: () => z.strictObject({}).parse({ [SECRET]: SECRET }),
  opens: () => readFile(SECRET),
  quotes: () => Promise.reject(new Error(SECRET)),
  wraps: () => Promise.reject(codedError('OUTER', SECRET, { cause: nativeStatusError(503) })),
  rewords() {
    const error = new Error(SECRET);
    expect(error.stack).toContain(SECRET);
    throw Object.assign(error, { message: 'Changed.' });
  },
  throws: () => Promise.reject(SECRET),
};

test.each([
  ['needs', 'Error in need < needs'],
  ['reads', 'Error in read < reads'],
  ['refuses', 'Error in error < refuses'],
  ['parses', 'ZodError in parses'],
  ['opens', 'ENOENT'],
  ['quotes', 'Error in quotes'],
  ['wraps', 'OUTER, 503 in nativeStatusError < wraps'],
  ['rewords', 'Error'],
  ['throws', 'no error'],
] as const)('what %s is traced as "%s", without its text', async (name, trace) => {
  const failure = await (async () => await failing[name]())().catch((thrown: unknown) => thrown);
  expect(traceForLog(failure)).toBe(trace);
});
