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
  ['its cause', wrapped(wrapped(system('EACCES'))), appFailures.notPermitted],
  ['nothing, when nobody explains it', wrapped(new Error('network')), UNEXPLAINED],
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
  ['fatal: not a repository: /srv/network lock/shop', 'fatal: not a repository: ~'],
  ["fatal: '/srv/other lock/x' is busy", 'fatal: … is busy'],
  [`cannot read ${homedir()}/network/mcp.json: missing`, 'cannot read mcp.json: missing'],
  ['C:\\Users\\Ann\\catalog\\plugin.json is invalid', 'plugin.json is invalid'],
  ["unable to access 'https://example.com/x.git/': 503", "unable to access 'https://example.com/x.git/': 503"],
  ['error: network/lock: needs merge', 'error: … needs merge'],
])('%s loses its folders', (text, words) => {
  expect(programWords(text, ['/srv/network lock/shop'])).toBe(words);
});
