/** The changes that the Memory screen can ask for. They concern the same files, so only one runs at a time. */
import { signal } from '@preact/signals';
import type { MemorySwitchResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { askToConfirm } from '../../windows/look/overlays/ask-to-confirm.tsx';
import { bridge } from '../frame/bridge.ts';
import { memoryState } from '../frame/page-state.ts';
import type { MemoryView } from './memory-view.ts';
import { keptFilesLine, takeoverProblem } from './memory-words.ts';

/** "takeover", "switch", or the folder that is being restored. */
export const runningAction = signal<string | null>(null);

/** Of the takeover and the switch. It stays until the next of them begins. */
export const actionErrors = errorPlace();

/** Of the last restore, on the row of its folder. */
export const restoreErrors = errorPlace();
/**
 * Stays set after the restore has ended, so that its message keeps its place on the row until
 * another restore is confirmed.
 */
export const restoredDir = signal('');

/**
 * The question uses the words of the view that was clicked. Cancelling returns before anything is
 * cleared, so an earlier error stays readable.
 */
export async function takeOver({ takeoverTitle, takeoverConfirm, takeoverButton }: MemoryView): Promise<void> {
  const question = { title: `${takeoverTitle}?`, detail: takeoverConfirm, confirmLabel: takeoverButton };
  if (!(await askToConfirm(question))) return;
  actionErrors.clear();
  await run('takeover', actionErrors.show, async () => {
    const result = await bridge.takeoverMemory();
    // Stored even when the takeover was refused, because some projects may have moved before it
    // stopped. A refusal arrives as a normal result and is put into words below; only a rejected
    // call goes to the failure handler.
    memoryState.value = result.state;
    actionErrors.say(takeoverProblem(result));
  });
}

export async function turnOff({ disableOnlyConfirm }: MemoryView): Promise<void> {
  const question = { title: 'Turn native memory off?', detail: disableOnlyConfirm, confirmLabel: 'Turn off' };
  if (await askToConfirm(question)) await flipSwitch(() => bridge.disableMemoryOnly());
}

/**
 * Needs no question, unlike turning off.
 */
export function turnBackOn(): Promise<void> {
  return flipSwitch(() => bridge.enableMemoryOnly());
}

export async function restore({ label, dir }: MemoryView['archiveRows'][number]): Promise<void> {
  const confirmed = await askToConfirm({
    title: `Restore the archived native memory for ${label}?`,
    detail: 'Files go back; native memory turns on for ALL projects; nothing is deleted.',
    confirmLabel: 'Restore',
  });
  if (!confirmed) return;
  restoreErrors.clear();
  // Set only after the old message is cleared, since the error place is shared and the old text
  // would otherwise jump to this row.
  restoredDir.value = dir;
  const onFailure = (failure: unknown) =>
    restoreErrors.show(failure, { fallback: 'Tarrowind couldn’t restore these memories. Try again.' });
  await run(dir, onFailure, async () => {
    const { report, state } = await bridge.restoreMemory(dir);
    memoryState.value = state;
    // A restore that succeeded can still have something to say about files it kept.
    restoreErrors.say(keptFilesLine(report));
  });
}

/**
 * Failure comes in two ways. A rejected call is shown by run with the general words, while a
 * refusal comes inside the result, together with a state that is still worth keeping.
 */
function flipSwitch(ask: () => Promise<MemorySwitchResult>): Promise<void> {
  actionErrors.clear();
  return run('switch', actionErrors.show, async () => {
    const { refused, state } = await ask();
    memoryState.value = state;
    if (refused) actionErrors.show(refused, { fallback: 'Tarrowind couldn’t change this memory setting. Try again.' });
  });
}

/**
 * Sets the signal that makes every ActionButton busy, which is what holds the actions to one at a
 * time. The work is async, so whatever it throws becomes a rejection, goes to onFailure and
 * doesn't keep the signal from being reset.
 */
async function run(name: string, onFailure: (failure: unknown) => void, work: () => Promise<void>): Promise<void> {
  runningAction.value = name;
  await work().catch(onFailure);
  runningAction.value = null;
}
