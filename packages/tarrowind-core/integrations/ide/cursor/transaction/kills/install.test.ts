/*
 * Has proveCrashSafe install into a Cursor home to which no plugin was added. The first home that
 * comes back must list the plugin's own manifest, so an install that quietly did nothing would not
 * pass.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { CURSOR_PATHS, writeCleanCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, it } from 'vitest';
import { proveCrashSafe } from '../../../../testing/crash-proof.ts';
import { RELEASE } from '../testing/stepped-migration.ts';

it('a killed first install leaves Cursor without a plugin, or with the whole one', {
  timeout: CRASH_TEST_TIMEOUT,
}, async () => {
  const [after] = await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'install',
    release: RELEASE,
    prepare(home) {
      writeCleanCursor(home);
    },
  });
  expect(Object.keys(after!)).toContain(`${CURSOR_PATHS.plugin}/.cursor-plugin/plugin.json`);
});
