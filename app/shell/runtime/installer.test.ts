/*
 * Tests the runtime installer against real files, with shell scripts standing in for the Node
 * program. `bundle` builds a bundle and foretells its copy's name, `ensure` installs it, and
 * `root` and `pointer` look at what landed under the user's configuration folder. The tests rely
 * on a home folder that starts empty. `watchEffects` lets a test observe, disturb or fail single
 * disk operations while the installer works.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { ManagedRuntimeInstaller } from './installer.ts';

/**
 * The same answer stands for every failed preparation in these tests, so they also look at the
 * disk to see what was left behind.
 */
const REPAIR = {
  state: 'repair-required',
  message: 'Tarrowind could not prepare its included runtime. Choose Repair and retry.',
};
const NO_PLUGINS = [{ vextalInstalled: false }, { vextalInstalled: false }];

const root = (...names: string[]) => userConfigPath('runtimes', ...names);
/**
 * Gives the raw text, including the line break that ends a pointer; trim it before using it as a
 * folder name.
 */
const pointer = (name: string) => readFileSync(root(name), 'utf8');

/** A bundle whose program is a shell script. */
function bundle({ version = '24.1.0', script = `echo v${version}`, changes = {} }: BundleOptions = {}) {
  const folder = temporaryFolder();
  // Keep scripts to plain ASCII: `size` below counts characters, but the installer compares it
  // with a count of bytes.
  const program = `#!/bin/sh\n${script}\n`;
  const { platform, arch } = process;
  const sha256 = sha256Hex(program);
  const manifest = {
    schemaVersion: 1,
    owner: 'vextal',
    platform,
    arch,
    version,
    sha256,
    size: program.length,
    ...changes,
  };
  // Both names are written, so a test can pose as Windows on another system and still find its
  // program.
  writeFiles(folder, { node: program, 'node.exe': program, 'manifest.json': JSON.stringify(manifest, null, 2) });
  return { folder, program, manifest, name: `node-${version}-${platform}-${arch}-${sha256.slice(0, 16)}` };
}

interface BundleOptions {
  version?: string;
  script?: string;
  /**
   * Spread over the manifest last, so they replace good fields or add new keys. The program and
   * the returned `name` do not follow them.
   */
  changes?: object;
}

/**
 * A new installer for each call, so nothing is remembered from an earlier one except what is on
 * disk.
 */
const ensure = ({ folder }: { folder: string }) => new ManagedRuntimeInstaller(folder).ensure();

