/*
 * Drives the Antigravity integration in a home folder laid out from a recipe, which says where a
 * plugin is installed, which program there is and whether legacy wiring exists. The tests inspect,
 * plan and apply through the scene, then compare reasons, results and files. `watchEffects`,
 * `disturb` and `dieBefore` reach into the disk effects, the latter two at the one that a pattern
 * names, so that a test can fail, alter the home or stop in the middle of an action.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { dirname } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  ANTIGRAVITY_PATHS,
  smallAntigravityPlugin,
  writeInstalledAntigravityPlugin,
} from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import { describe, expect, test } from 'vitest';
import { antigravityScene, RELEASE, type Recipe } from './testing/antigravity-scene.ts';

/**
 * Paths relative to the home; a scene's `at` makes them absolute. `MANAGED` and `OF_AGY` are the
 * two places where a plugin can be. An update through the current `agy` takes it from the second
 * to the first, so some tests begin in one and look in the other.
 */
const { 'managed-ide': MANAGED, agy: OF_AGY, application: APPLICATION } = ANTIGRAVITY_PATHS;
const ROOT = dirname(MANAGED);
/**
 * The same files that a recipe with `installed` lays out, so a whole old plugin can be recognised
 * by its content.
 */
const OLD = smallAntigravityPlugin('0.9.0');

type Scene = ReturnType<typeof antigravityScene>;

const failDisk = () => {
  throw new Error('The disk is full.');
};

