import { execFileSync } from 'node:child_process';
import fs, { linkSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { replaceCalls } from '@tarrowind/shared/testing/instant-files.ts';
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
  writeFiles(outside, { 'note.txt': `${MARKER} outside`, 'twin.txt': `${MARKER} twin`, [`lib/${MARKER}.txt`]: '' });
  writeFiles(root, Object.fromEntries(HIDDEN_FILES.map((path) => [path, `${MARKER} ${path}`])));
  writeFiles(root, { 'swapped/note.txt': 'harmless', 'swapped/lib/a.txt': '' });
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

/**
 * The worst that another process could do: `swapped` is a link to `outside` while one of these calls goes through it, and
 * a folder again right after.
 */
export function linkDuring(calls: readonly ('lstat' | 'open' | 'readdir')[], root: string, outside: string): void {
  const [swapped, folder, link] = [join(root, 'swapped'), join(root, '.folder'), join(root, '.link')];
  symlinkSync(outside, link);
  const original = { ...fs.promises };
  const linked = calls.map((name) => [
    name,
    async (path: string, ...more: unknown[]) => {
      const call = () => Reflect.apply(original[name], undefined, [path, ...more]);
      if (!path.startsWith(`${swapped}/`)) return call();
      renameSync(swapped, folder);
      renameSync(link, swapped);
      try {
        return await call();
      } finally {
        renameSync(swapped, link);
        renameSync(folder, swapped);
      }
    },
  ]);
  onTestFinished(() => replaceCalls(original));
  replaceCalls(Object.fromEntries(linked));
}
