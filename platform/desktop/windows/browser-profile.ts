/** The browser's throw-away profile folder. Its name holds our process id, so that an orphan can be told. */
import { lstat, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '@tarrowind/shared/process-id.ts';

const PREFIX = 'tarrowind-ui-';
const PROFILE_NAME = new RegExp(`^${PREFIX}(\\d+)-\\w{6}$`);

/** Turns off the browser's own offers and bubbles, which have no place in an app's window. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false, custom_chrome_frame: false },
  credentials_enable_service: false,
  translate: { enabled: false },
};

export async function createProfile(): Promise<string> {
  const profile = await mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`));
  await mkdir(join(profile, 'Default'));
  await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES));
  return profile;
}

/** A profile that cannot be removed now is left to the next sweep. */
export async function removeProfile(profile: string): Promise<void> {
  await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}

/** Removes the profiles that this user's killed processes left behind. */
export async function sweepProfiles(): Promise<void> {
  const folder = tmpdir();
  for (const name of await readdir(folder).catch(() => [])) {
    const owner = PROFILE_NAME.exec(name)?.[1];
    if (!owner || isProcessAlive(Number(owner))) continue;
    if (await isOwnFolder(join(folder, name))) await removeProfile(join(folder, name));
  }
}

async function isOwnFolder(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  return stats?.isDirectory() === true && stats.uid === (process.getuid?.() ?? stats.uid);
}