describe('ensure', () => {
  test('installs a private copy once, shared by callers, and then only looks at it', async () => {
    const { folder, name, program, manifest } = bundle({ changes: { builtBy: 'ci' } });
    const installer = new ManagedRuntimeInstaller(folder);
    const ready = { state: 'ready', executable: root(name, 'node'), version: '24.1.0' };
    expect(await Promise.all([installer.ensure(), installer.ensure()])).toEqual([ready, ready]);
    // Two equal answers would not prove that the work was shared; a single copy with no second
    // folder beside it does. The manifest is written compactly, though the bundle's is indented,
    // and keeps the extra `builtBy` key.
    expect(readFiles(root())).toEqual({
      current: `${name}\n`,
      [`${name}/node`]: program,
      [`${name}/manifest.json`]: JSON.stringify(manifest),
    });
    const paths = [root(), root(name), root(name, 'node'), root(name, 'manifest.json'), root('current')];
    expect(paths.map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o700, 0o700, 0o600, 0o600]);

    // From here on, an effect other than making a folder breaks the expectation, so a repeated
    // call may not write, rename or delete.
    watchEffects(({ kind }) => expect(kind).toBe('mkdir'));
    expect(await installer.ensure()).toEqual(ready);
  });

  test('a new version becomes current and the old one previous; a failed one changes nothing', async () => {
    const [first, second] = [bundle(), bundle({ version: '24.2.0' })];
    await ensure(first);
    await ensure(second);
    expect([pointer('current'), pointer('previous')]).toEqual([`${second.name}\n`, `${first.name}\n`]);

    const before = readdirSync(root());
    // The first script starts but reports another version than its manifest; the second reports
    // the right one but exits with an error. Either must be enough to refuse it.
    for (const script of ['echo v24.9.9', 'echo v24.3.0; exit 1']) {
      expect(await ensure(bundle({ version: '24.3.0', script }))).toEqual(REPAIR);
    }
    expect(readdirSync(root())).toEqual(before);
    expect(pointer('current')).toBe(`${second.name}\n`);
  });

  test.each([
    ['added to', (program: string, command: string) => program + command],
    ['changed far in', (program: string, command: string) => program.slice(0, -command.length) + command],
  ])('a copy that was %s is neither run nor overwritten, and its replacement is found again', async (_how, alter) => {
    // The long run of "#" is a shell comment: it makes the program large without changing what it
    // does.
    const runtime = bundle({ script: `echo v24.1.0\n${'#'.repeat(1_500_000)}` });
    await ensure(runtime);
    // The command starts with a line break to get out of that comment. In the first case the file
    // grows; in the second its size stays the same and the change lies some 1.5 million bytes in,
    // so only a digest of the whole file finds it.
    const altered = alter(runtime.program, `\ntouch ${root('ran')}\n`);
    writeFiles(root(runtime.name), { node: altered });

    const status = await ensure(runtime);
    const replacement = pointer('current').trim();
    // The plain name is still taken by the altered copy, so the replacement carries a UUID of 36
    // characters after it.
    expect(replacement).toMatch(new RegExp(`^${runtime.name}-[0-9a-f-]{36}$`));
    expect(status).toMatchObject({ executable: root(replacement, 'node') });
    expect(await ensure(runtime)).toEqual(status);
    expect(readFileSync(root(runtime.name, 'node'), 'utf8')).toBe(altered);
    expect(existsSync(root('ran'))).toBe(false);
  });

  test('a pointer that leads elsewhere is not followed', async () => {
    const runtime = bundle();
    await ensure(runtime);
    renameSync(root(runtime.name), userConfigPath('outside'));
    // The text begins with the real copy's name, so comparing beginnings would let it through.
    // Joined to the root, "-x/.." cancels out and the next ".." leaves the root, ending at the
    // `outside` folder made above.
    writeFiles(root(), { current: `${runtime.name}-x/../../outside\n` });
    expect(await ensure(runtime)).toMatchObject({ executable: root(runtime.name, 'node') });
    expect(pointer('current')).toBe(`${runtime.name}\n`);
  });

  test.each([
    { schemaVersion: 2 },
    { owner: 'other' },
    { platform: 'aix' },
    { arch: 'ia32' },
    { version: '22.1.0' },
    { version: '24.1.0/../x' },
    { sha256: '0'.repeat(64) },
    { size: 1 },
  ])('refuses a bundle with %j before anything is written', async (changes) => {
    // The last two changes are well formed and fail only when compared with the program. The
    // version with "/../" must fail because the version becomes part of a folder name.
    expect(await ensure(bundle({ changes }))).toEqual(REPAIR);
    expect(readdirSync(homedir())).toEqual([]);
  });

  test('a bundle that is swapped after its check is not run', async () => {
    const runtime = bundle();
    // The first disk effect comes after the bundle's first check, so the swap falls between that
    // check and the copying. The empty root below shows both that the stage was removed and that
    // the new script never made `ran`.
    watchEffects(() => writeFiles(runtime.folder, { node: `#!/bin/sh\ntouch ${root('ran')}\necho v24.1.0\n` }));
    expect(await ensure(runtime)).toEqual(REPAIR);
    expect(readdirSync(root())).toEqual([]);
  });

  test.each([
    '.config',
    '.config/vextal/runtimes',
    '.config/vextal/runtimes/current',
    '.config/vextal/runtimes/previous',
  ])('refuses a link at %s', async (name) => {
    const [link, elsewhere] = [join(homedir(), name), temporaryFolder()];
    // Makes the real folders above the link, so that the link is the only thing wrong on the way.
    mkdirSync(dirname(link), { recursive: true });
    symlinkSync(elsewhere, link);
    expect(await ensure(bundle())).toEqual(REPAIR);
    expect(readdirSync(elsewhere)).toEqual([]);
  });

  test('the probe inherits no variable that loads code', async () => {
    Object.assign(process.env, { NODE_OPTIONS: '-r x', NODE_PATH: 'x', DYLD_INSERT_LIBRARIES: 'x', LD_PRELOAD: 'x' });
    // The variables are glued to the version, so one that reached the probe would spoil the output
    // and the state would not be ready.
    const script = 'echo v24.1.0$NODE_OPTIONS$NODE_PATH$LD_PRELOAD$DYLD_INSERT_LIBRARIES';
    expect(await ensure(bundle({ script }))).toMatchObject({ state: 'ready' });
  });

  test('knows which computers it supports', async () => {
    const windows = { platform: 'win32', arch: 'arm64' };
    const { folder } = bundle({ changes: windows });
    // The computer given to the constructor takes the place of the real one. The dot before "node"
    // in the pattern matches either kind of path separator.
    expect(await new ManagedRuntimeInstaller(folder, windows).ensure()).toMatchObject({
      executable: expect.stringMatching(/-win32-arm64-\w{16}.node\.exe$/),
    });
    for (const computer of [{ platform: 'freebsd' }, { arch: 'ia32' }]) {
      expect(await new ManagedRuntimeInstaller(folder, computer).ensure()).toEqual({
        state: 'unsupported-platform',
        message: 'This Tarrowind package does not support this computer.',
      });
    }
  });

  test('wherever an update is killed, "current" names a whole copy', async () => {
    const [first, second] = [bundle(), bundle({ version: '24.2.0' })];
    await crashAtEveryEffect({
      prepare: () => ensure(first),
      work: () => ensure(second),
      // Reads the program through the pointer, as a user of the runtime would. A missing or
      // half-written copy gives neither of the two allowed texts.
      outcome: () => readFileSync(root(pointer('current').trim(), 'node'), 'utf8'),
      allowed: [first.program, second.program],
    });
  });

  test('clears away what a killed app was staging, but not what a running one is', async () => {
    // `spawnSync` returns after its child has ended, so that process id belongs to no running
    // process, while the parent of this test is still alive.
    const [dead, alive] = [spawnSync('true').pid, process.ppid];
    writeFiles(root(), { [`.stage-${dead}-a/node`]: 'half', [`.stage-${alive}-b/node`]: 'half' });
    await ensure(bundle());
    expect(readdirSync(root()).filter((name) => name.startsWith('.'))).toEqual([`.stage-${alive}-b`]);
  });
});

