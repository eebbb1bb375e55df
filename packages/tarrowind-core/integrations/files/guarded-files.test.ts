/*
 * Exercises the guards on paths, inode numbers, single files, trees and plugin archives against
 * real temporary folders, with real links and a pipe in them. Most tests set up a folder, call a
 * guard, change one thing and expect a particular refusal, so the texts of the messages are part
 * of what is pinned. Disk errors that cannot be caused at will are injected through
 * `watchEffects`. The tree tests share one small plugin, whose file count, depth and total size
 * the limits are fitted to.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { flushFolder, watchEffects } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { readSafeTextFile, readTextWithIdentity } from './bounded-reads.ts';
import { identityOf, parseInode, readDirectoryIdentity } from './entry-identity.ts';
import { describeBytes, removeVerifiedFile } from './file-contents.ts';
import { assertTreeMatches, manifestEntries, snapshotTree, verifyArchivedTree } from './file-trees.ts';
import { isSafeRelativePath, resolveCursorLegacyPath, resolveHomeDirectory } from './home-paths.ts';
import { StoredIdentity } from './journal/stored-records.ts';
import { archiveNativePlugin } from './plugin-archive.ts';
import { cursorTreeFingerprint } from './tree-fingerprint.ts';

function folderWith(files: Record<string, string>): string {
  const folder = temporaryFolder();
  writeFiles(folder, files);
  return folder;
}

/**
 * The code is also the message, so `toThrow` can look for it.
 */
const failure = (code: string) => Object.assign(new Error(code), { code });

describe('paths', () => {
  test('a stored path may only lead downwards', () => {
    // `..hidden` passes because only a name that is exactly ".." is refused, and 512 characters is
    // the longest length allowed.
    expect(['a/b', '..hidden', 'x'.repeat(512)].every(isSafeRelativePath)).toBe(true);
    // `a//b` and `a/` fail because splitting at "/" leaves an empty name.
    expect(['', '/a', 'a//b', './a', 'a/', 'a/../b', 'a\\b', 'x'.repeat(513), 7].filter(isSafeRelativePath)).toEqual(
      [],
    );
  });

  test('no link on the way is followed', async () => {
    const home = folderWith({ 'real/file': 'x' });
    symlinkSync(join(home, 'real'), join(home, 'link'));
    await expect(resolveCursorLegacyPath(home, 'link/file')).rejects.toThrow(`contains a symlink: ${home}/link`);
    // `real/file` is itself found, and is refused only when a further name is to be looked up
    // below it.
    await expect(resolveCursorLegacyPath(home, 'real/file/below')).rejects.toThrow('has an unsafe ancestor');
    expect(await resolveCursorLegacyPath(home, 'real/none/below')).toBeNull();
    await expect(resolveHomeDirectory(home, ['link', 'new'], true, 'Backup')).rejects.toThrow('ancestor is unsafe');
    // The names are checked before anything is looked up, so ".." is refused though `none` does
    // not exist.
    await expect(resolveHomeDirectory(home, ['none', '..', '..'], false, 'Backup')).rejects.toThrow('path is invalid');
  });

  test('a folder below the home is made only on request, and private', async () => {
    const home = temporaryFolder();
    // Without `create` the missing part is only joined on, and the next line proves that nothing
    // was made.
    expect(await resolveHomeDirectory(home, ['a', 'b'], false, 'Backup')).toBe(join(home, 'a/b'));
    expect(readdirSync(home)).toEqual([]);
    expect(statSync(await resolveHomeDirectory(home, ['a', 'b'], true, 'Backup')).mode & 0o777).toBe(0o700);
  });
});

