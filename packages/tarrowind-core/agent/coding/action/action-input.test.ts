/*
 * Gives parseCodingAction inputs that must come back equal, and inputs that it must refuse with a
 * given sentence. The refused ones follow the parser's own order of checks: action, fields, path,
 * content, search, then the command's bounds and entry files. Each is meant to pass the earlier
 * checks and fail at the one it names.
 */
import { expect, test } from 'vitest';
import { parseCodingAction } from './action-input.ts';

const command = (args: unknown[], files: unknown[] = []) => ({ action: 'command', args, files });

// An é takes two bytes in UTF-8, so 8000 of them fill the 16,000 bytes of a file exactly, and the
// 8001 further down are too many. A name like [id]/a.test.js passes here as a script, but is
// refused after --test.
test.each([
  command(['--test', 'a.test.js', 'b.test.js'], ['a.test.js', 'b.test.js']),
  command(['--check', 'a.js'], ['a.js']),
  command(['a.js', '--anything', '../x'], ['a.js', 'data.json']),
  command(['--test', '(shop)/a+b.test.js'], ['(shop)/a+b.test.js']),
  command(['[id]/a.test.js'], ['[id]/a.test.js']),
  command(['-e', 'code']),
  command(['--version']),
  { action: 'search' },
  { action: 'edit', path: 'a', expectedHash: null, content: 'é'.repeat(8000) },
])('takes input %#', (input) => {
  expect(parseCodingAction(input)).toEqual(input);
});

// The name constructor would be found on a plain object, so it checks that actions are looked up
// among the listed ones only. toThrow looks for its string anywhere in the message, so a telling
// part of the sentence is enough.
test.each([
  [[], 'Invalid coding action.'],
  [{ action: 'constructor' }, 'Invalid coding action.'],
  [{ action: 'prepare', path: 'a' }, 'Invalid coding action. For "prepare", send only these fields: action.'],
  [{ action: 'search', path: 'a', text: 'b' }, 'send only these fields: action, glob, text.'],
  [{ action: 'read' }, 'Choose a visible project file'],
  [{ action: 'edit', path: 'a', content: '' }, 'Use bounded text'],
  [{ action: 'edit', path: 'a', expectedHash: null, content: 'é'.repeat(8001) }, 'Use bounded text'],
  [{ action: 'search', glob: '../*' }, 'Invalid search.'],
  [{ action: 'search', text: 1 }, 'Invalid search.'],
  [command(['-e', 'a\0']), 'Use bounded exact command'],
  [command(['-e', 'x'.repeat(16_000)]), 'Use bounded exact command'],
  [command(['a.js'], ['a.js', 'a.js']), 'Use bounded exact command'],
  [command([]), 'Choose the exact reviewed'],
  [command(['--test']), 'Choose the exact reviewed'],
  [command(['--check', 'a.js', 'b.js'], ['a.js', 'b.js']), 'Choose the exact reviewed'],
  [command(['-e', 'code', 'more']), 'Include each Node entry file'],
  [command(['--test', 'a.js', 'b.js'], ['a.js']), 'Include each Node entry file'],
  [command(['--import=x.js'], ['--import=x.js']), 'Include each Node entry file'],
  [command(['inspect', 'unlisted.js'], ['inspect']), 'Include each Node entry file'],
  [command(['--test', '*.js'], ['*.js']), 'as a pattern'],
  [command(['--test', '[id]/a.test.js'], ['[id]/a.test.js']), 'as a pattern'],
  [command(['--test', '{..,a}/b.js'], ['{..,a}/b.js']), 'as a pattern'],
  [command(['--test', '!(a).js'], ['!(a).js']), 'as a pattern'],
])('refuses input %#', (input, sentence) => {
  expect(() => parseCodingAction(input)).toThrow(sentence);
});
