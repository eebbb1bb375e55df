import { watch as nodeWatch, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SerialQueue } from '../async/serial-queue.ts';
import { driveAnswers } from './drive-answers.ts';
import { isSameFile, isSameFolder } from './link-status.ts';

const LOOK_MS = 500;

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

/** By path, whom to tell of what is looked at. */
const listenersOf = new Map<string, Set<() => void>>();
/** One look after another: on a network drive that is away, each would hold a thread. */
const looks = new SerialQueue();

/** Hears within half a second that a file changed, or a name in a folder. It holds nothing, not even on Windows. */
export function watchByLooking(path: string, onChange: () => void): Pick<Watch, 'close'> {
  const known = listenersOf.get(path);
  const listeners = known ?? new Set();
  const listener = () => onChange();
  listeners.add(listener);
  if (!known) void keepLooking(path, listeners);
  return { close: () => listeners.delete(listener) };
}

async function keepLooking(path: string, listeners: Set<() => void>): Promise<void> {
  listenersOf.set(path, listeners);
  let before: number | undefined;
  while (listeners.size > 0) {
    const now = await looks.run(() => changeTimeOf(path));
    if (before !== undefined && now !== undefined && now !== before) for (const tell of [...listeners]) tell();
    before = now ?? before;
    await sleep(LOOK_MS, undefined, { ref: false });
  }
  listenersOf.delete(path);
}

/** 0 where nothing lies; undefined on a silent drive. */
async function changeTimeOf(path: string): Promise<number | undefined> {
  if (!(await driveAnswers(path))) return undefined;
  return (await stat(path).catch(() => undefined))?.ctimeMs ?? 0;
}
