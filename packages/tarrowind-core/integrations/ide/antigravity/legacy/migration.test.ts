import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  ANTIGRAVITY_PATHS,
  OWN_ANTIGRAVITY_HOOK,
  OWN_ANTIGRAVITY_SERVER,
} from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import { json } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { expect, test } from 'vitest';
import { antigravityScene, RELEASE } from '../testing/antigravity-scene.ts';
import { journalPath } from './journal-place.ts';

const PLUGIN = ANTIGRAVITY_PATHS['managed-ide'];
const SERVERS = '.gemini/config/mcp_config.json';
const HOOKS = '.gemini/antigravity/hooks.json';
const BEFORE_LAST_MOVE = /^rename .*skills\/\.vextal\.vextal-tarrowind-hold/;

const legacyScene = () => antigravityScene({ installed: 'managed-ide', legacy: true });

test("takes out exactly our wiring, keeps the user's with its mode, and backs up every byte", async () => {
  const { home, at, carryOut } = legacyScene();
  chmodSync(at(SERVERS), 0o666);
  // A list of files says nothing of these, and they must not stop the old trees from going.
  for (const folder of [PLUGIN, '.gemini/antigravity/skills/vextal']) mkdirSync(at(folder, 'empty'));
  const wiring = readFiles(home, /plugins/);

  const { error, stepResults } = await carryOut('update');
  expect(error).toBeUndefined();
  expect(readFiles(home, /plugins|backups/)).toEqual({
    [SERVERS]: json({ theme: 'dark', mcpServers: { orders: OWN_ANTIGRAVITY_SERVER } }),
    [HOOKS]: json({ hooks: { PostToolUse: [OWN_ANTIGRAVITY_HOOK] } }),
  });
  expect(statSync(at(SERVERS)).mode & 0o777).toBe(0o666);
  expect(readFiles(at(PLUGIN))).toEqual(RELEASE.files);
  expect(readdirSync(at(dirname(PLUGIN)))).toEqual(['vextal']);

  const backup = stepResults[1]!.stdout.replace('Backed up legacy Antigravity integration at ', '');
  expect(readFiles(`${backup}/home`)).toEqual(wiring);
  expect(JSON.parse(readFileSync(`${backup}/manifest.json`, 'utf8'))).toMatchObject({
    files: [{ path: SERVERS, action: 'edit' }, { action: 'remove' }, { path: HOOKS, action: 'edit' }],
    directories: [{ files: [{ path: 'vextal_search.json' }] }, {}, { files: [{ path: 'SKILL.md' }] }],
  });
});

test.each([
  ['since the preview', /^rename .*native-rollback/],
  ['while the files before it are moved', /^rename .*antigravity\/\.mcp_config\.json\.vextal-tarrowind-hold/],
  ['in the very moment of its move', /^rename .*\.hooks\.json\.vextal-tarrowind-hold/],
])('keeps an edit that a file gets %s, and undoes all else', async (_, moment) => {
  const { at, disturb, picture, inspect } = legacyScene();
  const before = picture();
  const edited = `${readFileSync(at(HOOKS), 'utf8')}\n`;
  expect((await disturb('update', moment, () => writeFileSync(at(HOOKS), edited))).stepResults).toMatchObject([
    { success: true },
    { errorCode: 'LEGACY_MIGRATION_FAILED' },
  ]);
  expect(readFileSync(at(HOOKS), 'utf8')).toBe(edited);
  expect(picture()).toEqual({ ...before, [HOOKS]: expect.any(String) });
  expect(await inspect()).not.toHaveProperty('inspectionError');
});

test('never writes over a file that Antigravity has made anew meanwhile', async () => {
  const { at, disturb } = legacyScene();
  expect(
    (await disturb('update', /^create .*\.hooks\.json\..*\.tmp/, () => writeFileSync(at(HOOKS), '{"new":true}'))).error,
  ).toMatch(/changed immediately before migration.*native rollback needs attention/);
  expect(readFileSync(at(HOOKS), 'utf8')).toBe('{"new":true}');
});

