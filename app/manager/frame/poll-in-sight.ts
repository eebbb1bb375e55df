import { computed, effect } from '@preact/signals';

/** Repeats a read, one at a time, for as long as the window can be seen and `isWanted`, which reads signals, holds. */
export function pollInSight(everyMs: number, isWanted: () => boolean, read: () => unknown): void {
  const wanted = computed(isWanted);
  let reading = false;
  async function tick(): Promise<void> {
    if (reading || document.hidden) return;
    reading = true;
    try {
      await read();
    } finally {
      reading = false;
    }
  }
  effect(() => {
    if (!wanted.value) return undefined;
    const timer = setInterval(tick, everyMs);
    return () => clearInterval(timer);
  });
}
