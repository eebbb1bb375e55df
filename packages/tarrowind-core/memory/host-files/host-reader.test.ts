import { execFileSync } from 'node:child_process';
import { appendFileSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test, vi } from 'vitest';
import { HostReader } from './host-reader.ts';

const at = (name: string) => join(homedir(), name);
const newReader = () => new HostReader('claude', 'memory', homedir());
const skipsOf = ({ skipped }: HostReader) => skipped.map((skip) => Object.values(skip).join(' '));

test('reads regular files up to the cap, and says why it passes over the rest', async () => {
  writeFiles(homedir(), { fits: '0123456789', large: '0123456789!' });
  writeFileSync(at('wide'), 'hi', 'utf16le');
  writeFileSync(at('latin'), 'café', 'latin1');
  symlinkSync(at('fits'), at('link'));
  symlinkSync(at('loop'), at('loop'));
  execFileSync('mkfifo', [at('pipe')]);

  const reader = newReader();
  const texts = [];
  for (const name of ['fits', 'latin', 'large', 'wide', 'link', 'loop/x', 'pipe', 'absent', 'fits/below']) {
    texts.push((await reader.readText(at(name), 10))?.text);
  }
  expect(texts.filter((text) => text !== undefined)).toEqual(['0123456789', 'caf\uFFFD']);
  expect(skipsOf(reader)).toEqual([
    '~/large too_large 11 bytes > 10',
    '~/wide format_unsupported not UTF-8 text',
    '~/link symlink',
    '~/loop/x unreadable',
  ]);
});

test.each([
  ['a link', (path: string) => symlinkSync(at('other'), path), ['~/file symlink']],
  ['a pipe', (path: string) => execFileSync('mkfifo', [path]), ['~/file too_large']],
  ['a larger file', (path: string) => writeFileSync(path, 'x'.repeat(11)), ['~/file too_large']],
  ['nothing', () => {}, []],
])('a file that gave way to %s since it was listed is not read', async (_, replace, skips) => {
  writeFiles(homedir(), { file: 'first', other: 'secret' });
  const reader = newReader();
  const entry = (await reader.lstat(at('file')))!;
  rmSync(entry.abs);
  replace(entry.abs);
  expect(await reader.readText(entry, 10)).toBeNull();
  expect(skipsOf(reader)).toEqual(skips);
});

test('a host has a budget of bytes and of files, which settings do not use up', async () => {
  writeFiles(homedir(), { large: 'x'.repeat(1024 * 1024 - 100), small: 'x' });
  const reader = newReader();
  const reads = async (name: string, countTowardBudget = true) =>
    (await reader.readText(at(name), 2 ** 21, { countTowardBudget })) !== null;

  expect([await reads('large', false), await reads('large'), await reads('large')]).toEqual([true, true, true]);
  expect(await reads('large')).toBe(false);
  for (let file = 3; file <= 200; file++) expect(await reads('small')).toBe(true);
  expect([await reads('small'), await reads('large', false)]).toEqual([false, true]);
  expect(skipsOf(reader)).toEqual(['~/large host_byte_cap >2097152 bytes', '~/small file_cap >200 files']);
});

test('a file is opened again only when it has changed, even if its size and time are as before', async () => {
  writeFiles(homedir(), { file: 'first' });
  const read = () => newReader().readText(at('file'), 10);
  const setTime = () => utimesSync(at('file'), 1000, 1000);
  setTime();
  vi.useFakeTimers({ toFake: ['Date'], now: statSync(at('file')).ctimeMs });
  expect(await read(), 'it may still change within the same tick').not.toBe(await read());

  vi.setSystemTime(Date.now() + 60_000);
  expect(await read()).toBe(await read());

  const { ctimeMs } = statSync(at('file'));
  while (statSync(at('file')).ctimeMs === ctimeMs) writeFileSync(at('file'), 'other');
  setTime();
  expect((await read())?.text).toBe('other');
});

test('hashes a file of several chunks, unless it has grown too large', async () => {
  const text = 'abc'.repeat(50_000);
  writeFiles(homedir(), { file: text });
  const reader = newReader();
  const entry = (await reader.lstat(at('file')))!;
  expect((await reader.readText(entry, text.length))?.text).toBe(text);
  expect(await reader.sha256File(entry, text.length)).toBe(sha256Hex(text));
  appendFileSync(entry.abs, '!');
  expect(await reader.sha256File(entry, text.length)).toBeNull();
});

test('a walk keeps to its depth and enters no link', async () => {
  writeFiles(at('top'), { 'a.md': '', 'a.txt': '', 'b/c/d.md': '', 'b/c/e/f.md': '' });
  symlinkSync(at('top/b'), at('top/folder'));
  symlinkSync(at('top/a.md'), at('top/link.md'));
  const walk = async (maxDepth: number) => {
    const reader = newReader();
    const files = await reader.walk(at('top'), (name) => name.endsWith('.md'), { maxDepth });
    return [...files.map(({ name }) => name), ...skipsOf(reader)];
  };
  expect(await walk(9)).toEqual(['a.md', 'd.md', '~/top/b/c/e too_deep', '~/top/link.md symlink']);
  expect(await walk(1)).toEqual(['a.md', '~/top/b too_deep', '~/top/link.md symlink']);
});
