/**
 * Antigravity loads plugins from two folders. One the app fills itself, and so does `agy` since 1.0.2. The other belonged
 * to `agy` before that, which has left there what it had installed.
 */
import { join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import { managedAntigravityPaths } from '../managed-roots.ts';

export type InstallMode = 'managed-ide' | 'agy';

/** The plugin's folder in each root, as journals name it. */
export const PLUGIN_RELATIVE_HOME: Record<InstallMode, string> = {
  'managed-ide': '.gemini/config/plugins/vextal',
  agy: '.gemini/antigravity-cli/plugins/vextal',
};

/** The plugin's folder below the real home. With `create`, the root around it exists afterwards. */
export async function antigravityPluginDestination(home: string, mode: InstallMode, create = false): Promise<string> {
  if (mode === 'managed-ide') return (await managedAntigravityPaths(home, create)).destination;
  const root = ['.gemini', 'antigravity-cli', 'plugins'];
  return join(await resolveHomeDirectory(home, root, create, 'Antigravity CLI plugin'), 'vextal');
}

/** Where an install that was to fill `place` has put its copy. `agy` fills one of its two roots, by its version. */
export async function placeOfNewCopy(realHome: string, place: string): Promise<string> {
  return (await linkStatus(join(realHome, place))) ? place : PLUGIN_RELATIVE_HOME['managed-ide'];
}
