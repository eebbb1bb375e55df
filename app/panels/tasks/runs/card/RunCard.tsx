/*
 * Draws one run as an article that follows the turn from its instructions to its details. What it
 * shows is read from the run's own values at render, so a new status redraws the card. Its own
 * state is just that of the copy button, kept in useCopying, whose one outcome feeds both the icon
 * in the button and the status line under the answer. While there is no answer text, Waiting takes
 * the answer's place.
 */
import { useState } from 'preact/hooks';
import { bridge } from '../../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../../windows/copy/tarrowind-copy.ts';
import { Icon } from '../../../../windows/look/art/Icon.tsx';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { Banner } from '../../../../windows/look/feedback/Banner.tsx';
import { Spinner } from '../../../../windows/look/feedback/Progress.tsx';
import { Answer } from '../../../task-answer/answer/Answer.tsx';
import { isLive } from '../../workspace/run-states.ts';
import { labelOf, waitingApproval } from '../run-facts.ts';
import { recoveryOf } from '../stop-and-resume.ts';
import { selectedRun, type TaskRunEntry } from '../task-run.ts';
import { Approval } from './Approval.tsx';
import { Details } from './Details.tsx';
import { Header } from './Header.tsx';
import { Notices } from './Notices.tsx';
import { instructionsPreview, recoveryText } from './texts.ts';
import './card.css';

/** One turn of a conversation: the task, whatever needs a decision, the answer, and then the supporting detail. */
export function RunCard({ run }: { run: TaskRunEntry }) {
  // The status can still be missing, so what is taken from it is optional: the instructions then
  // fall back to the run's label, and notices and details are left out.
  const status = run.said.value;
  const { error } = run.notes.value;
  const approval = waitingApproval(run);
  const recovery = recoveryOf(run);
  // Only the last turn may have nothing after it.
  const goesOn = run !== selectedRun.value || status?.localTask?.canContinue === true;
  // Empty text gives neither copy button nor answer, and Waiting is drawn. Text of nothing but
  // whitespace gets no button either, but goes to Answer, since only the button's test trims it.
  const text = status?.text ?? '';
  const { copying, outcome, copyAnswer } = useCopying();
  return (
    <article class="run-card" aria-label={labelOf(run)} data-run-key={run.id}>
      <Instructions text={status?.localTask?.displayTask || status?.localTask?.task || labelOf(run)} />
      <Header run={run}>
        {text.trim() && (
          <Button kind="quiet" size="small" busy={copying} onClick={() => copyAnswer(text)}>
            {/* The line that tells of it stands under the answer, which may be far down. */}
            {outcome && <Icon name={outcome.failed ? 'danger' : 'check'} size={16} />}
            {copying ? 'Copying…' : 'Copy answer'}
          </Button>
        )}
      </Header>
      {status && <Notices run={run} status={status} />}
      {error && (
        <Banner tone="danger" role="alert">
          {error}
        </Banner>
      )}
      {/* It goes on from why the task ended. */}
      {recovery && <p class="muted selectable">{recoveryText(recovery, { goesOn })}</p>}
      {/* Each has buttons of its own, so that a key that is still held cannot approve the next. */}
      {approval && <Approval key={approval.id} run={run} approval={approval} />}
      {text ? <Answer text={text} finished={!isLive(run.state.value)} /> : <Waiting run={run} />}
      <p class="run-copied" role="status" data-tone={outcome?.failed ? 'danger' : 'muted'}>
        {outcome?.text}
      </p>
      {status && <Details run={run} status={status} />}
    </article>
  );
}

function Instructions({ text }: { text: string }) {
  const preview = instructionsPreview(text);
  // Compared with null, not tested for truth: a long text of only whitespace has an empty preview
  // and still has to fold.
  if (preview === null) return <p class="run-task">{text}</p>;
  return (
    <details class="run-task disclosure">
      <summary>
        <Icon name="chevron-right" size={16} />
        Task instructions <span class="run-task-preview">{preview}</span>
      </summary>
      {text}
    </details>
  );
}

function Waiting({ run }: { run: TaskRunEntry }) {
  const state = run.state.value;
  // A run in another state that left no text shows nothing here; its notices, error or recovery
  // line speak for it. The spinner is left out while an approval waits, because the run is then
  // held up by the reader.
  if (state !== 'starting' && state !== 'running') return null;
  return (
    <p class="cluster muted">
      {!waitingApproval(run) && <Spinner />}
      {state === 'starting' ? 'Preparing project context…' : 'Working on your task…'}
    </p>
  );
}

function useCopying() {
  const [copying, setCopying] = useState(false);
  const [outcome, setOutcome] = useState<{ text: string; failed: boolean } | null>(null);

  async function copyAnswer(answer: string): Promise<void> {
    setCopying(true);
    // Takes the last result away before the new attempt. A second "Answer copied." is then a
    // change in the status line and not the same text standing on.
    setOutcome(null);
    try {
      await bridge.nativeAgent.copyText(answer);
      setOutcome({ text: 'Answer copied.', failed: false });
    } catch (failure) {
      const fallback = 'Couldn’t copy this answer. Try again.';
      // The host's own words are not meant for the card: the card test rejects with a plain Error
      // and expects the fallback sentence.
      setOutcome({ text: TarrowindCopy.error(failure, { fallback }), failed: true });
    }
    // Reached after success and failure alike, since the catch does not throw again. Inside the
    // try, a failed copy would leave the button busy.
    setCopying(false);
  }

  return { copying, outcome, copyAnswer };
}
