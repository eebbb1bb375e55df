/** With the stand-in of Cursor as a process, the published plugin from the stand-in service, and real kills. */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, watch } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual, promisify } from 'node:util';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { ourShareOf } from '@tarrowind/shared/testing/share-of-run.ts';
import {
  CURSOR_PATHS,
  OWN_CURSOR_HOOK,
  OWN_CURSOR_SERVER,
  smallCursorPlugin,
  writeCleanCursor,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test } from 'vitest';
import { agentsScene } from '../../testing/agents-scene.ts';
import { pictureOfHome } from '../../testing/home-picture.ts';
import { spawnManager } from '../../testing/spawn-manager.ts';
import { carryOut, inspect, preview, testManager } from '../../testing/test-manager.ts';

const OLD = smallCursorPlugin('0.9.0');

/** Version 0.9.0 is installed, and 1.0.0 published. */
async function cursorScene({ legacy = false } = {}) {
  const scene = await agentsScene();
  const { home } = scene;
  writeCleanCursor(home);
  writeInstalledCursorPlugin(home, { launcher: !legacy });
  if (legacy) writeLegacyCursor(home);
  // Each inspection would otherwise start the three other agents as well.
  const { cursor } = standInAgents();
  mkdirSync(join(home, 'bin'));
  symlinkSync(cursor.program, join(home, 'bin', 'cursor'));
  process.env.PATH = process.env.PATH?.replaceAll(AGENTS_FOLDER, join(home, 'bin'));
  const manager = testManager();
  await manager.inspectAll();
  const plugin = join(home, CURSOR_PATHS.plugin);
  const cursorsOwn = ([path]: [string, string]) => /^\.(cursor|local)\b/.test(path) && !path.includes('stand-in');
  return {
    ...scene,
    manager,
    cursor,
    plugin,
    local: join(plugin, '..'),
    // A function, so that each call shows the home at that moment and two calls can be compared.
    picture: () => Object.fromEntries(Object.entries(pictureOfHome(home)).filter(cursorsOwn)),
    backups: () => readFiles(join(home, '.cursor/vextal-tarrowind-backups')),
    read: (path: string) => readFileSync(join(home, path), 'utf8'),
  };
}

test('whoever finds the manifest during an update finds every other file whole', async () => {
  const { plugin } = await cursorScene();
  // The inode tells one manifest from its replacement even when the path is the same. It is read
  // as a bigint, since a large number would be rounded otherwise, and is undefined when there is
  // no manifest.
  const manifestNow = () =>
    statSync(join(plugin, '.cursor-plugin/plugin.json'), { bigint: true, throwIfNoEntry: false })?.ino;
  const seen = new Set<string>();
  let isRunning = true;
  // The flag falls on failure as well, so the loop below ends whatever becomes of the process.
  const outcome = spawnManager('apply', 'cursor', 'update').outcome.finally(() => {
    isRunning = false;
  });
  // Everything in the loop's body is synchronous. Without this pause between rounds, the end of
  // the process would not be noticed and the loop would not stop.
  for (; isRunning; await nextTurn()) {
    const manifest = manifestNow();
    let files: FolderContents | undefined;
    try {
      // The pattern names what to leave out: temporaries of the publishing, which may stand beside
      // the finished files.
      files = readFiles(plugin, /\.publish$|tarrowind-/);
    } catch {
      // The folder was moved away under the reader.
    }
    if (!manifest) seen.add('no plugin');
    else if (manifest === manifestNow()) seen.add(JSON.stringify(files && Object.entries(files).sort()));
  }
  expect(await outcome).toMatchObject({ ok: true });
  const [before, after] = [OLD, readFiles(plugin)].map((files) => JSON.stringify(Object.entries(files).sort()));
  // The new state is added by hand, because the process may end before the loop sees it. The old
  // state and the gap without a plugin must have been observed, and any fourth state, such as a
  // manifest beside missing files, fails the test.
  expect(seen.add(after!)).toEqual(new Set([before, 'no plugin', after]));
});

