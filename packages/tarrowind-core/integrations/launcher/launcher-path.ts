import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { resolveStoredPath } from '../files/home-paths.ts';

/** Where the user's command `vextal` is or would be; null unless its folder exists and no link leads to it. */
export async function safeCliLauncherPath(home: string): Promise<string | null> {
  try {
    const realHome = await realpath(home);
    const folder = await resolveStoredPath(realHome, '.local/bin', 'Vextal');
    return folder?.isDirectory() ? join(realHome, '.local', 'bin', 'vextal') : null;
  } catch {
    return null;
  }
}