test('does not begin with a plugin that has a file whose name no journal can hold, and names it', async () => {
  const { at, carryOut, picture, inspect } = legacyScene();
  writeFileSync(at(PLUGIN, 'my\\notes.md'), 'mine');
  const before = picture();
  expect(await carryOut('update')).toMatchObject({
    status: 'blocked',
    error: expect.stringContaining(at(PLUGIN, 'my\\notes.md')),
  });
  expect(picture()).toEqual(before);
  expect(await inspect()).not.toHaveProperty('inspectionError');
});

test('a first install that dies in the migration leaves no plugin', async () => {
  const { dieBefore, picture, inspect } = antigravityScene({ legacy: true });
  const before = picture();
  await dieBefore(BEFORE_LAST_MOVE, 'install');
  expect((await inspect()).vextalInstalled).toBe(false);
  expect(picture()).toEqual(before);
});

test.each([
  ['gone', (path: string) => rmSync(path)],
  ['as it was', (path: string, original: string) => writeFileSync(path, original)],
])('a rollback puts back all that it can, names what was edited, and finishes once that is %s', async (_, mend) => {
  const { at, dieBefore, picture, inspect, plan } = legacyScene();
  const before = picture();
  const original = readFileSync(at(HOOKS), 'utf8');
  await dieBefore(BEFORE_LAST_MOVE, 'update');
  appendFileSync(at(HOOKS), ' ');
  writeFiles(at(PLUGIN), { 'notes.md': 'mine' });

  const { inspectionError } = await inspect();
  expect(inspectionError).toContain(at(HOOKS));
  expect(inspectionError).toContain(at(PLUGIN));
  expect(picture()[SERVERS]).toBe(before[SERVERS]);
  expect(readFiles(at(PLUGIN))).toEqual({ ...RELEASE.files, 'notes.md': 'mine' });
  expect((await plan('uninstall')).blockedReason).toContain('Antigravity transaction recovery needs attention');

  mend(at(HOOKS), original);
  rmSync(at(PLUGIN, 'notes.md'));
  expect((await inspect()).vextalVersion).toBe('0.9.0');
  expect(picture()).toEqual(before);
});

test('a journal that names anything but our own paths is refused, and nothing changes', async () => {
  const { home, dieBefore, picture, inspect } = legacyScene();
  await dieBefore(BEFORE_LAST_MOVE, 'update');
  const journal = JSON.parse(readFileSync(journalPath(home), 'utf8'));
  const [first, second] = journal.mutations;
  const [file] = journal.installedNativeFiles;
  for (const [change, refusal] of [
    [{ extra: 1 }, 'an invalid schema'],
    [{ phase: 'done' }, 'invalid metadata'],
    [{ nativeDestinationRelativeHome: '.ssh' }, 'an unsafe native destination'],
    [{ nativeBackupRelativeHome: '.ssh' }, 'an unsafe native backup'],
    [{ installedNativeFiles: [{ ...file, relativePath: '../x' }] }, 'unsafe installed native files'],
    [{ previousNativeFiles: [{ ...file, size: -1 }] }, 'an invalid previous native files descriptor'],
    [{ previousNativeFiles: null }, 'inconsistent previous native state'],
    [{ mutations: Array(17).fill(first) }, 'an invalid mutation list'],
    [{ mutations: [{ ...first, sourceRelativeHome: '.bashrc' }] }, 'an invalid mutation'],
    [{ mutations: [first, first] }, 'an invalid mutation'],
    [{ mutations: [second] }, 'an unsafe holding path'],
    [{ mutations: [{ ...first, kind: 'directory' }] }, 'inconsistent mutation metadata'],
  ] as const) {
    writeFileSync(journalPath(home), JSON.stringify({ ...journal, ...change }));
    const before = picture();
    expect((await inspect()).inspectionError).toContain(`journal has ${refusal}: ${journalPath(home)}`);
    expect(picture()).toEqual(before);
  }
});
