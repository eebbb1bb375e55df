/*
 * Lays out the version folders of several Node managers in the home folder and compares the whole
 * ordered answer of `nodeManagerBinDirs` with a list written out by hand. Other expected paths
 * have no folder behind them, since they are returned whether or not they exist.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { nodeManagerBinDirs } from './node-managers.ts';

const at = (path: string) => join(homedir(), path);

test('the folders of Node managers come newest first, forty at most, and a relative override is none', async () => {
  // `lts` is no version number and has to drop out.
  for (const name of ['18.20.4', 'v20.9.0', 'v20.11.1', 'lts'])
    mkdirSync(at(`nvm/versions/node/${name}`), { recursive: true });
  // Of 45 versions, 5.0.0 down to 1.0.0 fall past the limit.
  for (let major = 1; major <= 45; major++) mkdirSync(at(`.asdf/installs/nodejs/${major}.0.0`), { recursive: true });
  for (const name of ['22.11.0', 'latest'])
    mkdirSync(at(`.local/share/mise/installs/node/${name}`), { recursive: true });
  // `FNM_DIR` repeats a usual root, which must then appear once, at the front.
  const found = await nodeManagerBinDirs(homedir(), { NVM_DIR: at('nvm'), VOLTA_HOME: 'here', FNM_DIR: at('.fnm') });
  expect(found.map((folder) => relative(homedir(), folder))).toEqual([
    '.volta/bin',
    ...['.fnm', '.local/share/fnm', 'Library/Application Support/fnm'].map((root) => `${root}/aliases/default/bin`),
    ...['v20.11.1', 'v20.9.0', '18.20.4'].map((name) => `nvm/versions/node/${name}/bin`),
    ...Array.from({ length: 40 }, (_, index) => `.asdf/installs/nodejs/${45 - index}.0.0/bin`),
    '.local/share/mise/installs/node/22.11.0/bin',
    'n/bin',
  ]);
});
