/*
 * Hands an uninstall to the crash proof twice, for a plugin with its launcher and for one without,
 * and expects each kill to leave it removed or back in place.
 */
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import {
  smallCursorPlugin,
  writeCleanCursor,
  writeInstalledCursorPlugin,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { test } from 'vitest';
import { proveCrashSafe } from '../../../testing/crash-proof.ts';

/**
 * Takes out the two scripts. The second case adds one of them again, with four bytes as its
 * content.
 */
const { 'dist/cli/main.js': _, 'dist/mcp-server.js': __, ...METADATA } = smallCursorPlugin('0.9.0');

test.each([
  ['with its launcher', { launcher: true, files: METADATA }],
  ['alone', { launcher: false, files: { ...METADATA, 'dist/cli/main.js': 'main' } }],
])('a kill leaves the plugin %s removed or back in place', { timeout: CRASH_TEST_TIMEOUT }, async (_, installed) => {
  await proveCrashSafe({
    hostId: 'cursor',
    program: 'cursor',
    action: 'uninstall',
    release: { version: '1.0.0', files: smallCursorPlugin('1.0.0') },
    prepare(home) {
      writeCleanCursor(home);
      writeInstalledCursorPlugin(home, installed);
    },
  });
});