describe('removeUnreferenced', () => {
  test('removes nothing while a plugin is, or may be, installed', async () => {
    const installer = new ManagedRuntimeInstaller(bundle().folder);
    // Nothing is installed yet, so this call must cope with a root that does not exist.
    await installer.removeUnreferenced(NO_PLUGINS);
    await installer.ensure();
    const before = readFiles(root());
    // An empty list says nothing about plugins and must not be read as "none installed". Below, a
    // single `true` or `null` outweighs the two entries that say `false`.
    await installer.removeUnreferenced([]);
    for (const vextalInstalled of [true, null])
      await installer.removeUnreferenced([...NO_PLUGINS, { vextalInstalled }]);
    expect(readFiles(root())).toEqual(before);
  });

  test('waits for a pass, and removes only untouched copies and the pointers to them', async () => {
    const [altered, linked, withNote] = [1, 2, 3].map((minor) => bundle({ version: `24.${minor}.0` }));
    for (const runtime of [altered!, linked!, withNote!]) await ensure(runtime);
    // Each entry spoils one thing: a program with other bytes, a copy with an extra file, and a
    // plain file whose name begins like a copy's.
    writeFiles(root(), {
      [`${altered!.name}/node`]: 'changed',
      [`${withNote!.name}/note`]: 'mine',
      'node-24.file': '',
    });
    const outside = join(temporaryFolder(), 'copy');
    renameSync(root(linked!.name), outside);
    symlinkSync(outside, root(linked!.name));

    const installer = new ManagedRuntimeInstaller(bundle({ version: '24.4.0' }).folder);
    // The removal is asked for while the installation is still under way. A ready status together
    // with the missing 24.4.0 copy shows that it waited and then ran.
    const [status] = await Promise.all([installer.ensure(), installer.removeUnreferenced(NO_PLUGINS)]);
    expect(status.state).toBe('ready');
    // Installing 24.4.0 made it current and 24.3.0 previous. The untouched 24.4.0 goes together
    // with "current"; 24.3.0 holds a note and stays, and so does "previous", which names it.
    expect(readdirSync(root()).sort()).toEqual([
      altered!.name,
      linked!.name,
      withNote!.name,
      'node-24.file',
      'previous',
    ]);
    // The program and the manifest behind the link are both still there, so the removal did not
    // reach through it.
    expect(readdirSync(outside)).toHaveLength(2);
  });

  test('leaves a copy whole that cannot go while it runs', async () => {
    const installer = new ManagedRuntimeInstaller(bundle().folder);
    await installer.ensure();
    const before = readFiles(root());
    // Imitates a system that will not delete a running program. The manifest and the pointer must
    // then survive as well, or the copy could no longer be recognized.
    watchEffects(({ kind, path }) => {
      if (kind !== 'unlink' || !/node(\.exe)?$/.test(path)) return;
      throw Object.assign(new Error('running'), { code: 'EPERM' });
    });
    await installer.removeUnreferenced(NO_PLUGINS);
    expect(readFiles(root())).toEqual(before);
  });

  test('leaves a root alone that is reached through a link', async () => {
    const installer = new ManagedRuntimeInstaller(bundle().folder);
    await installer.ensure();
    renameSync(root(), userConfigPath('moved'));
    symlinkSync(userConfigPath('moved'), root());
    await installer.removeUnreferenced(NO_PLUGINS);
    // The two entries are the copy and "current", listed through the link.
    expect(readdirSync(root())).toHaveLength(2);
  });
});
