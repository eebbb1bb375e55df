import { spawnSync } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';

const mayInstall = process.platform === 'linux' && process.getuid?.() === 0;

test.runIf(mayInstall).each([
  ['goes on without the optional tools', { chromium: '' }, 0, 'Install zenity to choose files and folders'],
  ['ends without a browser', { zenity: '', 'xdg-open': '' }, 1, 'install one of them'],
])('a busy package manager: npm start %s', (_, programs, code, advice) => {
  const folder = temporaryFolder();
  writeFiles(folder, { 'apt-get': '#!/bin/sh\necho "Could not get lock" >&2\nexit 100\n', ...programs });
  chmodSync(join(folder, 'apt-get'), 0o755);
  const env = { PATH: folder, DISPLAY: ':0' };
  const setup = spawnSync(process.execPath, [join(import.meta.dirname, 'install-missing.js')], { env });
  expect([setup.status, String(setup.stderr)]).toEqual([code, expect.stringContaining(advice)]);
});
