/** A project's one-line memory. What is typed outlasts a reload and the hiding of its row. */
import { signal } from '@preact/signals';
import { noteNotSaved, noteOutcome } from '../../../windows/copy/note-outcome.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { bridge } from '../../frame/bridge.ts';
import { keptFor } from '../kept-for.ts';

const SUCCESS_SHOWN_MS = 2600;

export type QuickRemember = ReturnType<typeof quickRememberOf>;

export const quickRememberOf = keptFor((projectId) => {
  const [shown, saving] = [signal(false), signal(false)];
  const [text, status] = [signal(''), signal('')];
  let closing: ReturnType<typeof setTimeout> | undefined;

  // Drops a pending close first, so a row reopened soon after a save is not shut by the old timer.
  // The status is kept while a save runs, so reopening the row still shows its progress.
  function setShown(isShown: boolean): void {
    clearTimeout(closing);
    shown.value = isShown;
    if (!saving.value) status.value = '';
  }

  async function save(accountId: string): Promise<void> {
    const typed = text.value;
    // Blank text and a second submit during a save are ignored, so two saves of one project never
    // overlap.
    if (!typed.trim() || saving.value) return;
    saving.value = true;
    status.value = 'Saving…';
    try {
      const answer = await bridge.rememberMemory({ accountId, projectId, text: typed.trim() });
      status.value = noteOutcome(answer, 'Not saved');
      // Whoever has typed on meanwhile keeps their line, and the row.
      if (!answer.ok || text.value !== typed) return;
      // Reached only when the save succeeded and the text is still the one that was sent, so no
      // newer typing is wiped.
      text.value = '';
      closing = setTimeout(() => setShown(false), SUCCESS_SHOWN_MS);
    } catch (failure) {
      status.value = TarrowindCopy.error(failure, noteNotSaved);
    } finally {
      // Also runs after the early return above, so the button cannot stay busy.
      saving.value = false;
    }
  }

  // Typing during the success message cancels the close, so the row does not vanish under the
  // user.
  function type(typed: string): void {
    clearTimeout(closing);
    text.value = typed;
  }

  return { shown, saving, text, status, save, type, toggle: () => setShown(!shown.value) };
});
