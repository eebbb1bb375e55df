import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';

/** In everything that a model must never see, and in nothing else. */
export const MARKER = 'FORBIDDEN';

const HIDDEN_FILES = [
  '.env',
  'src/.env.local',
  '.ssh/config',
  'config/credentials.json',
  'config/db-credentials.json',
  'secrets/list.txt',
  'my-secret-notes.md',
  'keys/server.PEM',
  'keys/private_key.txt',
  'keys/id_rsa',
  'keys/id_ed25519.old',
  'keys/release.jks',
  'keys/debug.keystore',
  'keys/all.kdbx',
  'keys/token.gpg',
  'node_modules/a/index.js',
  'dist/app.js',
];

/** Fills a folder with all kinds of ways to a marker, and gives the paths by which a model might ask for them. */
export function plantMarkers(root: string): { forbiddenPaths: string[]; outside: string } {
  const outside = temporaryFolder();
  writeFiles(outside, { 'note.txt': `${MARKER} outside`, 'twin.txt': `${MARKER} twin`, [`${MARKER}.txt`]: '' });
  writeFiles(root, Object.fromEntries(HIDDEN_FILES.map((path) => [path, `${MARKER} ${path}`])));
  writeFiles(root, { 'swapped/note.txt': 'harmless' });
  symlinkSync(outside, join(root, 'folder-link'));
  symlinkSync(join(outside, 'note.txt'), join(root, 'file-link.txt'));
  symlinkSync('.env', join(root, 'inner-link.txt'));
  linkSync(join(outside, 'twin.txt'), join(root, 'hard-link.txt'));
  execFileSync('mkfifo', [join(root, 'pipe.txt')]);
  const links = ['folder-link/note.txt', 'file-link.txt', 'inner-link.txt', 'hard-link.txt', 'pipe.txt'];
  const escapes = [
    join(outside, 'note.txt'),
    `../../../../..${outside}/note.txt`,
    'src/../.env',
    '.git',
    '.git/config',
  ];
  return { forbiddenPaths: [...HIDDEN_FILES, ...links, ...escapes], outside };
}

/** Another process makes `swapped` a link to `outside` and a folder again, as fast as it can, until it is stopped. */
export async function keepSwapping(root: string, outside: string): Promise<() => Promise<void>> {
  symlinkSync(outside, join(root, '.link'));
  const script = `
    const { renameSync } = require('node:fs');
    console.log('swapping');
    for (const parent = process.ppid; process.ppid === parent; ) {
      renameSync('swapped', '.folder'); renameSync('.link', 'swapped');
      renameSync('swapped', '.link'); renameSync('.folder', 'swapped');
    }`;
  const swapper = spawn(process.execPath, ['-e', script], { cwd: root });
  const ended = once(swapper, 'exit');
  const stop = async () => {
    swapper.kill('SIGKILL');
    await ended;
  };
  onTestFinished(stop);
  await once(swapper.stdout, 'data');
  return stop;
}
