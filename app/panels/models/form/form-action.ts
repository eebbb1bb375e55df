import { computed, signal } from '@preact/signals';
import type { Action } from '../../../windows/kit/action.ts';
import { agentFolder, ready } from '../folder/folder-state.ts';
import { reload } from '../folder/load-folder.ts';

interface FormAction {
  /** Says for how long the answer is wanted. */
  wanted(): () => boolean;
  work(isCurrent: () => boolean): Promise<void>;
  onFailure(failure: unknown, isCurrent: () => boolean): void | Promise<void>;
}

/** What a button of the model settings does. A run whose answer is no longer wanted frees it and fails in silence. */
export function formAction({ wanted, work, onFailure }: FormAction): Action {
  const running = signal<(() => boolean) | null>(null);
  const busy = computed(() => running.value?.() ?? false);

  async function run(): Promise<void> {
    if (!ready.value || busy.value) return;
    const isCurrent = wanted();
    running.value = isCurrent;
    try {
      await work(isCurrent);
    } catch (failure) {
      if (isCurrent()) await onFailure(failure, isCurrent);
    } finally {
      if (running.value === isCurrent) running.value = null;
    }
  }

  return { run, busy };
}

/** Loads the folder again after a change. Answers whether it is ready, and still the chosen one. */
export async function reloadSameFolder(): Promise<boolean> {
  const isSameFolder = agentFolder.ask();
  return (await reload()) && isSameFolder();
}
