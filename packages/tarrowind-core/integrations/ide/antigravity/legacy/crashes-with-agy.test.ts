import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { expect, test } from 'vitest';
import { proveCrashSafe } from '../../../testing/crash-proof.ts';
import { layOutHome, RELEASE } from '../testing/antigravity-scene.ts';

test(
  'an update with legacy wiring through agy survives a kill at any moment, of agy too',
  async () => {
    const pictures = await proveCrashSafe({
      hostId: 'antigravity',
      program: 'agy',
      action: 'update',
      release: RELEASE,
      prepare: (home) => layOutHome(home, { installed: 'agy', legacy: true }),
    });
    expect(pictures).toHaveLength(2);
  },
  CRASH_TEST_TIMEOUT,
);
