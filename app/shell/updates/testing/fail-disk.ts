import { type Effect, watchEffects } from '@tarrowind/shared/files/disk.ts';

/** Lets each change of this kind fail as the system would have it. */
export function failDisk(failing: Effect['kind'], code: string): void {
  watchEffects(({ kind, path }) => {
    if (kind === failing) throw Object.assign(new Error(`${code}: ${kind} '${path}'`), { code, syscall: kind });
  });
}
