/*
 * Draws the form for adding a note by hand. The fields hold no state of their own: each change
 * goes through changeDraft into the shared draft, and noteForm supplies the size line and whether
 * the note may be sent. Submitting runs submitNote, and noteStatus tells the outcome below the
 * form.
 */
import { FERYL_HOST_ORDER } from '@tarrowind/shared/memory-agents.ts';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Field, TextArea, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { LONGEST_TITLE } from '../models/note-form.ts';
import { ferylHostLabel } from '../models/words.ts';
import { changeDraft, draft, noteForm, noteStatus, submitNote } from '../note-draft.ts';
import { ferylStore } from '../sync-state.ts';
import { ActionButton } from './parts.tsx';

export function NoteForm() {
  // The draft lives outside the component, so typed text is not lost when a report redraws the
  // screen.
  const { title, body, host } = draft.value;
  const { bytesLine, over, canSubmit } = noteForm.value;

  // An empty string stands for no agent in the chooser. The chosen value is looked up in
  // FERYL_HOST_ORDER, and one that is not found there becomes null. Passing busy to ActionButton
  // replaces its own default, so the store's busy has to be repeated next to canSubmit.
  return (
    <Group title="Add a note">
      <form class="card stack note-form" onSubmit={submitTo(submitNote)}>
        <p class="row-detail">
          Save something every agent should know. It is versioned in Vextal and reaches Claude, Codex and Cursor on
          their next session.
        </p>
        <Field label="Title">
          <TextInput value={title} maxLength={LONGEST_TITLE} onChange={(title) => changeDraft({ title })} />
        </Field>
        <Field label="Note">
          <TextArea value={body} rows={2} spellcheck onChange={(body) => changeDraft({ body })} />
        </Field>
        <div class="note-form-end">
          <Chooser
            label="From which agent? (optional)"
            placeholder="Not from a specific agent"
            entries={FERYL_HOST_ORDER.map((id) => ({ value: id, label: ferylHostLabel(id) }))}
            value={host ?? ''}
            onChange={(chosen) => changeDraft({ host: FERYL_HOST_ORDER.find((id) => id === chosen) ?? null })}
          />
          <span class="note-meter" data-tone={over ? 'danger' : 'muted'}>
            {bytesLine}
          </span>
          <ActionButton type="submit" kind="primary" size="regular" busy={ferylStore.busy.value || !canSubmit}>
            Add note
          </ActionButton>
        </div>
        <p class="caption" role="status">
          {noteStatus.value}
        </p>
      </form>
    </Group>
  );
}