// The limit is 15 minutes, as each round runs an update in a process of its own and then an
// inspection.
test('killed again and again at random, an update leaves the old plugin or the new', { timeout: 900_000 }, async () => {
  const { home, manager, plugin, local, picture, backups } = await cursorScene();
  /** Runs the update, and kills it once the plugins' folder has changed so many times. Gives how often it did. */
  async function update(killAt = Infinity): Promise<number> {
    // Puts version 0.9.0 back, so that a round does not start from what the one before it left.
    rmSync(plugin, { recursive: true });
    writeInstalledCursorPlugin(home);
    let changes = 0;
    const running = spawnManager('apply', 'cursor', 'update');
    // The count passes `killAt` once, so there is one kill at most. With the default of Infinity
    // there is none, and the run yields the full number of changes.
    const watcher = watch(local, () => ++changes === killAt && void running.kill());
    await running.outcome.finally(() => watcher.close());
    return changes;
  }
  const before = picture();
  const changes = await update();
  const after = picture();
  // If the two pictures were equal, the check in the loop below would prove nothing about which
  // version was left.
  expect(after).not.toEqual(before);

  let undone = 0;
  for (const round of ourShareOf([...Array(20).keys()])) {
    // Divides the update into 20 equal stretches and picks a random point in each. With 40
    // changes, round 3 and a random 0.5, it is 3.5 / 20 * 40 = 7, so the kill comes at change 8.
    // The result lies between 1 and `changes`.
    const killAt = 1 + Math.floor(((round + Math.random()) / 20) * changes);
    await update(killAt);
    const story = `killed at change ${killAt} of ${changes}`;
    // Comes before the picture, because it is the inspection that brings an interrupted update to
    // rest.
    expect((await inspect(manager, 'cursor')).inspectionError, story).toBeUndefined();
    expect([before, after], story).toContainEqual(picture());
    // Names with a leading dot would be unfinished work left among the backups.
    expect(Object.keys(backups()).filter((path) => path.startsWith('.'))).toEqual([]);
    // Counts the rounds that ended with the old plugin. Were there none, the kills might all have
    // come after the update was complete.
    if (isDeepStrictEqual(picture(), before)) undone++;
  }
  expect(undone, 'every kill came too late to prove anything').toBeGreaterThan(0);
});

test("a migration keeps what is the user's, and every old byte in its backup", async () => {
  const { home, manager, cursor, backups, read, temporaryFiles } = await cursorScene({ legacy: true });
  const old = readFiles(home, /^(?!\.cursor|\.local)|extensions\.json$|house-style|stand-in/);
  expect((await carryOut(manager, 'update', 'cursor')).error).toBeUndefined();

  // Parsing and writing again removes differences in spacing but keeps the order of the keys, so a
  // reordered file of the user's would fail here.
  const inOrder = (path: string) => JSON.stringify(JSON.parse(read(path)));
  expect([inOrder('.cursor/hooks.json'), inOrder('.cursor/mcp.json')]).toEqual([
    JSON.stringify({ version: 1, hooks: { afterFileEdit: [OWN_CURSOR_HOOK] } }),
    JSON.stringify({ mcpServers: { orders: OWN_CURSOR_SERVER, docs: { url: 'https://docs.example/mcp' } } }),
  ]);
  expect(readdirSync(join(home, '.cursor/rules'))).toEqual(['house-style.mdc']);
  // The launcher is run as a program, which shows that it can be executed and reaches the new
  // version, not merely that it exists.
  expect((await promisify(execFile)(join(home, CURSOR_PATHS.launcher), ['--version'])).stdout).toContain('1.0.0');
  expect((await cursor.run(['--list-extensions', '--show-versions'])).stdout.trim()).toBe('');
  // Compares contents without paths, as the files lie under other names in the backup.
  expect(Object.values(backups())).toEqual(expect.arrayContaining(Object.values(old)));
  expect(await inspect(manager, 'cursor')).not.toHaveProperty('inspectionWarning');
  expect(temporaryFiles()).toEqual([]);
});

test('if Cursor keeps the extension, all comes back; if it fails but removes it, the update succeeds', async () => {
  const { manager, cursor, picture } = await cursorScene({ legacy: true });
  const before = picture();
  // The command fails and the extension stays, so the update has to take back what it had done.
  cursor.fault('--uninstall-extension', { exitCode: 1 });
  const { stepResults } = await carryOut(manager, 'update', 'cursor');
  expect(stepResults.at(-1)?.errorCode).toBe('CURSOR_VSIX_STILL_INSTALLED');
  expect(picture()).toEqual(before);

  // With `effect` the extension does go, though the command still exits with 1. The outcome is
  // judged by what is installed, not by the exit code.
  cursor.fault('--uninstall-extension', { exitCode: 1, effect: true });
  expect((await carryOut(manager, 'update', 'cursor')).error).toBeUndefined();
  expect(await inspect(manager, 'cursor')).toMatchObject({ vextalVersion: '1.0.0' });
});

