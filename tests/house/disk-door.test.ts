/*
 * Keeps changes to the disk within a few named files, judging each product file by what it imports
 * from Node's file system modules. `waysToWrite` drops the names that only read and reports the
 * others. Only `open` is judged by its calls, which `opensOnlyToRead` collects from the parsed
 * file. The table at the end puts short snippets through the same functions.
 */
import { Visitor } from 'vite';
import { expect, test } from 'vitest';
import { importsOf, parse, readProductSources } from './testing/sources.ts';

/** The files that may change or watch the disk by themselves, and why. All others go through them. */
const MAY_WRITE = {
  'packages/shared/files/disk.ts': 'It is the door.',
  'packages/shared/logging/logger.ts': 'The log is of no lasting worth, and last words are written synchronously.',
  'packages/shared/files/watch.ts': 'It only watches, and knows how each system tells that a folder was lost.',
};

const FILE_SYSTEM = /^(node:)?fs(\/promises)?$/;
/** What is known to change nothing. Any other name counts as writing, and so does taking the module whole. */
const READING =
  /^((access|close|exists|f?stat|glob|lstat|opendir|read|readdir|readFile|readlink|realpath|statfs)(Sync)?|constants|createReadStream|openAsBlob)$/;
/**
 * These names are not in `READING`, because their flags decide whether they write.
 */
const OPENING = /^open(Sync)?$/;

/**
 * Gives the exported names, whatever the file calls them: `writeFile as save` yields `writeFile`.
 * A re-exported `openSync` has no local name whose calls could be looked at, so it counts as
 * writing.
 */
function waysToWrite(path: string, text: string): string[] {
  return importsOf(path, text)
    .filter(({ target, typeOnly }) => FILE_SYSTEM.test(target) && !typeOnly)
    .flatMap(({ names }) => names)
    .filter(({ exported }) => !READING.test(exported))
    .filter(({ exported, local }) => !(OPENING.test(exported) && local && opensOnlyToRead(path, text, local)))
    .map(({ exported }) => exported);
}

/** Whether every call of the file's `open` plainly asks for reading, in place or through a constant. */
function opensOnlyToRead(path: string, text: string, open: string): boolean {
  const constants = new Map<string, string>();
  const flagsOfCalls: string[] = [];
  // One pass gathers both the constants and the calls, and the flags are judged only afterwards.
  // So a constant may also stand below the call that uses it.
  new Visitor({
    VariableDeclarator({ id, init }) {
      // The slice relies on offsets that count as JavaScript strings do. The rows with `é` would
      // fail if they counted bytes.
      if (id.type === 'Identifier' && init) constants.set(id.name, text.slice(init.start, init.end));
    },
    CallExpression({ callee, arguments: [, flags] }) {
      if (callee.type !== 'Identifier' || callee.name !== open) return;
      // Node opens for reading when no flags are given, so `open(a)` is noted as `'r'`.
      flagsOfCalls.push(flags ? text.slice(flags.start, flags.end) : "'r'");
    },
  }).visit(parse(path, text));
  // `every` is true of an empty list, so without the check of the length an `open` that is only
  // passed on would count as reading. Flags that are no known constant, such as a parameter, are
  // judged by their own text and fail.
  return flagsOfCalls.length > 0 && flagsOfCalls.every((flags) => isReadOnly(constants.get(flags) ?? flags));
}

function isReadOnly(flags: string): boolean {
  // `c.O_RDONLY | c.O_CREAT` names reading but also creates, so the second test turns it down. A
  // spelling that is not recognised counts as writing.
  return flags === "'r'" || (flags.includes('O_RDONLY') && !/O_(WRONLY|RDWR|CREAT|TRUNC|APPEND)/.test(flags));
}

test('only the door and its named exceptions change or watch the disk', () => {
  const writers = Object.entries(readProductSources())
    .filter(([path]) => /^(app|packages)\//.test(path))
    .map(([path, text]) => ({ path, ways: waysToWrite(path, text) }))
    .filter(({ ways }) => ways.length > 0);
  expect(writers.filter(({ path }) => !(path in MAY_WRITE))).toEqual([]);
  expect(writers.map(({ path }) => path).sort(), 'an exception is no longer needed').toEqual(
    Object.keys(MAY_WRITE).sort(),
  );
});

test.each([
  ["import { readFile, writeFile as save } from 'node:fs/promises'", ['writeFile']],
  ["import fs, { promises } from 'fs'", ['*', 'promises']],
  ["const { rm } = await import('node:fs/promises')", ['*']],
  ["export { rmSync, openSync } from 'node:fs'", ['rmSync', 'openSync']],
  ["import { open as o } from 'node:fs/promises'; /* é… */ o(a, 'r'); o(a, 'r+')", ['open']],
  ["import { open } from 'node:fs/promises'; const F = c.O_RDONLY | c.O_CREAT; open(a, F)", ['open']],
  ["import { open } from 'node:fs/promises'; export const f = (flags) => open(a, flags)", ['open']],
  ["import { open } from 'node:fs/promises'; /* é… */ const F = c.O_RDONLY; open(a); open(a, 'r'); open(a, F)", []],
  ["import { type WriteStream, statSync } from 'node:fs'; import type * as fs from 'node:fs'", []],
])('`%s` can write by %j', (text, ways) => {
  expect(waysToWrite('a.ts', text)).toEqual(ways);
});
