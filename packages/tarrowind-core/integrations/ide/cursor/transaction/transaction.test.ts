import { chmodSync, existsSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { AgentHome } from '@tarrowind/stand-ins/agents/agent-home.ts';
import {
  CURSOR_PATHS,
  OWN_CURSOR_HOOK,
  smallCursorPlugin,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { CursorExtensions } from '@tarrowind/stand-ins/agents/plugins/cursor-extensions.ts';
import { beforeEach, describe, expect, it } from 'vitest';
import { runtimeCliLauncherScript } from '../../../launcher/launcher-scripts.ts';
import { type CommandRunner, failureResult } from '../../../runtime/command-runner.ts';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { killedBefore } from '../../testing/mishaps.ts';
import { backupFolderOf } from './journal.ts';
import { OUTER_JOURNAL, readCursorOuterJournal } from './journal-file.ts';
import { UNINSTALL_EXTENSION_ARGS } from './remove-extension.ts';
import {
  migrateWiring,
  previewMigration,
  RELEASE,
  settle,
  standInCursor,
  writeLegacyHome,
} from './testing/stepped-migration.ts';

let home: string;
let before: ReturnType<typeof pictureOfHome>;

beforeEach(() => {
  home = realpathSync(temporaryFolder());
  process.env.HOME = home;
  writeLegacyHome(home);
  // Wider than the umask lets a new file be.
  chmodSync(join(home, '.cursor/mcp.json'), 0o666);
  before = pictureOfHome(home);
});

const text = (path: string) => readFileSync(join(home, path), 'utf8');
const plugin = () => readFiles(join(home, CURSOR_PATHS.plugin));
const phaseOnDisk = async () => (await readCursorOuterJournal(home))?.journal.record.phase;
const installExtension = (version: string) =>
  new CursorExtensions(new AgentHome(join(home, '.cursor'))).install('vextal.vextal-cursor', version);
const refuse = async () => failureResult('Not today');
const removeAnd =
  (then: () => unknown): CommandRunner =>
  async (...command) => {
    await standInCursor(...command);
    await then();
    return refuse();
  };

async function expectMigrated() {
  expect(plugin()).toEqual(smallCursorPlugin('1.0.0'));
  expect(JSON.parse(text('.cursor/hooks.json'))).toEqual({ version: 1, hooks: { afterFileEdit: [OWN_CURSOR_HOOK] } });
  expect(Object.keys(pictureOfHome(home)).filter((name) => name.includes('tarrowind'))).toEqual([]);
}

describe('a migration that goes through', () => {
  it("keeps the user's entries and modes, and every old byte in its backup", async () => {
    const old = readFiles(home);
    const migration = await migrateWiring(
      home,
      removeAnd(() => {}),
    );
    expect(await migration.quarantine()).toMatchObject({
      errorCode: 'CURSOR_LEGACY_MIGRATION_FAILED',
      stderr: 'Cursor refused to quarantine an extension that is still registered',
    });
    // The command failed, but the extension is gone.
    expect(await migration.removeExtension()).toMatchObject({ exitCode: 0, stderr: 'Not today' });
    expect(await migration.quarantine()).toMatchObject({ exitCode: 0 });
    await migration.finish();

    await expectMigrated();
    expect(Object.keys(JSON.parse(text('.cursor/mcp.json')).mcpServers)).toEqual(['orders', 'docs']);
    expect(text(CURSOR_PATHS.launcher)).toBe(runtimeCliLauncherScript('cursor'));
    const after = pictureOfHome(home);
    expect(after['.cursor/mcp.json']).toMatch(/^file 666/);
    expect(after[CURSOR_PATHS.launcher]).toMatch(/^file 755/);
    const backup = join(home, backupFolderOf(migration.journal.record.id));
    const now = readFiles(home);
    const changed = Object.entries(old).filter(([path, bytes]) => now[path] !== bytes);
    const ours = changed.filter(([path]) => !/extensions\.json|plugins\/local/.test(path));
    expect(readFiles(join(backup, 'home'))).toEqual(Object.fromEntries(ours));
    expect(readFiles(join(backup, 'archives/native-previous'))).toEqual(smallCursorPlugin('0.9.0'));
  });

  it.each([
    [
      'another release appears',
      () => installExtension('1.5.0'),
      /reports the approved .* as vextal.vextal-cursor@1.5.0/,
    ],
    ['an import appears', () => writeRetiredImport(home), /no longer reports the approved/],
  ])('stays with the new plugin when the extension went and %s', async (_, meddle, stderr) => {
    const migration = await migrateWiring(home, removeAnd(meddle));
    expect(await migration.removeExtension()).toMatchObject({
      errorCode: 'CURSOR_VSIX_OWNERSHIP_UNRESOLVED',
      stderr: expect.stringMatching(stderr),
    });
    await migration.recover();
    await expectMigrated();
  });

  it('goes forward even if the same extension is installed again before the commit', async () => {
    const migration = await migrateWiring(home);
    const extension = readFiles(join(home, CURSOR_PATHS.extension));
    await migration.removeExtension();
    installExtension('1.4.0');
    writeFiles(join(home, CURSOR_PATHS.extension), extension);
    await expect(migration.finish()).rejects.toThrow('Tarrowind is preserving the verified native plugin');
    await migration.recover();
    await expectMigrated();
    const archive = `${backupFolderOf(migration.journal.record.id)}/archives/extensions/vextal.vextal-cursor-1.4.0`;
    expect(readFiles(join(home, archive))).toEqual(extension);
  });

  it.each(['is finished', 'was killed'])(
    'archives the folder that Cursor keeps until it next starts, if it %s',
    async (how) => {
      const [folder, elsewhere] = [join(home, CURSOR_PATHS.extension), join(home, 'kept')];
      const extension = readFiles(folder);
      const unregister: CommandRunner = async (...command) => {
        renameSync(folder, elsewhere);
        const result = await standInCursor(...command);
        renameSync(elsewhere, folder);
        return result;
      };
      const migration = await migrateWiring(home, unregister);
      if (how === 'is finished') {
        expect(await migration.removeExtension()).toMatchObject({ exitCode: 0 });
        expect(await migration.quarantine()).toMatchObject({ exitCode: 0 });
        await migration.finish();
      } else {
        await migration.journal.update({ phase: 'vsix-uninstalling' });
        await unregister('cursor', UNINSTALL_EXTENSION_ARGS, { env: {}, home, platform: 'linux', timeoutMs: 0 });
        await settle(home);
      }
      await expectMigrated();
      const archive = `${backupFolderOf(migration.journal.record.id)}/archives/extensions/vextal.vextal-cursor-1.4.0`;
      expect([existsSync(folder), readFiles(join(home, archive))]).toEqual([false, extension]);
    },
  );

  it('decides nothing while the registry cannot be read', async () => {
    const registry = '.cursor/extensions/extensions.json';
    const migration = await migrateWiring(
      home,
      removeAnd(() => writeFiles(home, { [registry]: '[' })),
    );
    expect(await migration.removeExtension()).toMatchObject({ errorCode: 'CURSOR_VSIX_VERIFY_FAILED' });
    await expect(migration.recover()).rejects.toThrow('not valid JSON');
    expect(await phaseOnDisk()).toBe('vsix-uninstalling');
    writeFiles(home, { [registry]: '[]' });
    await settle(home);
    await expectMigrated();
  });
});

describe('a migration that is undone', () => {
  it('brings back every file, mode and the old plugin when Cursor keeps the extension', async () => {
    const migration = await migrateWiring(home, refuse);
    expect(await migration.removeExtension()).toMatchObject({ errorCode: 'CURSOR_VSIX_STILL_INSTALLED' });
    await migration.recover();
    expect(pictureOfHome(home)).toEqual(before);
  });

  it('never removes the extension once the new plugin has changed, and keeps what was added to that', async () => {
    const migration = await migrateWiring(home);
    writeFiles(join(home, CURSOR_PATHS.plugin), { 'notes.txt': 'mine' });
    await expect(migration.removeExtension()).rejects.toThrow('before legacy VSIX uninstall tree changed');
    await migration.recover();
    expect(pictureOfHome(home)).toEqual(before);
    const rejected = readFiles(join(home, backupFolderOf(migration.journal.record.id), 'archives/native-rejected'));
    expect(Object.keys(rejected).sort()).toEqual([
      'dist/cli/main.js',
      'dist/mcp-server.js',
      'notes.txt',
      'package.json',
    ]);
  });

  it('rebuilds a file whose holding was lost', async () => {
    const { journal } = await migrateWiring(home);
    for (const { holdingRelativeHome } of journal.record.mutations)
      rmSync(join(home, holdingRelativeHome), { force: true });
    await settle(home);
    expect(pictureOfHome(home)).toEqual(before);
  });

  it('names a migrated file that the user has edited, restores all else, and finishes once that is seen to', async () => {
    await migrateWiring(home);
    writeFiles(home, { '.cursor/mcp.json': '{"mine":1}' });
    await expect(settle(home)).rejects.toThrow(
      `Cursor transaction rollback needs attention: Cursor migration replacement changed before rollback: ${join(home, '.cursor/mcp.json')}`,
    );
    expect(text('.cursor/mcp.json')).toBe('{"mine":1}');
    expect(plugin()).toEqual(smallCursorPlugin('0.9.0'));
    expect(pictureOfHome(home)['.cursor/hooks.json']).toBe(before['.cursor/hooks.json']);
    expect(await phaseOnDisk()).toBe('rollback-required');

    rmSync(join(home, '.cursor/mcp.json'));
    await settle(home);
    expect(pictureOfHome(home)).toEqual(before);
  });

  it('is not blocked by an edit of a file that it had put back when it was killed', async () => {
    await migrateWiring(home);
    await killedBefore(/^unlink .*\.mcp\.json\.vextal-tarrowind-hold/, () => settle(home));
    writeFiles(home, { '.cursor/mcp.json': '{"mine":1}' });
    await settle(home);
    expect(pictureOfHome(home)).toEqual({ ...before, '.cursor/mcp.json': expect.any(String) });
    expect(text('.cursor/mcp.json')).toBe('{"mine":1}');
  });

  it('is not blocked by an edit of a file that it had not yet touched', async () => {
    await (await previewMigration(home)).begin();
    writeFiles(home, { '.cursor/mcp.json': '{"mine":1}' });
    await settle(home);
    expect(text('.cursor/mcp.json')).toBe('{"mine":1}');
    expect(pictureOfHome(home)).toEqual({ ...before, '.cursor/mcp.json': expect.any(String) });
  });

  it.each([
    ['uninstalled', () => {}],
    ['updated', () => installExtension('1.5.0')],
  ])('is not blocked when the extension was %s just before its turn', async (_, meddle) => {
    const migration = await migrateWiring(home);
    rmSync(join(home, CURSOR_PATHS.extension), { recursive: true });
    writeFiles(home, { '.cursor/extensions/extensions.json': '[]' });
    meddle();
    await expect(migration.removeExtension()).rejects.toThrow('changed before uninstall');
    await migration.recover();
    const apartFromExtensions = (picture: typeof before) =>
      Object.entries(picture).filter(([path]) => !path.startsWith('.cursor/extensions/'));
    expect(apartFromExtensions(pictureOfHome(home))).toEqual(apartFromExtensions(before));
  });

  it('leaves the previous plugin, which a repair had not yet moved, with a file that was added to it', async () => {
    writeFiles(join(home, CURSOR_PATHS.plugin), RELEASE.files);
    const { begin } = await previewMigration(home, undefined, RELEASE.version);
    const { nativeBackupRelativeHome: aside } = (await begin()).journal.record;
    renameSync(join(home, aside), join(home, CURSOR_PATHS.plugin));
    writeFiles(join(home, CURSOR_PATHS.plugin), { 'notes.txt': 'mine' });
    await settle(home);
    expect(plugin()).toEqual({ ...RELEASE.files, 'notes.txt': 'mine' });
    expect(await phaseOnDisk()).toBeUndefined();
  });

  it('leaves a plugin in place whose manifest is not the one that it installed', async () => {
    await migrateWiring(home);
    writeFiles(join(home, CURSOR_PATHS.plugin), { '.cursor-plugin/plugin.json': '{"name":"mine"}' });
    const changed = plugin();
    await expect(settle(home)).rejects.toThrow(
      `no exact activation manifest Tarrowind can deactivate: ${join(home, CURSOR_PATHS.plugin)}`,
    );
    expect(plugin()).toEqual(changed);
  });
});

describe('a migration that does not begin', () => {
  const replacePlugin = () => writeFiles(join(home, CURSOR_PATHS.plugin), smallCursorPlugin('0.9.1'));

  it.each([
    [
      'a file was edited',
      () => writeFileSync(join(home, '.cursor/mcp.json'), ` ${text('.cursor/mcp.json')}`),
      /state changed/,
    ],
    ['the plugin went', () => rmSync(join(home, CURSOR_PATHS.plugin), { recursive: true }), /disappeared after/],
    ['the plugin is another release', replacePlugin, /version changed after preview/],
    [
      'no journal could name a file',
      () => writeFiles(join(home, CURSOR_PATHS.plugin), { 'a\\b': '' }),
      /plugin is unsafe: .*a\\b$/,
    ],
  ])('changes nothing when %s', async (_, meddle, refusal) => {
    const { begin } = await previewMigration(home);
    meddle();
    const meddled = pictureOfHome(home);
    await expect(begin()).rejects.toThrow(refusal);
    expect(pictureOfHome(home)).toEqual(meddled);
  });

  it('puts the plugin back and drops its journal when the move cannot be made to last', async () => {
    const { begin } = await previewMigration(home);
    let last = '';
    let hasFailed = false;
    watchEffects(({ kind }) => {
      const fails = last === 'rename' && !hasFailed;
      last = kind;
      hasFailed ||= fails;
      if (fails) throw new Error('The disk is gone');
    });
    await expect(begin()).rejects.toThrow(/^The disk is gone$/);
    expect(pictureOfHome(home)).toEqual(before);
  });
});

describe('a journal of an older release', () => {
  async function leaveOlderJournal(phase: string) {
    await migrateWiring(home);
    const { legacyVsixIdentity: _, nativeRollbackQuarantine: __, ...rest } = JSON.parse(text(OUTER_JOURNAL));
    writeFiles(home, {
      [OUTER_JOURNAL]: JSON.stringify({ ...rest, schemaVersion: 1, legacyVsixExpected: true, phase }),
    });
  }

  it('is rolled back while the extension is there, whatever it says of that', async () => {
    await leaveOlderJournal('vsix-uninstalled');
    await settle(home);
    expect(pictureOfHome(home)).toEqual(before);
  });

  it('waits, once committed, until the extension is gone', async () => {
    await leaveOlderJournal('committed');
    await expect(settle(home)).rejects.toThrow('still has legacy VSIX ownership');
    rmSync(join(home, CURSOR_PATHS.extension), { recursive: true });
    writeFiles(home, { '.cursor/extensions/extensions.json': '[]' });
    await settle(home);
    await expectMigrated();
  });
});
