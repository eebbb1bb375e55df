/*
 * Packs the runtime, lets the app's installer install it and runs the result, then packs twice
 * more into the same folder. The inode number tells whether the program was replaced, since
 * packing renames a new file into place.
 */
import { execFileSync } from 'node:child_process';
import { statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { ManagedRuntimeInstaller } from '../app/shell/runtime/installer.ts';
import { packRuntime } from './pack-runtime.ts';

test('packs a bundle that the app installs and runs, and packs it again only when it was touched', async () => {
  const folder = await packRuntime(join(temporaryFolder(), 'bundle'));
  const status = await new ManagedRuntimeInstaller(folder).ensure();
  if (status.state !== 'ready') throw new Error(status.message);
  expect(execFileSync(status.executable, ['-p', 'process.versions.node'], { encoding: 'utf8' })).toBe(
    `${status.version}\n`,
  );

  const program = join(folder, 'node');
  const { ino } = statSync(program);
  await packRuntime(folder);
  expect(statSync(program).ino).toBe(ino);

  // A minute ahead, the program is newer than the manifest, which counts as touched although its
  // contents are the same.
  utimesSync(program, new Date(), new Date(Date.now() + 60_000));
  await packRuntime(folder);
  expect(statSync(program).ino).not.toBe(ino);
});
