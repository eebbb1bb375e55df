/** The browser's throw-away profile folder. Its name holds our process id, so that an orphan can be told. */
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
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

/** Here the browser keeps how far the user has magnified the windows. Each profile begins with what the last one had. */
let partition: unknown;

export async function createProfile(): Promise<string> {
  const profile = await mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`));
  await mkdir(join(profile, 'Default'));
  await writeFile(preferencesFile(profile), JSON.stringify({ ...PREFERENCES, partition }));
  return profile;
}

/** For a profile whose browser has ended. */
export async function closeProfile(profile: string): Promise<void> {
  try {
    partition = JSON.parse(await readFile(preferencesFile(profile), 'utf8')).partition;
  } catch {
    // The system may have cleared its temporary folder.
  }
  await removeProfile(profile);
}

/** A profile that cannot be removed now is left to the next sweep. */
async function removeProfile(profile: string): Promise<void> {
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

function preferencesFile(profile: string): string {
  return join(profile, 'Default', 'Preferences');
}
