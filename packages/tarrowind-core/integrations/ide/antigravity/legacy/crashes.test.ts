import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { expect, test } from 'vitest';
import { proveCrashSafe } from '../../../testing/crash-proof.ts';
import { layOutHome, RELEASE } from '../testing/antigravity-scene.ts';

test(
  "an update with legacy wiring in the app's own root survives a kill at any moment",
  async () => {
    const pictures = await proveCrashSafe({
      hostId: 'antigravity',
      program: undefined,
      action: 'update',
      release: RELEASE,
      prepare: (home) => layOutHome(home, { installed: 'managed-ide', legacy: true }),
    });
    expect(pictures).toHaveLength(2);
  },
  CRASH_TEST_TIMEOUT,
);
