/*
 * Has proveCrashSafe install into a home whose legacy items were written with registered set to
 * false. The homes it returns are not looked at here, so the verdict is wholly that call's.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { writeCleanCursor, writeLegacyCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { it } from 'vitest';
import { proveCrashSafe } from '../../../../testing/crash-proof.ts';
import { RELEASE } from '../testing/stepped-migration.ts';

it('a killed install among old wiring and launcher leaves all of that, or none', {
  timeout: CRASH_TEST_TIMEOUT,
}, async () => {
  await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'install',
    release: RELEASE,
    prepare(home) {
      writeCleanCursor(home);
      writeLegacyCursor(home, { registered: false });
    },
  });
});