test('an edit after the preview is met with a refusal, and no refused plan leaves its download', async () => {
  const { home, manager, picture, read, temporaryFiles } = await cursorScene({ legacy: true });
  const plan = await preview(manager, 'update', 'cursor');
  // Changes one key in the user's own file, after the plan was made and before it is applied.
  writeFiles(home, { '.cursor/mcp.json': read('.cursor/mcp.json').replace('docs', 'handbook') });
  // Taken after the edit, so that the refusal has to leave the edit in place too.
  const before = picture();
  await expect(manager.applyPlan(plan)).rejects.toThrow('Cursor legacy integration state changed after preview');
  expect((await preview(manager, 'repair', 'cursor')).blockedReason).toContain('Use Update rather than Repair');
  // The second value shows that the refusal came before any backup was started.
  expect([picture(), existsSync(join(home, '.cursor/vextal-tarrowind-backups'))]).toEqual([before, false]);
  expect(temporaryFiles()).toEqual([]);
});

test("a stranger's file in a half-made plugin is kept aside, and the old plugin comes back", async () => {
  const { manager, plugin, local } = await cursorScene();
  // The last argument picks the step at which the process is stopped, here the making of the
  // `rules` folder. An undefined outcome means that it ended without giving a result.
  expect(await spawnManager('apply', 'cursor', 'update', 'mkdir .*local/vextal/rules').outcome).toBeUndefined();
  writeFiles(plugin, { 'notes.md': 'Mine.' });
  expect(await inspect(manager, 'cursor')).toMatchObject({ vextalVersion: '0.9.0' });
  // In sorted order a leading dot comes before letters, so the folder that was set aside is first
  // and `vextal` second. A further leftover would show up in `others`.
  const [rejected = '', ...others] = readdirSync(local).sort();
  expect([rejected, others]).toEqual([expect.stringMatching(/^\.vextal\.tarrowind-rejected-/), ['vextal']]);
  expect([readFiles(join(local, rejected))['notes.md'], readFiles(plugin)]).toEqual(['Mine.', OLD]);
});

test('a removal moves the plugin and the launcher into an archive', async () => {
  const { home, manager, plugin, read } = await cursorScene();
  const launcher = read(CURSOR_PATHS.launcher);
  const { stepResults } = await carryOut(manager, 'uninstall', 'cursor');
  // The archive's path is read out of the success message, so this test depends on the wording in
  // `uninstallCursorLocalPlugin`.
  const archive = stepResults[0]!.stdout.split('reversible archive: ')[1]!;
  // The plugin's files are compared in full, and the launcher's folder must hold that one file
  // with its old text.
  expect([readFiles(join(archive, 'plugin')), readFiles(join(archive, 'launcher'))]).toEqual([
    OLD,
    { vextal: launcher },
  ]);
  expect([existsSync(plugin), existsSync(join(home, CURSOR_PATHS.launcher))]).toEqual([false, false]);
});

test('an update that was killed between the files of an overlay is finished by the next', async () => {
  const { home, manager, plugin, read } = await cursorScene();
  writeRetiredImport(home, { active: true });
  // Stops the update when one file of the overlay is about to be created, so that the overlay is
  // left part old, part new.
  expect(await spawnManager('apply', 'cursor', 'update', 'create .*hooks.json.*overlay').outcome).toBeUndefined();
  // The plugin itself is back at the old version, while the overlay is reported as stale and left
  // for the next update.
  expect(await inspect(manager, 'cursor')).toMatchObject({ vextalVersion: '0.9.0', cursorBackendOverlayStale: true });

  expect((await carryOut(manager, 'update', 'cursor')).error).toBeUndefined();
  expect(await inspect(manager, 'cursor')).not.toHaveProperty('cursorBackendOverlayStale');
  const { args, env } = JSON.parse(read(`${CURSOR_PATHS.cachedImport}/.mcp.json`)).mcpServers.vextal;
  // Both paths must lead into the installed plugin's folder, so the cached import starts the same
  // server as the plugin.
  expect(args).toEqual([join(plugin, 'runtime/launch.sh'), join(plugin, 'dist/mcp-server.js')]);
  expect(env).toMatchObject({ VEXTAL_HOST: 'cursor', VEXTAL_AGENT_VERSION: '1.0.0' });
});
