/** With the stand-in `agy` as a process, and the releases that the stand-in service publishes. */
import { existsSync, globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { ANTIGRAVITY_PATHS, smallAntigravityPlugin } from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import type { AgySettings } from '@tarrowind/stand-ins/agents/plugins/agy-plugins.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test } from 'vitest';
import { agentsScene } from '../../testing/agents-scene.ts';
import { pictureOfHome } from '../../testing/home-picture.ts';
import { spawnManager } from '../../testing/spawn-manager.ts';
import { confinedRunner, inspect, preview, testManager } from '../../testing/test-manager.ts';
import { layOutHome, type Recipe } from './testing/antigravity-scene.ts';

async function agyScene(recipe: Recipe) {
  const { home, standIn, temporaryFiles } = await agentsScene();
  layOutHome(home, recipe);
  const { agy } = standInAgents();
  // The other agents would only cost time.
  const manager = testManager({
    runner: (program, args, options) =>
      confinedRunner([program, ...args].includes(agy.program) || program === 'agy' ? program : 'none', args, options),
  });
  return {
    agy,
    home,
    standIn,
    temporaryFiles,
    plugin: join(home, ANTIGRAVITY_PATHS[recipe.isOlder ? 'agy' : 'managed-ide']),
    inspect: () => inspect(manager, 'antigravity'),
    picture: () => Object.entries(pictureOfHome(home)).filter(([path]) => /^\.gemini\/(?!.*stand-in)/.test(path)),
    // Inspects and plans afresh on each call, so a later action starts from what the earlier one
    // left on disk.
    async carryOut(action: 'install' | 'update' | 'uninstall') {
      await manager.inspectAll();
      return manager.applyPlan(await preview(manager, action, 'antigravity'));
    },
  };
}

test.each<[string, Recipe]>([
  ['agy', {}],
  ['agy, where an older one has installed it', { installed: 'agy' }],
  ['an older agy', { isOlder: true }],
])('installs, updates and removes the published plugin with %s', async (_, recipe) => {
  const { carryOut, inspect, standIn, plugin, temporaryFiles } = await agyScene(recipe);
  expect((await carryOut('install')).error).toBeUndefined();
  // Nothing newer than the installed release is published yet. The same action succeeds two lines
  // on, once 1.1.0 is out.
  expect((await carryOut('update')).error).toMatch(/No update is needed/);
  await standIn.publishPlugin({ version: '1.1.0', host: 'antigravity' });
  expect((await carryOut('update')).error).toBeUndefined();
  expect(await inspect()).toMatchObject({ vextalInstalled: true, vextalVersion: '1.1.0', vextalEnabled: true });
  expect(temporaryFiles()).toEqual([]);

  // Must be read before the uninstall, which takes the folder away. The archive is then held
  // against these contents.
  const files = readFiles(plugin);
  // The step's output names the archive, so its path is cut from the text that follows the label.
  const archive = (await carryOut('uninstall')).stepResults[0]?.stdout.split(/reversible archive: /i)[1];
  expect(readFiles(`${archive}/plugin`)).toEqual(files);
  expect((await inspect()).vextalInstalled).toBe(false);
});

test('an install that leaves out a file brings back the wiring and the old plugin', async () => {
  const { agy, carryOut, picture } = await agyScene({ installed: 'agy', legacy: true });
  const before = picture();
  // The first failure: `agy` runs through but one file is missing, which only the verification
  // afterwards can notice.
  agy.home.change<AgySettings>({ leavesOut: 'rules/vextal.md' });
  expect((await carryOut('install')).stepResults).toMatchObject([{ errorCode: 'NATIVE_INSTALL_VERIFY_FAILED' }]);
  expect(picture()).toEqual(before);

  // Taken back, so that the second failure has the exit code as its only cause.
  agy.home.change<AgySettings>({ leavesOut: '' });
  // The second failure: the command has its effect and still ends with 3, so there is something to
  // roll back. The picture from the start serves again, since the first rollback restored it.
  agy.fault('plugin install', { exitCode: 3, effect: true });
  expect((await carryOut('install')).stepResults).toMatchObject([{ exitCode: 3 }]);
  expect(picture()).toEqual(before);
});

test('does not take the word of agy for what it has done', async () => {
  const { agy, carryOut, plugin } = await agyScene({ installed: 'agy', isOlder: true });
  // The reverse case: `agy` reports success and has done nothing, so 0.9.0 must still be there,
  // file for file.
  agy.fault('plugin install', { effect: false });
  expect((await carryOut('update')).error).toContain('Native Antigravity plugin verification failed');
  expect(readFiles(plugin)).toEqual(smallAntigravityPlugin('0.9.0'));

  // From here on the list claims that the plugin is installed, whatever is on disk. The uninstall
  // must report that as a failure, yet still name the archive it made.
  agy.fault('plugin list', { stdout: '[{"name":"vextal","installed":true}]' });
  expect((await carryOut('uninstall')).stepResults).toMatchObject([
    {
      errorCode: 'ANTIGRAVITY_UNINSTALL_VERIFY_FAILED',
      stderr: 'Antigravity returned success, but the Vextal plugin is still registered as installed',
      stdout: expect.stringContaining('Reversible archive: '),
    },
  ]);
  // The folder stays away despite the reported error: this failure does not bring the plugin back.
  expect(existsSync(plugin)).toBe(false);
});

test('changes nothing beside an agy that has outlived the app, and rolls back once it has ended', async () => {
  const { agy, home, inspect, picture, plugin } = await agyScene({ installed: 'agy', legacy: true });
  const before = picture();
  // As long as this folder exists, `agy` does not end. Removing it further down lets it go.
  const hold = temporaryFolder();
  agy.home.change<AgySettings>({ waitsWhile: hold });
  // A process of its own, as it has to be killed while the `agy` it started lives on.
  const app = spawnManager('apply', 'antigravity', 'update');
  // 0.9.0 lies in the root of `agy`, while `plugin` is in that of `managed-ide`. The folder is
  // thus absent at first, and its appearance shows that the new install has begun to write.
  await expect.poll(() => existsSync(plugin)).toBe(true);
  await app.kill();

  // The half-done state. An inspection that finds `agy` still running has to report it and leave
  // this exactly as it is.
  const meanwhile = picture();
  expect((await inspect()).inspectionError).toMatch(/^Vextal transaction recovery failed: .*is still running/);
  expect(picture()).toEqual(meanwhile);

  // A file that belongs to neither release. The rollback has to clear the folder without losing
  // it, so it must turn up once among the backups.
  writeFiles(plugin, { 'unknown.txt': 'not of the release' });
  rmSync(hold, { recursive: true });
  // Polled because `agy` ends in its own time; the inspections before that go on reporting the
  // failure. The first one after it carries out the rollback.
  await expect.poll(async () => (await inspect()).vextalVersion).toBe('0.9.0');
  expect(picture()).toEqual(before);
  expect(globSync(join(home, '.gemini/vextal-tarrowind-backups/*/unknown.txt'))).toHaveLength(1);
});