describe('the number of a file', () => {
  // The rows stand on both sides of the largest safe integer. The last is an inode that fills all
  // 64 bits, which Node tells as -1 and which is kept as 2^64 - 1.
  test.each([
    [2n ** 53n - 1n, 2 ** 53 - 1],
    [2n ** 53n, '9007199254740992'],
    [-1n, '18446744073709551615'],
  ])('told as %d, is kept as %j in journals and in the names of their files', (told, inode) => {
    const identity = identityOf(Object.assign(statSync('/', { bigint: true }), { dev: 5n, ino: told }));
    expect(identity).toEqual({ device: 5, inode });
    expect(StoredIdentity.parse(JSON.parse(JSON.stringify(identity)))).toEqual(identity);
    expect(parseInode(`${inode}`)).toBe(inode);
  });

  test('is refused in any other form', () => {
    const strange = [2 ** 53, -1, '5', '-1', '', '09007199254740992', '18446744073709551616', ' 9007199254740992'];
    expect(strange.filter((inode) => StoredIdentity.safeParse({ device: 5, inode }).success)).toEqual([]);
    // `05` reads as 5, whose text differs. 2^64 has 20 digits and passes the pattern, but wraps to
    // 0 and so differs too. The trailing space fails the pattern.
    expect(['05', '18446744073709551616', '5 '].map(parseInode)).toEqual([undefined, undefined, undefined]);
  });
});

describe('single files', () => {
  test('only a small regular file is read', async () => {
    const folder = folderWith({ small: 'four', large: 'five!', empty: '' });
    symlinkSync(join(folder, 'small'), join(folder, 'link'));
    // Opening a pipe that nobody writes to could wait forever, so it has to be refused by its
    // status alone.
    execFileSync('mkfifo', [join(folder, 'pipe')]);
    expect(await readSafeTextFile(join(folder, 'small'), 4, 'File')).toBe('four');
    for (const name of ['large', 'link', 'pipe', 'none'])
      expect(await readTextWithIdentity(join(folder, name), 4)).toBeNull();
    await expect(readSafeTextFile(join(folder, 'empty'), 4, 'File')).rejects.toThrow('File is not a safe regular file');
  });

  test('a file is deleted only with the recorded bytes', async () => {
    // `edited` has the same length as `ours`, so only the digest tells them apart, while `longer`
    // is already refused by its size.
    const folder = folderWith({ ours: 'ours', edited: 'OURS', longer: 'ours!' });
    const remove = (name: string) => removeVerifiedFile(join(folder, name), describeBytes(Buffer.from('ours')), 'rule');
    await remove('ours');
    await expect(remove('edited')).rejects.toThrow('Prepared rule artifact SHA-256 changed before install');
    await expect(remove('longer')).rejects.toThrow('size changed before install');
    expect(readdirSync(folder).sort()).toEqual(['edited', 'longer']);
  });

  test('a system that cannot flush folders is borne with, a failing disk is not', async () => {
    watchEffects(() => Promise.reject(failure('EINVAL')));
    await flushFolder(temporaryFolder());
    watchEffects(() => Promise.reject(failure('EIO')));
    await expect(flushFolder(temporaryFolder())).rejects.toThrow('EIO');
  });
});

