/*
 * Gives proveCrashSafe an update of a home with an installed plugin, to which no legacy items were
 * added. The homes it returns are not looked at here, so the verdict is wholly that call's.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { writeCleanCursor, writeInstalledCursorPlugin } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { it } from 'vitest';
import { proveCrashSafe } from '../../../../testing/crash-proof.ts';
import { RELEASE } from '../testing/stepped-migration.ts';

it('a killed update leaves the old plugin or the new', { timeout: CRASH_TEST_TIMEOUT }, async () => {
  await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'update',
    release: RELEASE,
    prepare(home) {
      writeCleanCursor(home);
      writeInstalledCursorPlugin(home);
    },
  });
});
