/*
 * Draws the quick-capture page from the signals of a Capture and hands what the user does back to
 * it. Typing goes through type(), Enter in the note and the Save button both end in save(), and
 * Escape ends in close(). The page itself holds only two element refs: reading the signals while
 * it renders is what makes it draw again when Capture changes them.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../look/controls/Button.tsx';
import { TextArea } from '../look/controls/Field.tsx';
import { Select } from '../look/controls/Select.tsx';
import type { Capture } from './capture.ts';
import './capture.css';

const LONGEST_NOTE = 4000;

export function CaptureWindow({ state }: { state: Capture }) {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    field.current?.focus();
    // Listens on the window and not on the note, so that Escape also closes while the list or the
    // Save button has the focus.
    const closeOnEscape = (event: KeyboardEvent) => {
      if (isCommand(event, 'Escape')) state.close();
    };
    addEventListener('keydown', closeOnEscape);
    return () => removeEventListener('keydown', closeOnEscape);
  }, [state]);

  function saveOnEnter(event: KeyboardEvent) {
    // Shift+Enter is left to the text area, which starts a new line. A plain Enter must be held
    // back below, or it would add a line break to the note that is being saved.
    if (!isCommand(event, 'Enter') || event.shiftKey) return;
    event.preventDefault();
    void state.save();
  }

  const unavailable = state.unavailable.value;
  const status = state.status.value;
  const outcome = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => {
    // A magnified page is higher than the window.
    if (status) outcome.current?.scrollIntoView({ block: 'nearest' });
  }, [status]);

  return (
    <main class="capture">
      <h1>
        <span aria-hidden="true">✦</span> Remember
      </h1>
      <TextArea
        ref={field}
        aria-label="Note"
        placeholder="Something you want your agents to remember… (Enter to save, Esc to close)"
        maxLength={LONGEST_NOTE}
        disabled={unavailable}
        value={state.note.value}
        onChange={(note) => state.type(note)}
        onKeyDown={saveOnEnter}
      />
      <p ref={outcome} role="status" data-tone={status?.tone}>
        {status?.text}
      </p>
      <footer>
        <Select
          aria-label="Scope"
          disabled={unavailable}
          value={state.scope.value}
          onChange={(value) => (state.scope.value = value)}
        >
          {state.scopes.value.map(({ value, label }) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </Select>
        <Button kind="primary" disabled={unavailable} busy={state.saving.value} onClick={() => state.save()}>
          Save
        </Button>
      </footer>
    </main>
  );
}

/** While an input method composes a word, Enter and Escape belong to it. */
function isCommand(event: KeyboardEvent, key: string): boolean {
  return event.key === key && !event.isComposing;
}
