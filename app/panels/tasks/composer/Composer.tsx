/*
 * Draws the form in which a task is written and sent, either as a new task or as a continuation.
 * The text lives in the shared draft signal: typing goes through typeTask, and composer says
 * whether the user may type or start. The button and the keyboard shortcut both end in submit,
 * which checks the conditions again before it calls submitTask. Below the box stand the length
 * hint and the state of the saved draft.
 */
import { useId, useRef } from 'preact/hooks';
import { classes } from '../../../windows/look/classes.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { ready } from '../../models/folder/folder-state.ts';
import { composerStatus } from '../../models/folder/status-lines.ts';
import { draftStatus, openedView } from '../drafts/kept-views.ts';
import { submitTask } from '../runs/start.ts';
import { PLACES } from '../workspace/task-screen.ts';
import { continueFromRunId, draft } from '../workspace/workspace-state.ts';
import { composer, typeTask } from './composer-state.ts';
import './composer.css';

/**
 * The textarea's maxLength and the draft's length both count UTF-16 units, so many emoji take two.
 * At 29,999 the key hint still shows; at 30,000 the alert takes its place.
 */
const MAX_TASK_LENGTH = 30_000;

/** What a key event carries while an input method has the keys. */
const INPUT_METHOD_KEY = 229;

const WORDS = {
  new: { label: 'New task', submit: 'Start task', placeholder: 'Describe a new task…' },
  continue: { label: 'Continue conversation', submit: 'Send continuation', placeholder: 'Continue this conversation…' },
};

/**
 * Reading the signals here redraws the form when they change. The label, button text and
 * placeholder follow continueFromRunId, and the folder's own status text, if there is one,
 * displaces the composer's.
 */
export function Composer({ onLoadSavedDraft }: { onLoadSavedDraft(): void }) {
  const { status, hindered, canType, canStart } = composer.value;
  const words = WORDS[continueFromRunId.value ? 'continue' : 'new'];
  const statusId = useId();
  // A ref, not state: the handlers need the current value at once, and a change need not redraw
  // the form.
  const composing = useRef(false);
  // It says why the folder is not ready. Once that is, nothing may stand in place of the rule's line.
  const told = ready.value ? null : composerStatus.status.value;

  // Reads composer.value afresh, not the canStart of the last drawing, which may have gone stale.
  // The default is prevented even when nothing is sent, or the browser would submit the form and
  // leave the page. A draft of blanks passes the textarea's required check but is stopped by the
  // trim here.
  function submit(event: Event) {
    event.preventDefault();
    if (!composing.current && composer.value.canStart && draft.value.trim()) submitTask();
  }

  // The Enter that accepts a word in an input method must not send the task. Three signs are
  // checked because browsers differ in the order and content of these events. Enter without ⌘ or
  // Ctrl falls through, and the textarea adds a new line.
  function sendByKey(event: KeyboardEvent) {
    if (composing.current || event.isComposing || event.keyCode === INPUT_METHOD_KEY) return;
    if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) submit(event);
  }

  return (
    <form class="composer" onSubmit={submit}>
      <div class="composer-box">
        <label for={PLACES.composer} class={classes('eyebrow', continueFromRunId.value !== null && 'continuing')}>
          {words.label}
        </label>
        <textarea
          id={PLACES.composer}
          required
          value={draft.value}
          maxLength={MAX_TASK_LENGTH}
          placeholder={words.placeholder}
          disabled={!canType}
          aria-describedby={statusId}
          onInput={(event) => typeTask(event.currentTarget.value)}
          onKeyDown={sendByKey}
          onCompositionStart={() => (composing.current = true)}
          onCompositionEnd={() => (composing.current = false)}
        />
        <div class="composer-send">
          <p id={statusId} class={classes('caption', hindered && 'hindered')} role="status">
            {told?.text ?? status}
          </p>
          <Button type="submit" kind="primary" icon="arrow-up" busy={!canStart}>
            {words.submit}
          </Button>
        </div>
      </div>
      <div class="composer-foot caption">
        {draft.value.length < MAX_TASK_LENGTH ? (
          <p>Enter for a new line · ⌘/Ctrl+Enter to send</p>
        ) : (
          <p role="alert">A task holds {MAX_TASK_LENGTH.toLocaleString()} characters. The rest was left out.</p>
        )}
        <DraftLine onLoadSavedDraft={onLoadSavedDraft} />
      </div>
      <p class="composer-note">
        Your chosen runtime receives the task, project context and any conversation you continue. Coding CLIs use their
        own sign-in; direct API keys stay in this computer’s protected storage.
      </p>
    </form>
  );
}

/**
 * Without an opened view inConflict is undefined, so the line shows the draft status alone. The
 * button that loads the saved draft appears only during a conflict.
 */
function DraftLine({ onLoadSavedDraft }: { onLoadSavedDraft(): void }) {
  const inConflict = openedView.value?.inConflict.value;
  return (
    <div class={classes('draft-line', inConflict && 'in-conflict')}>
      <p role="status">{draftStatus}</p>
      {inConflict && (
        <Button size="small" onClick={onLoadSavedDraft}>
          Load saved draft
        </Button>
      )}
    </div>
  );
}
