import { isAbsolute } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';

/**
 * The AppImage that this app runs from, if any. Its variables are inherited: started from the terminal of an editor
 * that is itself an AppImage, they name that editor.
 */
export function ownAppImage(ownExecutable: string, env: NodeJS.ProcessEnv): string | undefined {
  const mount = env.APPDIR?.trim() ?? '';
  if (!isAbsolute(mount) || !isSameOrInside(ownExecutable, mount)) return undefined;
  return env.APPIMAGE?.trim() || undefined;
}