describe('an inspection', () => {
  // An installed plugin counts as enabled only in the row with an older `agy`. In the others the
  // state is null, which means unknown and not disabled.
  test.each<[Recipe, object]>([
    [{}, { detectionKind: 'application', cliAvailable: false, vextalInstalled: false, vextalEnabled: false }],
    [{ installed: 'agy' }, { vextalInstalled: true, vextalVersion: '0.9.0', vextalEnabled: null }],
    [{ program: 'agy' }, { detectionKind: 'cli', hostVersion: '1.3.4', vextalInstalled: false }],
    [
      { program: 'agy', installed: 'agy', isOlder: true },
      { vextalVersion: '0.9.0', vextalEnabled: true },
    ],
    [
      { program: 'agy', installed: 'agy' },
      { vextalInstalled: true, vextalVersion: '0.9.0', vextalEnabled: null },
    ],
    [
      { program: 'agy', installed: 'managed-ide' },
      { vextalInstalled: true, vextalVersion: '0.9.0', vextalEnabled: null },
    ],
  ])('of %j says %j, and writes nothing', async (recipe, expected) => {
    const { inspect } = antigravityScene(recipe);
    // Set after the home is laid out. From here a disk effect throws, so an inspection that wrote
    // anything would fail or report an `inspectionError`.
    watchEffects(failDisk);
    const inspection = await inspect();
    expect(inspection).toMatchObject({ detected: true, ...expected });
    expect(inspection).not.toHaveProperty('inspectionError');
    expect(inspection).not.toHaveProperty('attentionPath');
  });

  test.each<[Recipe, boolean]>([
    [{}, false],
    [{ installed: 'agy' }, true],
    [{ legacy: true }, true],
  ])('without the agent, of %j, finds remains: %s', async (recipe, vextalInstalled) => {
    const { at, inspect, plan } = antigravityScene(recipe);
    // None of these recipes has `agy`, so without the application nothing of the agent is left,
    // while the plugin or the legacy wiring remains and has to be reported.
    rmSync(at(APPLICATION), { recursive: true });
    expect(await inspect()).toMatchObject({ detected: false, vextalInstalled });
    for (const action of ['install', 'uninstall'] as const) {
      expect((await plan(action)).blockedReason).toMatch(/^Antigravity has not been detected/);
    }
  });

  // The two journals fail at different steps: `{` is no JSON at all, while `{}` can be parsed but
  // lacks the expected shape.
  test.each<[string, (scene: Scene) => void, string]>([
    ['a link for the plugin', ({ at }) => symlinkSync(at(APPLICATION), at(MANAGED)), MANAGED],
    [
      'a damaged journal',
      ({ at }) => writeFiles(at(ROOT), { '.vextal.tarrowind-swap.json': '{' }),
      `${ROOT}/.vextal.tarrowind-swap.json`,
    ],
    [
      'a journal of another shape',
      ({ at }) => writeFiles(at(ROOT), { '.vextal.tarrowind-swap.json': '{}' }),
      `${ROOT}/.vextal.tarrowind-swap.json`,
    ],
    [
      'a foreign folder under the name of the backup',
      ({ at }) => writeFiles(at(ROOT), { '.vextal.tarrowind-backup/notes.md': 'mine' }),
      `${ROOT}/.vextal.tarrowind-backup`,
    ],
    [
      'a backup beside the plugin, and no journal',
      ({ at }) => [MANAGED, `${ROOT}/.vextal.tarrowind-backup`].map((folder) => writeFiles(at(folder), OLD)),
      `${ROOT}/.vextal.tarrowind-backup`,
    ],
  ])('that meets %s names the path, changes nothing and allows no plan', async (_, damage, path) => {
    const scene = antigravityScene();
    // An empty recipe need not have this folder, and a link cannot be made without its parent.
    mkdirSync(scene.at(ROOT), { recursive: true });
    damage(scene);
    const before = scene.picture();
    // Null, not false: while the path is unclear, the inspection claims neither that the plugin is
    // there nor that it is absent.
    expect(await scene.inspect()).toMatchObject({
      vextalInstalled: null,
      inspectionError: expect.stringContaining(scene.at(path)),
    });
    expect([(await scene.plan('install')).status, (await scene.plan('uninstall')).status]).toEqual([
      'blocked',
      'blocked',
    ]);
    expect(scene.picture()).toEqual(before);
  });

  // The place looked at depends on the program: with `agy` it is that program's own root.
  test.each<[Recipe, string]>([
    [{}, MANAGED],
    [{ program: 'agy' }, OF_AGY],
  ])("of %j names a foreign folder in the plugin's place, which counts as no plugin", async (recipe, path) => {
    const { at, inspect, plan } = antigravityScene(recipe);
    writeFiles(at(path), { 'notes.md': 'mine' });
    expect(await inspect()).toMatchObject({ vextalInstalled: false, attentionPath: at(path) });
    expect((await plan('install')).status).toBe('blocked');
  });

  test('of two copies says so, and names the one that only its owner can remove', async () => {
    const { at, home, inspect, plan } = antigravityScene({ installed: 'managed-ide' });
    // The recipe fills one root and this call the other, which gives the two copies.
    writeInstalledAntigravityPlugin(home, 'agy');
    const told = { sentence: agentFailures.antigravity.installedTwice, attentionPath: at(MANAGED) };
    expect(await inspect()).toMatchObject(told);
    for (const action of ['update', 'uninstall'] as const) expect(await plan(action)).toMatchObject(told);
  });

  test.each([
    ['missing or unexpected files', { 'notes.md': 'mine' }],
    ['version changed before', smallAntigravityPlugin('1.0.1')],
  ])("keeps the old plugin and the new one's stage beside what took their place: %s", async (reason, other) => {
    const { at, dieBefore, inspect } = antigravityScene({ installed: 'managed-ide' });
    // Stops just before the new plugin is moved into place. By then the old one is already in the
    // backup, so its own place is empty.
    await dieBefore(/^rename .*plugins\/vextal$/, 'update');
    // Built on the release's files, so what stands there is close to the new plugin but not equal
    // to it: one case has a file too many, the other a different version.
    writeFiles(at(MANAGED), { ...RELEASE.files, ...other });
    expect((await inspect()).inspectionError).toMatch(new RegExp(`${reason}.*: ${at(MANAGED)}$`));
    expect(readFiles(at(ROOT, '.vextal.tarrowind-backup'))).toEqual(OLD);
    // Once the place is free again, the next inspection completes the recovery: it restores 0.9.0
    // and clears the backup and the stage.
    rmSync(at(MANAGED), { recursive: true });
    expect((await inspect()).vextalVersion).toBe('0.9.0');
    expect(readdirSync(at(ROOT))).toEqual(['vextal']);
  });
});