describe('trees', () => {
  // Three files in four entries, one folder deep, with 3 + 2 + 0 = 5 bytes.
  const plugin = { 'a/b.js': 'bee', 'a.js': 'ay', empty: '' };

  // Each row lowers one limit to one below what the plugin needs. With 4 bytes allowed, `a.js`
  // brings the total to 2 and `a/b.js` to 5, which is refused.
  test.each([
    [{ maxFiles: 2 }, 'Tree contains too many files'],
    [{ maxEntries: 3 }, 'Tree tree contains too many entries'],
    [{ maxDepth: 0 }, 'Tree tree is too deep'],
    [{ maxTotalBytes: 4 }, 'Tree is too large'],
  ])('reading stops at %j', async (limit, refusal) => {
    const limits = { maxFiles: 3, maxEntries: 4, maxDepth: 1, maxTotalBytes: 5 };
    expect(await snapshotTree(folderWith(plugin), 'Tree', limits)).toHaveLength(3);
    await expect(snapshotTree(folderWith(plugin), 'Tree', { ...limits, ...limit })).rejects.toThrow(refusal);
  });

  test.each(['a\\b', Buffer.from('gr\xfcn', 'latin1')])(
    'a file whose name cannot be noted is named: %s',
    async (name) => {
      const root = folderWith(plugin);
      // The path is built from bytes, since a string would be written as UTF-8 and the stray byte
      // 0xFC would be lost.
      writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.from(name)]), '');
      await expect(snapshotTree(root, 'Tree')).rejects.toMatchObject({ path: join(root, String(name)) });
    },
  );

  // An extra file already passes the file limit that `assertTreeMatches` sets from its snapshot,
  // so a cause follows the message there and the pattern has no `$`. A rename keeps the count and
  // shows only in the compared names. `az` is as long as `ay`, so only the digest finds it.
  test.each<[string, (root: string) => void, RegExp]>([
    ['one more file', (root) => writeFiles(root, { more: '' }), /Tree tree changed/],
    ['a renamed file', (root) => renameSync(join(root, 'a.js'), join(root, 'c.js')), /Tree tree changed$/],
    ['another byte', (root) => writeFiles(root, { 'a.js': 'az' }), /SHA-256 changed/],
    ['a link', (root) => symlinkSync('a.js', join(root, 'a/link')), /symlink/],
  ])('%s makes it another tree', async (_, change, refusal) => {
    const root = folderWith(plugin);
    const snapshot = await snapshotTree(root, 'Tree');
    await assertTreeMatches(root, snapshot, 'Tree');
    change(root);
    await expect(assertTreeMatches(root, snapshot, 'Tree')).rejects.toThrow(refusal);
    await expect(verifyArchivedTree(root, manifestEntries(snapshot), 'Tree')).rejects.toThrow(refusal);
  });

  test('the fingerprint covers paths, sizes and digests, in any order', () => {
    // By code unit `Z` comes before `a`, an order that a sort by locale would reverse.
    const [a, b] = ['Z', 'a'].map((relativePath) => ({ relativePath, size: 1, sha256: 'f'.repeat(64) }));
    const text = `vextal-cursor-artifact-tree-v1\0${JSON.stringify([a, b])}`;
    // The entries are given in reverse and one has an extra field, yet the digest is that of the
    // sorted, plain ones.
    expect(cursorTreeFingerprint([{ mode: 1, ...b! } as never, a!])).toBe(sha256Hex(text));
    expect(() => cursorTreeFingerprint([a!, a!])).toThrow('duplicate file path');
    expect(() => cursorTreeFingerprint([{ ...a!, relativePath: '../a' }])).toThrow('invalid file descriptor');
  });

  // Identity and snapshot are taken here, before a test changes anything. `archive` uses the name
  // `one` each time, so a second call meets the first archive.
  async function pinnedPlugin() {
    const realHome = temporaryFolder();
    const pluginPath = join(realHome, 'vextal');
    writeFiles(pluginPath, plugin);
    const pluginIdentity = await readDirectoryIdentity(pluginPath, 'Plugin');
    const tree = { id: '1', realHome, pluginPath, pluginIdentity, files: await snapshotTree(pluginPath, 'Plugin') };
    return { ...tree, archive: () => archiveNativePlugin(tree, ['backups'], 'one', 'Archive') };
  }

  test('an archive is a private copy, and never takes the place of an earlier one', async () => {
    const { archive } = await pinnedPlugin();
    const copy = join(await archive(), 'plugin');
    await expect(archive()).rejects.toThrow('Archive already exists');
    expect(readFiles(copy)).toEqual(plugin);
    expect(statSync(join(copy, 'a/b.js')).mode & 0o777).toBe(0o600);
  });

  test('a folder swapped for its twin is not archived', async () => {
    const { archive, pluginPath } = await pinnedPlugin();
    // The old folder is moved, not deleted, so its inode stays in use and the twin cannot be given
    // the same one. Names and bytes are equal, which leaves the identity as the only difference.
    renameSync(pluginPath, `${pluginPath}-away`);
    mkdirSync(pluginPath);
    writeFiles(pluginPath, plugin);
    await expect(archive()).rejects.toThrow('Archive identity changed');
  });

  test('a full disk leaves no half archive', async () => {
    const { archive, realHome } = await pinnedPlugin();
    // Only the write of `b.js` fails. For every other effect the watcher returns undefined, so the
    // archive is already begun when the error comes.
    watchEffects(({ kind, path }) =>
      kind === 'write' && path.endsWith('b.js') ? Promise.reject(failure('ENOSPC')) : undefined,
    );
    await expect(archive()).rejects.toThrow('ENOSPC');
    expect(existsSync(join(realHome, 'backups/one'))).toBe(false);
  });
});
