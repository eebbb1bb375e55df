import { type ReadonlySignal, signal } from '@preact/signals';
import type { ErrorPlace } from './error-place.ts';

export interface Action<Args extends unknown[] = []> {
  /** Never rejects, and does nothing while an earlier run is under way. */
  run(...args: Args): Promise<void>;
  readonly busy: ReadonlySignal<boolean>;
}

/**
 * What most buttons do: clear the error place, work once at a time, and tell of a failure there.
 *
 * @example
 * const resume = action(() => bridge.resumeSetup(), errors);
 * <Button busy={resume.busy.value} onClick={resume.run}>Continue setup</Button>
 */
export function action<Args extends unknown[]>(
  work: (...args: Args) => unknown,
  place: Pick<ErrorPlace, 'show' | 'clear'>,
  fallback?: string,
): Action<Args> {
  const busy = signal(false);

  async function run(...args: Args): Promise<void> {
    if (busy.peek()) return;
    busy.value = true;
    place.clear();
    try {
      await work(...args);
    } catch (failure) {
      place.show(failure, { fallback });
    } finally {
      busy.value = false;
    }
  }

  return { run, busy };
}