describe('a preview', () => {
  // Returns a change for a scene, not a result, so that the tables below can say when it is to
  // happen.
  const withVersion = (version: string) => (scene: Scene) =>
    writeFiles(scene.at(MANAGED), smallAntigravityPlugin(version));
  const inBothRoots = ({ home }: Scene) => writeInstalledAntigravityPlugin(home, 'agy');

  // The release has version 1.0.0, so the three written versions stand for equal, newer and not a
  // version at all. In those rows the recipe is empty and the change itself lays down the plugin.
  test.each<[IntegrationAction, Recipe, (scene: Scene) => void, RegExp]>([
    ['update', { installed: 'managed-ide' }, inBothRoots, /both Antigravity plugin roots.*installing or updating/],
    ['uninstall', { installed: 'managed-ide' }, inBothRoots, /both Antigravity plugin roots.*removing/],
    ['update', { installed: 'agy' }, () => {}, /belongs to the agy manager, but agy is unavailable/],
    ['uninstall', { installed: 'agy' }, () => {}, /belongs to the Antigravity CLI manager, but agy is unavailable/],
    [
      'update',
      { installed: 'agy', program: 'agy' },
      ({ at }) => symlinkSync(at('mine'), at(OF_AGY, 'mine')),
      /contains a symlink/,
    ],
    ['update', {}, withVersion('1.0.0'), /already installed in Antigravity/],
    ['update', {}, withVersion('1.1.0'), /refused to downgrade/],
    ['install', {}, withVersion('latest'), /is not an owned native Vextal Antigravity plugin/],
    ['uninstall', {}, () => {}, /^No exact Tarrowind-owned/],
    ['repair', { installed: 'managed-ide' }, () => {}, /repair is currently limited/],
  ])('of %s on %j is refused (%#)', async (action, recipe, change, reason) => {
    const scene = antigravityScene(recipe);
    change(scene);
    expect((await scene.plan(action)).blockedReason).toMatch(reason);
  });

  // Gives the same path with the same content but as a different folder, so only a check of the
  // folder's identity can notice. The first folder is kept as `moved`, since its file number could
  // be given to the copy if it were deleted.
  function swapFolder({ at }: Scene): void {
    renameSync(at(MANAGED), at('moved'));
    cpSync(at('moved'), at(MANAGED), { recursive: true });
  }

  // Each change happens between the plan and its use, so what was true in the preview must be
  // checked again when the plan is applied.
  test.each<[IntegrationAction, Recipe, (scene: Scene) => void, RegExp]>([
    ['install', {}, withVersion('0.5.0'), /appeared after preview/],
    ['install', { program: 'agy' }, inBothRoots, /appeared after preview/],
    ['update', { installed: 'managed-ide' }, inBothRoots, /appeared after preview/],
    ['update', { installed: 'managed-ide' }, withVersion('0.9.1'), /version changed after preview/],
    ['update', { installed: 'managed-ide' }, swapFolder, /plugin changed after preview/],
    ['update', { installed: 'managed-ide', legacy: true }, swapFolder, /plugin changed after preview/],
    ['update', { installed: 'managed-ide' }, ({ at }) => rmSync(at(MANAGED), { recursive: true }), /disappeared/],
    ['uninstall', { installed: 'managed-ide' }, ({ at }) => writeFiles(at(MANAGED), { extra: 'x' }), /tree changed/],
    ['uninstall', { installed: 'managed-ide' }, inBothRoots, /alternate Antigravity Vextal plugin root already exists/],
  ])('of %s on %j no longer holds once the home has changed (%#)', async (action, recipe, change, reason) => {
    const scene = antigravityScene(recipe);
    const plan = await scene.plan(action);
    change(scene);
    const before = scene.picture();
    // A refusal may come as a result with an `error` or as a rejected promise. `String` turns the
    // second into text, so one pattern serves both.
    expect(await scene.manager.applyPlan(plan).then(({ error }) => error, String)).toMatch(reason);
    // `before` was taken after the change, so this shows that the refused plan itself added and
    // removed nothing.
    expect(scene.picture()).toEqual(before);
  });

  test('through agy no longer holds once that is no longer the program', async () => {
    const { manager, plan, at } = antigravityScene({ program: 'agy' });
    const install = await plan('install');
    // The plan holds a command for `agy`. With another program chosen, that command no longer
    // fits, and the call rejects instead of returning a failed step.
    await manager.setExecutableOverride('antigravity', at(APPLICATION));
    await expect(manager.applyPlan(install)).rejects.toThrow('no longer matches the native command allowlist');
  });
});

