/** Where a plugin that was replaced or removed stays, with all that its owner had put into its folder. */
import { dirname, join } from 'node:path';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { assertPathAbsent } from '../../files/entry-identity.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';

export const ARCHIVES = ['.gemini', 'vextal-tarrowind-backups'];

const LABEL = 'Antigravity plugin archive';

/** Fails if there can be none. To be asked before anything moves that has to end there. */
export function archivesFolder(home: string, create: boolean): Promise<string> {
  return resolveHomeDirectory(home, ARCHIVES, create, LABEL);
}

/** Takes a replaced plugin's folder there in one move, whatever it holds by now. */
export async function archiveReplacedPlugin(home: string, folder: string, id: string): Promise<void> {
  const archives = await archivesFolder(home, true);
  const archive = join(archives, `antigravity-native-update-${id}`);
  await assertPathAbsent(archive, LABEL);
  await rename(folder, archive);
  await flushFolder(archives);
  await flushFolder(dirname(folder));
}
