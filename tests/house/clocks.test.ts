/*
 * Searches the product's sources for a statement that holds `Date.parse` against `Date.now()`, in
 * either order, and compares the files found with the listed exceptions. The comparison works both
 * ways: a file that is not listed fails, and so does a listed file that no longer has such a
 * statement.
 */
import { expect, test } from 'vitest';
import { readProductSources } from './testing/sources.ts';

/** The files that may hold a dated text against this computer's clock, and why. Those of the service go by `serviceNow`. */
const BY_OWN_CLOCK: Record<string, string> = {
  'packages/shared/control-socket/delegation.ts': 'The app on this computer dated it.',
  'packages/tarrowind-core/context/resolve-runs/execution/execution.ts': 'A hook on this computer dated it.',
  'packages/tarrowind-core/context/workspaces/refresh-cycle.ts': 'We dated it.',
  'packages/tarrowind-core/control-room/facades/private-mode.ts':
    'Pages and plugins read the end of the mode by this clock too.',
  'packages/tarrowind-core/integrations/auto-update/coordinator.ts': 'We dated it.',
  'packages/tarrowind-core/integrations/releases/signed-catalog.ts':
    'It is signed so that nobody passes off an old one.',
  'packages/tarrowind-core/sources/linking/source-linker.ts': 'We dated it.',
};

/** Within one statement. */
const COMPARISON = /Date\.parse\([^;{}]*Date\.now\(\)|Date\.now\(\)[^;{}]*Date\.parse\(/;

test('what the service has dated is not judged by this computer’s clock, which may be hours off', () => {
  const found = Object.entries(readProductSources())
    .filter(([path, text]) => /^(app|packages|platform)\//.test(path) && COMPARISON.test(text))
    .map(([path]) => path);
  // Only the found paths are sorted, so the keys of `BY_OWN_CLOCK` must themselves stay in
  // alphabetical order.
  expect(found.sort()).toEqual(Object.keys(BY_OWN_CLOCK));
});
