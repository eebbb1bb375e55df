/*
 * Checks that the bridge which rejects every call leaves `Setup` at rest with a message to show,
 * instead of loading forever or throwing out of `start`.
 */
import { expect, test } from 'vitest';
import { setupBridge } from './bridge.ts';
import { Setup } from './state/setup.ts';

test('a page without a bridge ends in a failure that it can show', async () => {
  const setup = new Setup(setupBridge());
  await setup.start();
  expect([setup.loading.value, setup.busy.value]).toEqual([false, false]);
  expect(setup.errors.text.value).toBe('Tarrowind could not load setup. Quit and reopen the app, then try again.');
});
