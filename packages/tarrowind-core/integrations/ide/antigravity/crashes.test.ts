/*
 * Runs installs, updates and removals, with and without `agy`, through `proveCrashSafe`, which
 * gets the action, the program, the release and a function that lays out the home. The recipe in
 * each row sets the state from which the action starts. Updates and removals need a plugin to work
 * on, so their rows name what is `installed`, while those of an install leave it out.
 */
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { expect, test } from 'vitest';
import { proveCrashSafe } from '../../testing/crash-proof.ts';
import { layOutHome, RELEASE, type Recipe } from './testing/antigravity-scene.ts';

test.each<[string, IntegrationAction, Recipe]>([
  ['an install', 'install', {}],
  ['an update', 'update', { installed: 'managed-ide' }],
  ['an install through agy', 'install', { program: 'agy' }],
  ['an update through agy', 'update', { installed: 'agy', program: 'agy' }],
  ['a removal', 'uninstall', { installed: 'managed-ide' }],
  ['an update through an older agy', 'update', { installed: 'agy', program: 'agy', isOlder: true }],
  ['a removal through an older agy', 'uninstall', { installed: 'agy', program: 'agy', isOlder: true }],
])(
  '%s survives a kill at any moment',
  async (_, action, recipe) => {
    const prepare = (home: string) => layOutHome(home, recipe);
    const proof = { hostId: 'antigravity', program: recipe.program, action, release: RELEASE, prepare } as const;
    expect(await proveCrashSafe(proof)).toHaveLength(2);
  },
  CRASH_TEST_TIMEOUT,
);
