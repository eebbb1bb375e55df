/** Files of settings that never mention us are their owner's alone, in whatever form Cursor and Antigravity read them. */
import { mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { fileInTheWay, settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { antigravityScene } from './antigravity/testing/antigravity-scene.ts';
import { quickCursor } from './cursor/testing/quick-cursor.ts';

const SETTINGS = [
  '.cursor/mcp.json',
  '.cursor/hooks.json',
  '.gemini/config/mcp_config.json',
  '.gemini/antigravity/hooks.json',
];

/**
 * Takes the text first, so that the table below can hold functions that need nothing more than a
 * path relative to the home.
 */
const write = (text: string) => (path: string) => writeFiles(homedir(), { [path]: text });

/**
 * Keeps the whole path below `dotfiles`: for `.cursor/mcp.json` the text lies in
 * `dotfiles/.cursor/mcp.json`, with a link to it at the usual place. The link's own folder has to
 * be made separately, since writing the text makes folders only below `dotfiles`.
 */
function linkTo(text: string) {
  return (path: string) => {
    write(text)(`dotfiles/${path}`);
    mkdirSync(dirname(join(homedir(), path)), { recursive: true });
    symlinkSync(join(homedir(), 'dotfiles', path), join(homedir(), path));
  };
}

async function installEverywhere() {
  const scenes = [quickCursor(), antigravityScene()];
  const results = [];
  for (const { carryOut } of scenes) results.push(await carryOut('install'));
  return results.map(({ status }) => status);
}

test.each([
  ['with a comment', write('{\n  // mine\n  "mcpServers": {}\n}\n')],
  ['with a comma too many', write('{ "mcpServers": { "mine": { "command": "mine" }, } }\n')],
  ['of another shape', write('[]')],
  ['without anything in it', write('')],
  ['that is a link to such a one', linkTo('{ /* mine */ }')],
])('a file %s stops no install, and stays as it is', async (_, lay) => {
  for (const path of SETTINGS) lay(path);
  // Compares the end of each path, so that `dotfiles/.cursor/mcp.json` counts as well as
  // `.cursor/mcp.json`, while what an install adds elsewhere is left out.
  const mine = () =>
    Object.entries(readFiles(homedir())).filter(([path]) => SETTINGS.some((way) => path.endsWith(way)));
  const before = mine();
  expect(await installEverywhere()).toEqual(['succeeded', 'succeeded']);
  expect(mine()).toEqual(before);
});

test.each([
  ['a file that would have to be rewritten', '.cursor/mcp.json', '', settingsInTheWay],
  ['a folder with a command under our name', '.cursor/commands', 'vextal-mine.md', fileInTheWay],
])('a link to %s is refused, and named', async (_, path, below, told) => {
  // Names `vextal`, so this text does not pass as foreign settings, unlike those in the test
  // above.
  const text = '{ "mcpServers": { "vextal": {} } }';
  const kept = join(homedir(), 'dotfiles', path);
  const cursor = quickCursor();
  // In the first case `below` is empty and `join` drops it, so the text becomes the linked file
  // itself. In the second it becomes `vextal-mine.md` inside the linked folder.
  writeFiles(homedir(), { [join('dotfiles', path, below)]: text });
  symlinkSync(kept, join(homedir(), path));
  const sentence = told.of({ agent: 'Cursor', file: basename(join(path, below)) });
  expect(await cursor.plan('install')).toMatchObject({ sentence, attentionPath: join(homedir(), path) });
});