describe('through agy', () => {
  test.each([false, true])('the new plugin is on the disk before the old one goes (legacy: %s)', async (legacy) => {
    const { at, carryOut } = antigravityScene({ installed: 'agy', program: 'agy', legacy });
    const flushed: string[] = [];
    // Turns false when the old folder is renamed into its archive, so `flushed` holds only what
    // reached the disk while the old plugin was still in place.
    let isOldWhole = true;
    watchEffects(({ kind, path }) => {
      if (kind === 'rename' && path.includes('native-update')) isOldWhole = false;
      if (kind === 'flush' && isOldWhole) flushed.push(path);
    });
    expect((await carryOut('update')).error).toBeUndefined();
    // The folders are listed beside the files because a flushed file can still be lost in a power
    // cut if the entry in its folder is not flushed. Further flushes are allowed.
    const paths = [...Object.keys(RELEASE.files), 'dist/hooks', 'dist', '.'].map((way) => at(MANAGED, way));
    expect(flushed).toEqual(expect.arrayContaining(paths));
  });

  test('an update keeps a file that agy adds of its own accord', async () => {
    const { at, disturb } = antigravityScene({ installed: 'agy', program: 'agy' });
    const add = () => writeFiles(at(MANAGED), { receipt: 'of agy' });
    // `add` runs while the plugin's files are being created, and so plays the part of an `agy`
    // that writes a receipt of its own.
    expect((await disturb('update', /^create .*mcp-server/, add)).error).toBeUndefined();
    expect(readFiles(at(MANAGED))).toEqual({ ...RELEASE.files, receipt: 'of agy' });
    // The old root is empty afterwards, and the new one holds the plugin without any stage or
    // backup.
    expect([OF_AGY, MANAGED].map((path) => readdirSync(at(dirname(path))))).toEqual([[], ['vextal']]);
  });

  test('an update leaves one copy, once its owner has removed the one of two that was shown', async () => {
    const { at, carryOut, home, inspect } = antigravityScene({ installed: 'managed-ide', program: 'agy' });
    writeInstalledAntigravityPlugin(home, 'agy');
    // Follows the advice of the inspection literally: the path it names is the one that the owner
    // deletes.
    rmSync((await inspect()).attentionPath!, { recursive: true });
    expect((await carryOut('update')).error).toBeUndefined();
    expect([existsSync(at(OF_AGY)), readFiles(at(MANAGED))]).toEqual([false, RELEASE.files]);
  });

  test("after a kill, a plugin of somebody else's stays in the root that agy did not fill", async () => {
    const { at, dieBefore, inspect } = antigravityScene({ installed: 'agy', program: 'agy', isOlder: true });
    await dieBefore(/^create .*mcp-server/, 'update');
    // It bears the plugin's name, yet the name alone must not make it ours to remove.
    const own = { 'plugin.json': '{"name":"vextal"}', 'notes.md': 'mine' };
    writeFiles(at(MANAGED), own);
    expect(await inspect()).toHaveProperty('attentionPath', at(MANAGED));
    // The old plugin is whole in the root of `agy`, and the foreign one has kept both of its
    // files.
    expect([OF_AGY, MANAGED].map((path) => readFiles(at(path)))).toEqual([OLD, own]);
  });

  test('a removal takes away what an older agy has left, and keeps it', async () => {
    const { at, carryOut } = antigravityScene({ installed: 'agy', program: 'agy' });
    expect((await carryOut('uninstall')).error).toBeUndefined();
    expect(existsSync(at(OF_AGY))).toBe(false);
    // The archive's name varies, so it is found by a pattern; the plugin lies in a folder `plugin`
    // inside it.
    expect(readFiles(globSync(at('.gemini/vextal-tarrowind-backups/*/plugin'))[0]!)).toEqual(OLD);
  });
});

test.each<Recipe>([
  { installed: 'managed-ide' },
  { installed: 'managed-ide', legacy: true },
  { installed: 'agy', program: 'agy' },
])('an update of %j keeps all that its owner had put into the old folder', async (recipe) => {
  const { at, carryOut } = antigravityScene(recipe);
  const added = { 'skills/mine/SKILL.md': 'Written by me.' };
  // `installed` also serves as the key of the root, so the added file lands in the very folder
  // that the update replaces.
  writeFiles(at(ANTIGRAVITY_PATHS[recipe.installed!]), added);
  expect((await carryOut('update')).error).toBeUndefined();
  const [archive] = globSync(at('.gemini/vextal-tarrowind-backups/antigravity-native-update-*'));
  // The archive must hold the old plugin together with the addition. The whole folder is moved,
  // not just the files known to belong to the plugin.
  expect(readFiles(archive!)).toEqual({ ...OLD, ...added });
});

test.each(['update', 'uninstall'] as const)('an %s that could keep nothing is not offered', async (action) => {
  const { at, plan } = antigravityScene({ installed: 'managed-ide' });
  const attentionPath = at('.gemini/vextal-tarrowind-backups');
  // A plain file under the name of the archive folder keeps that folder from being made. The plan
  // has to find this out before anything is moved.
  writeFiles(at('.gemini'), { 'vextal-tarrowind-backups': 'in the way' });
  expect(await plan(action)).toMatchObject({ status: 'blocked', attentionPath });
});

