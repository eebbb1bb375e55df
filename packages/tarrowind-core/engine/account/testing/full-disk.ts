import { watchEffects } from '@tarrowind/shared/files/disk.ts';

/** Lets every write fail as on a full disk, until the function that it gives is called. */
export function fillDisk(): () => void {
  watchEffects(({ kind }) => {
    if (kind === 'write') throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  });
  return () => watchEffects();
}
