import { watch as nodeWatch, type Stats, statSync, unwatchFile, watchFile } from 'node:fs';
import { basename } from 'node:path';
import { isSameFile, isSameFolder } from './link-status.ts';

export interface Watch {
  close(): void;
  /** Finds a loss that the system kept quiet: that a folder above was moved away or, on Windows, this one. */
  look(): void;
}

/**
 * Hears of what comes, changes and goes in a folder, and never holds the process. It fails when the folder is not there.
 * Once that is deleted, moved away or no longer to be watched, it tells so and ends. Without `onLoss` it doesn't ask for
 * the folder's status, which counts in a project of thousands.
 */
export function watch(
  folder: string,
  onEvent: (name: string | null, cameOrWent: boolean) => void,
  onLoss?: (error: Error) => void,
  { recursive = false } = {},
): Watch {
  const watched = onLoss && statSync(folder, { bigint: true });
  const watcher = nodeWatch(folder, { persistent: false, recursive }, (kind, name) => {
    const cameOrWent = kind === 'rename';
    if (cameOrWent && name && tellsOfLoss(name)) lose();
    else onEvent(name, cameOrWent);
  }).on('error', end);

  /** Node has no event for it, and speaks as if something of the folder's own name had come or gone inside. */
  function tellsOfLoss(name: string): boolean {
    // Windows names the whole path, and repeats it until the watch is closed. No name inside begins like this.
    return name.startsWith('\\\\?\\') || (name === basename(folder) && !isInPlace(isSameFolder));
  }

  function isInPlace(isSame: typeof isSameFolder): boolean {
    try {
      return !watched || isSame(statSync(folder, { bigint: true }), watched);
    } catch {
      return false;
    }
  }

  function lose(): void {
    end(new Error('the folder was moved or removed'));
  }

  function end(error: Error): void {
    watcher.close();
    onLoss?.(error);
  }

  return {
    close: () => watcher.close(),
    // No other folder gets its number while it is watched; the time when it was made, any program may change.
    look: () => isInPlace(isSameFile) || lose(),
  };
}

/** Hears within half a second that a file changed, or a name in a folder. It holds nothing, not even on Windows. */
export function watchByLooking(path: string, onChange: () => void): Pick<Watch, 'close'> {
  // Where nothing lies, Node says so once, which is no change.
  const onLook = (now: Stats, before: Stats) => now.ctimeMs !== before.ctimeMs && onChange();
  watchFile(path, { interval: 500, persistent: false }, onLook);
  return { close: () => unwatchFile(path, onLook) };
}
