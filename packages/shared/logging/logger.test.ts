/*
 * Exercises the log through real files: queued lines go through a serial queue and need
 * `settled()` before they are read, while `fatal` writes at once. The clock is fixed wherever
 * whole lines are compared.
 */
import { mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { userConfigPath } from '../files/user-config.ts';
import { readFiles, writeFiles } from '../testing/folder-contents.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createLogger } from './logger.ts';

const NOW = '2026-01-05T09:12:44.031Z';

test('writes lines in order, last words at once, for the owner only', async () => {
  vi.setSystemTime(NOW);
  const log = createLogger();
  log.debug('one');
  log.info('two\n  lines');
  log.error('three');
  log.fatal('last words');
  // Nothing has been awaited yet, so the three queued lines are still missing and the last one
  // logged stands first.
  expect(readFileSync(userConfigPath('logs/tarrowind.log'), 'utf8')).toBe(`${NOW} fatal last words\n`);
  await log.settled();
  expect(readFileSync(log.file, 'utf8')).toBe(
    `${NOW} fatal last words\n${NOW} debug one\n${NOW} info  two\n  lines\n${NOW} error three\n`,
  );
  // The folder mode applies to each folder made on the way, so the configuration directory above
  // `logs` is closed too.
  expect([userConfigPath(), log.file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
});

test('rotates once the file has passed 5 MiB, and keeps three older files', async () => {
  vi.setSystemTime(NOW);
  const directory = temporaryFolder();
  // Exactly 5 MiB is not above the limit, so `passes` still joins the old file. The next line
  // finds it too large and rotates first; `2` then overwrites `3`.
  writeFiles(directory, { 'a.log': ' '.repeat(5_242_880), 'a.log.1': '1', 'a.log.2': '2', 'a.log.3': '3' });
  const log = createLogger({ directory, name: 'a' });
  for (const message of ['passes', 'rotates', 'follows']) log.warn(message);
  await log.settled();
  const files = readFiles(directory);
  expect({ ...files, 'a.log.1': files['a.log.1']?.trimStart() }).toEqual({
    'a.log': `${NOW} warn  rotates\n${NOW} warn  follows\n`,
    'a.log.1': `${NOW} warn  passes\n`,
    'a.log.2': '1',
    'a.log.3': '2',
  });
});

test('drops lines that cannot be written and goes on', async () => {
  const log = createLogger();
  // A folder in the file's place makes both the queued and the immediate write fail, and neither
  // failure may reach the caller or stop the queue.
  mkdirSync(log.file);
  log.info('lost');
  log.fatal('lost too');
  await log.settled();
  rmSync(log.file, { recursive: true });
  log.info('kept');
  await log.settled();
  expect(readFileSync(log.file, 'utf8')).toMatch(/^\S+ info {2}kept\n$/);
});

test('echoes to standard error only under VEXTAL_DEBUG', async () => {
  vi.setSystemTime(NOW);
  const echo = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const log = createLogger();
  log.info('quiet');
  // Any text that isn't empty switches the echo on, even `0`, and it is read anew for each line.
  process.env.VEXTAL_DEBUG = '0';
  log.info('loud');
  expect(echo.mock.calls).toEqual([[`[tarrowind] ${NOW} info  loud\n`]]);
  await log.settled();
});
