/** Gives every test an empty home folder of its own and an environment without the user's settings or desktop. */
import { afterAll, beforeEach, vi } from 'vitest';
import { watchEffects } from '../files/disk.ts';
import { temporaryFolder } from './temporary-folder.ts';

const USER_VARIABLE = /^(VEXTAL_|XDG_|DBUS_|KDE_|DISPLAY$|WAYLAND_DISPLAY$|(LOCAL)?APPDATA$|\w+_PROXY$)/i;

for (const name of Object.keys(process.env)) {
  if (USER_VARIABLE.test(name)) delete process.env[name];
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