describe("in the app's own root", () => {
  test('an install makes its folders and files private', async () => {
    const { at, carryOut, picture } = antigravityScene();
    // Without `.gemini`, the install has to create the whole chain of folders itself.
    rmSync(at('.gemini'), { recursive: true });
    expect(await carryOut('install')).toMatchObject({
      ok: true,
      stepResults: [{ step: { args: ['install-verified-plugin', at(MANAGED)] } }],
    });
    expect(readFiles(at(MANAGED))).toEqual(RELEASE.files);
    const entries = Object.entries(picture()).filter(([path]) => path.startsWith(MANAGED));
    // Collects the entries with other modes, so that a failure shows which they are. An empty list
    // would also result from no entries at all, which the comparison of the files above rules out.
    expect(entries.filter(([, entry]) => !/^(folder 700|file 600)/.test(entry))).toEqual([]);
  });

  // The root is chosen by where the plugin already is, not by which program could be used now.
  test('an update stays there although agy has come, and leaves nothing beside the plugin', async () => {
    const { at, carryOut } = antigravityScene({ installed: 'managed-ide', program: 'agy' });
    expect((await carryOut('update')).error).toBeUndefined();
    expect(readFiles(at(MANAGED))).toEqual(RELEASE.files);
    expect(readdirSync(at(ROOT))).toEqual(['vextal']);
    expect(existsSync(at(OF_AGY))).toBe(false);
  });

  // The patterns follow the course of an update: new files are written, the journal is put in
  // place, the old plugin goes to the backup and the new one takes its place. In the last case the
  // old one has to be brought back from the backup.
  test.each([
    /^write .*mcp-server/,
    /^rename .*swap\.json/,
    /^rename .*tarrowind-backup/,
    /^rename .*plugins\/vextal$/,
  ])('an update whose disk fails at %s leaves the old plugin, and nothing beside it', async (effect) => {
    const { at, disturb } = antigravityScene({ installed: 'managed-ide' });
    expect((await disturb('update', effect, failDisk)).stepResults).toMatchObject([
      { errorCode: 'MANAGED_INSTALL_FAILED', stderr: 'The disk is full.' },
    ]);
    expect(readFiles(at(MANAGED))).toEqual(OLD);
    expect(readdirSync(at(ROOT))).toEqual(['vextal']);
  });

  test('a removal moves the plugin into an archive, and back if it fails after the move', async () => {
    const { at, carryOut, disturb } = antigravityScene({ installed: 'managed-ide' });
    // This flush comes after the plugin was moved into the archive, so the failure can only be
    // made good by moving it back.
    expect((await disturb('uninstall', /^flush .*antigravity-native-uninstall/, failDisk)).stepResults).toMatchObject([
      { errorCode: 'MANAGED_UNINSTALL_FAILED' },
    ]);
    expect(readFiles(at(MANAGED))).toEqual(OLD);

    // The path of the archive is known only from the text of the step, so the words before it must
    // stay as they are.
    const archive = (await carryOut('uninstall')).stepResults[0]?.stdout.split('reversible archive: ')[1];
    expect(dirname(archive!)).toBe(at('.gemini/vextal-tarrowind-backups'));
    expect(readFiles(`${archive}/plugin`)).toEqual(OLD);
    expect(existsSync(at(MANAGED))).toBe(false);
  });

  test('a removal says where the plugin is when it cannot move it back', async () => {
    const { at, disturb } = antigravityScene({ installed: 'managed-ide' });
    // One added space makes the archived plugin differ from what was moved. It is then not put
    // back, and the error has to tell the user where it lies.
    const edit = () => appendFileSync(globSync(at('.gemini/*/*/plugin/plugin.json'))[0]!, ' ');
    expect((await disturb('uninstall', /^flush .*antigravity-native-uninstall/, edit)).error).toContain(
      `reversible archive preserved at ${at('.gemini/vextal-tarrowind-backups')}`,
    );
  });

  test('a removal says that the agent is still at work when it brings the plugin back', async () => {
    const { at, disturb } = antigravityScene({ installed: 'managed-ide' });
    // Writes into the place just emptied, as an agent that is still running might, so the removal
    // finds the plugin there again.
    const bringBack = () => writeFiles(at(MANAGED), { 'plugin.json': '{}' });
    expect(await disturb('uninstall', /^flush .*antigravity-native-uninstall/, bringBack)).toHaveProperty(
      'sentence',
      agentFailures.antigravity.stillActive,
    );
  });
});

// The same recipe with legacy wiring does update above, where the plan is asked for as a user's
// action. Only the maintenance plan, which no one sees beforehand, has to be blocked.
test.each([
  [true, 'blocked'],
  [false, 'ready'],
])('an update that nobody previews never migrates (legacy wiring: %s)', async (legacy, status) => {
  const { manager } = antigravityScene({ installed: 'managed-ide', legacy });
  await manager.inspectAll();
  const plan = await manager.prepareMaintenanceUpdatePlan('antigravity');
  await manager.discardPlan(plan);
  expect(plan.status).toBe(status);
});
