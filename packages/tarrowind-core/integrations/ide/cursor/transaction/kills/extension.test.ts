/*
 * Gives proveCrashSafe a home that holds both an installed plugin and the legacy items, and has it
 * update Cursor there. The first home that comes back must no longer list the path of the old
 * extension, so an update that left it in place would fail.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import {
  CURSOR_PATHS,
  writeCleanCursor,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, it } from 'vitest';
import { proveCrashSafe } from '../../../../testing/crash-proof.ts';
import { RELEASE } from '../testing/stepped-migration.ts';

it('a killed update leaves the old extension with all that was, or neither', {
  timeout: CRASH_TEST_TIMEOUT,
}, async () => {
  const [after] = await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'update',
    release: RELEASE,
    prepare(home) {
      writeCleanCursor(home);
      writeInstalledCursorPlugin(home);
      writeLegacyCursor(home);
    },
  });
  expect(Object.keys(after!)).not.toContain(CURSOR_PATHS.extension);
});
