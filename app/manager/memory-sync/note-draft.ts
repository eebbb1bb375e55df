/** The note that the user is writing. It stands apart from the view, so that no report disturbs it. */
import { computed, signal } from '@preact/signals';
import type { MemoryHost } from '@tarrowind/shared/memory-agents.ts';
import { bridge } from '../frame/bridge.ts';
import { ferylNoteFormModel } from './models/note-form.ts';
import { runFerylAction } from './run-action.ts';
import { ferylStore } from './sync-state.ts';

const EMPTY = { title: '', body: '', host: null };

export const draft = signal<{ title: string; body: string; host: MemoryHost | null }>(EMPTY);
export const noteStatus = signal('');
export const noteForm = computed(() => ferylNoteFormModel({ mode: ferylStore.view.value?.mode, ...draft.value }));

/**
 * Makes a new object for each change, which submitNote relies on to notice typing.
 */
export function changeDraft(change: Partial<typeof draft.value>): void {
  draft.value = { ...draft.value, ...change };
}

export async function submitNote(): Promise<void> {
  const { title, body, titleError, bodyError } = noteForm.value;
  // Kept to compare by identity once the note is saved. Title and body are sent as the form model
  // cleaned them, the host as it was chosen here.
  const sent = draft.value;
  // runFerylAction would also return when busy, but by then the status would already say "Adding…"
  // for a note that is not being sent.
  if (ferylStore.busy.value) return;
  noteStatus.value = titleError ?? bodyError ?? 'Adding…';
  if (titleError || bodyError) return;

  await runFerylAction(async () => {
    const { noop } = await bridge.feryl.addNote({ title, body, host: sent.host });
    // What was typed meanwhile has not been saved.
    if (draft.value === sent) draft.value = EMPTY;
    noteStatus.value = noop
      ? 'That note is already in Vextal.'
      : 'Added. Your agents see it after the sync that follows.';
    return null;
  });
  // runFerylAction catches a failed action instead of throwing, so its message is fetched here to
  // replace "Adding…". Without one, the status set above stays.
  noteStatus.value = ferylStore.actionError.text.value || noteStatus.value;
}
