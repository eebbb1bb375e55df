/*
 * Proves that killing an uninstall at different points, with an active retired import beside the
 * plugin, leaves the home in one of three known states. The harness prepares the home, and the
 * test adds the one in-between state that it may accept.
 */
import { isDeepStrictEqual } from 'node:util';
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import {
  CURSOR_PATHS,
  smallCursorPlugin,
  writeInstalledCursorPlugin,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, test } from 'vitest';
import { proveCrashSafe } from '../../../testing/crash-proof.ts';

test(
  'a killed removal beside an active import leaves both, the plugin alone, or neither',
  async () => {
    // Manifest and package alone: what the install and the removal do for each file has its own proofs.
    const files = Object.fromEntries(Object.entries(smallCursorPlugin('1.0.0')).slice(0, 2));
    const pictures = await proveCrashSafe({
      hostId: 'cursor',
      program: 'cursor',
      action: 'uninstall',
      release: { version: '1.0.0', files },
      prepare(home) {
        writeRetiredImport(home, { active: true });
        writeInstalledCursorPlugin(home, { files, launcher: false });
      },
      pairStride: 16,
      // Accepts the state between the two transactions: the import is archived as in `after`,
      // while the plugin's files, spread last, are still as in `before`.
      alsoAllowed(picture, { before, after }) {
        const plugin = Object.entries(before).filter(([path]) => path.startsWith(CURSOR_PATHS.plugin));
        return isDeepStrictEqual(picture, { ...after, ...Object.fromEntries(plugin) });
      },
    });
    expect(pictures).toHaveLength(3);
  },
  CRASH_TEST_TIMEOUT,
);
