/*
 * Plays a model that repairs a wrong operator and runs the test, each step building on the result
 * of the one before. The script starts afresh for every request and is fed the earlier results, so
 * it may depend on nothing else.
 */
import { codingAction, type Script, scripted } from './scripted.ts';

/** What the repository must have committed for this play. */
export const FILES_TO_FIX = {
  'sum.js': 'exports.sum = (a, b) => a - b;\n',
  'sum.test.js': [
    "const assert = require('node:assert');",
    "const { test } = require('node:test');",
    "const { sum } = require('./sum.js');",
    "test('adds', () => assert.equal(sum(2, 3), 5));",
    '',
  ].join('\n'),
};

/** Five turns: prepare, read, edit, run the test, say how it went. */
export const fixesAFile = scripted(function* (): Script {
  const path = 'sum.js';
  yield {
    text: 'I prepare a folder first.',
    thinking: 'A separate copy is needed.',
    ...codingAction({ action: 'prepare' }),
  };
  const { content, sha256 } = yield codingAction({ action: 'read', path });
  if (typeof content !== 'string') return { text: `I could not read ${path}.` };
  // The hash from the read goes back with the edit, which ties the new content to the version it
  // was made from.
  yield codingAction({ action: 'edit', path, expectedHash: sha256, content: content.replace('a - b', 'a + b') });
  const files = Object.keys(FILES_TO_FIX);
  const { exitCode } = yield codingAction({ action: 'command', args: ['--test', 'sum.test.js'], files });
  return { text: exitCode === 0 ? 'Fixed; the test passes.' : 'The test still fails.' };
});
