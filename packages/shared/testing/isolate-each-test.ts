/** Gives every test an empty home folder of its own and an environment without the user's settings or desktop. */
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeEach, vi } from 'vitest';
import { watchEffects } from '../files/disk.ts';
import { temporaryFolder } from './temporary-folder.ts';

const USER_VARIABLE = /^(VEXTAL_|XDG_|DBUS_|DISPLAY$|WAYLAND_DISPLAY$|(LOCAL)?APPDATA$)/;

for (const name of Object.keys(process.env)) {
  if (USER_VARIABLE.test(name)) delete process.env[name];
}

const NO_DESKTOP = import.meta.resolve('./no-desktop.ts');
// By Node itself, which does so once for all files of this process.
createRequire(import.meta.url)(fileURLToPath(NO_DESKTOP));
// Without the variables above, a program on Linux knows of no desktop. Elsewhere each Node that a test starts needs this.
if (process.platform !== 'linux' && !process.env.NODE_OPTIONS?.includes(NO_DESKTOP)) {
  process.env.NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} --import=${NO_DESKTOP}`;
}

beforeEach(({ onTestFinished }) => {
  const before = { ...process.env };
  // Registered first, so it runs after every clean-up that the test itself registers.
  onTestFinished(() => {
    vi.useRealTimers();
    watchEffects();
    for (const name of Object.keys(process.env)) {
      if (!(name in before)) delete process.env[name];
    }
    Object.assign(process.env, before);
  });
  const home = temporaryFolder();
  process.env.HOME = home;
  process.env.USERPROFILE = home;
});

// One process runs many files, which is four times faster than one for each. No module's state outlives its file.
afterAll(() => {
  vi.resetModules();
});
