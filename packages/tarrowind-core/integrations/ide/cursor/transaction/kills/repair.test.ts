/*
 * Damages an installed plugin in two ways, with an emptied server file and a stray one, and has
 * proveCrashSafe repair it.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import {
  CURSOR_PATHS,
  writeCleanCursor,
  writeInstalledCursorPlugin,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, it } from 'vitest';
import { proveCrashSafe } from '../../../../testing/crash-proof.ts';
import { RELEASE } from '../testing/stepped-migration.ts';

it('a killed repair leaves the damaged plugin or the mended one', { timeout: CRASH_TEST_TIMEOUT }, async () => {
  const [after] = await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'repair',
    release: RELEASE,
    prepare(home) {
      writeCleanCursor(home);
      writeInstalledCursorPlugin(home, { files: { ...RELEASE.files, 'dist/mcp-server.js': '', 'stray.txt': 'x' } });
    },
  });
  // Writing the release's own files again would leave the stray one behind, so its absence shows
  // that the repair did more.
  expect(Object.keys(after!)).not.toContain(`${CURSOR_PATHS.plugin}/stray.txt`);
});
