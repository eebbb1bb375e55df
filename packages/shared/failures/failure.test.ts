import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { appFailures, UNEXPLAINED } from './app.ts';
import { Failure, sentenceOf } from './failure.ts';
import { programWords } from './program-words.ts';
import { template } from './sentence.ts';

const system = (code: string) => Object.assign(new Error(`${code}: /home/lock`), { code });
const wrapped = (cause: unknown) => new Failure(UNEXPLAINED, 'all busy', { cause });

test.each([
  ['its own sentence', new Failure(appFailures.outage, 'EACCES /home/lock'), appFailures.outage],
  ['the system’s code', system('ENOSPC'), appFailures.diskFull],
  ['what has become of its parts', system('ERR_MODULE_NOT_FOUND'), appFailures.replaced],
  ['its cause', wrapped(wrapped(system('EACCES'))), appFailures.notPermitted],
  ['nothing, when nobody explains it', wrapped(new Error('network')), undefined],
  ['nothing, when a file is missing, which may be any', system('ENOENT'), undefined],
  ['nothing, when its code is a foreign word', system('constructor'), undefined],
  ['nothing, when it is no failure', { message: 'network', code: 'ENOSPC' }, undefined],
])('a failure is told by %s', (_what, failure, sentence) => {
  expect(sentenceOf(failure)).toBe(sentence);
});

test('a sentence with places in it is known again, and no other text is', () => {
  const wait = template('Wait {minutes} min. (or less)', { minutes: '\\d|soon' });
  const pattern = new RegExp(`^${wait.source}$`);
  expect(wait.of({ minutes: 5 })).toBe('Wait 5 min. (or less)');
  expect(
    ['Wait 5 min. (or less)', 'Wait soon min. (or less)', 'Wait 55 min. (or less)', 'Wait 5 min! (or less)'].map(
      (text) => pattern.test(text),
    ),
  ).toEqual([true, true, false, false]);
});

test.each([
  // Git
  ['fatal: not a git repository: /srv/network lock/shop', 'fatal: not a git repository: ~'],
  ["fatal: cannot change to '/srv/other lock/x': No such file", 'fatal: cannot change to …: No such file'],
  [
    "Unable to create '/srv/network lock/shop/.git/index.lock': File exists.",
    'Unable to create index.lock: File exists.',
  ],
  ["unable to access 'https://example.com/x.git/': 503", "unable to access 'https://example.com/x.git/': 503"],
  ['error: network/lock: needs merge', 'error: … needs merge'],
  ['fatal: C:/Users/Ann Lee/Shop/network is locked', 'fatal: … is locked'],
  // Claude Code
  [`Invalid JSON in ${homedir()}/my network/mcp.json: Expected '}'`, "Invalid JSON in mcp.json: Expected '}'"],
  ['Source path does not exist: /srv/the network lock/gone', 'Source path does not exist: …'],
  ["Couldn't read '/srv/a network/b', isn't a folder", "Couldn't read …, isn't a folder"],
  // Codex
  ['CODEX_HOME points to "/srv/my network", but it is gone', 'CODEX_HOME points to …, but it is gone'],
  ['/srv/my network/x/config.toml:1:5: unclosed table', 'config.toml:1:5: unclosed table'],
  // The system's own
  ['gio: file:///srv/network%20lock: Error trashing file /srv/the lock: No', 'gio: … Error trashing file …: No'],
  ['C:\\Users\\Ann\\catalog\\plugin.json is invalid', 'plugin.json is invalid'],
  ['rename "c:\\\\users\\\\ann lee\\\\shop\\\\the lock"', 'rename …'],
])('%s loses its folders', (text, words) => {
  expect(programWords(text, ['/srv/network lock/shop', 'C:\\Users\\Ann Lee\\Shop'])).toBe(words);
});

test('a very long line is read in no time', () => {
  for (const piece of ['/a b', '"a/', "'", 'a/', 'x', '\\ ']) programWords(piece.repeat(300_000));
}, 60_000);
