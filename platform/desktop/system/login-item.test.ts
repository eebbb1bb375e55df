import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { createLoginItem } from './login-item.ts';

test.each(['darwin', 'win32'] as const)(
  "in a trial home the person's login item is left alone (%s)",
  async (platform) => {
    const loginItem = createLoginItem('/checkout/tarrowind', platform);
    expect(await loginItem.read()).toMatchObject({ openAtLogin: false, launchItems: [] });
    for (const enabled of [true, false])
      await expect(loginItem.set(enabled, [])).rejects.toThrow('your own home folder');
    expect(readdirSync(homedir())).toEqual([]);
  },
);
