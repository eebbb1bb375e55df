/*
 * Shows what a task wants to do and sends the user's decision. Whether the buttons are usable and
 * what is said about the decision both come from the run, so a change there redraws the block.
 * Separately, the box with the request is measured to tell the reader when part of it is still out
 * of sight.
 */
import type { WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import type { RefObject } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Icon } from '../../../../windows/look/art/Icon.tsx';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { answerApproval, approvalPlace, mayAnswer } from '../approval.ts';
import { leavesFocusToConversation } from '../left-focus.ts';
import { refusalOfDecision } from '../run-facts.ts';
import type { TaskRunEntry } from '../task-run.ts';
import { actionParts } from './texts.ts';

/** One step that a task asks leave for. All of it is the agent's text, so none of it is markup. */
export function Approval({ run, approval }: { run: TaskRunEntry; approval: WaitingApproval }) {
  // Both buttons share this, so after one decision is sent the other cannot be pressed either.
  const busy = !mayAnswer(run);
  const asked = useRef<HTMLDivElement>(null);
  const hasMore = useHiddenEnd(asked);
  const { caution, action } = actionParts(approval.action);
  return (
    <section
      id={approvalPlace(run)}
      ref={leavesFocusToConversation}
      class="run-approval"
      data-tone="warn"
      aria-label="Action needs approval"
      tabIndex={-1}
    >
      <h3>
        <Icon name="warn" />
        Your approval is needed
      </h3>
      <div ref={asked} class="run-asked" data-more={hasMore}>
        <p class="run-summary selectable">{approval.summary}</p>
        {approval.detail && <p class="muted selectable">{approval.detail}</p>}
        {caution && <p class="run-caution selectable">{caution}</p>}
        <pre class="run-code">{action}</pre>
      </div>
      <div class="run-decision">
        <div class="caption">
          <p>
            {hasMore ? <strong>More follows. Scroll to read it.</strong> : 'Approve this action once, or decline it.'}
          </p>
          <p role="status">
            {run.notes.value.approvalAnswered ? 'Decision sent. Checking the task…' : refusalOfDecision(run)}
          </p>
        </div>
        <Button busy={busy} onClick={() => answerApproval(run, 'deny')}>
          Decline
        </Button>
        <Button kind="primary" busy={busy} onClick={() => answerApproval(run, 'allow')}>
          Approve once
        </Button>
      </div>
    </section>
  );
}

/** Whether something lies below a scroller's edge, where nobody should approve it unseen. */
function useHiddenEnd(scroller: RefObject<HTMLElement | null>): boolean {
  const [isHidden, setHidden] = useState(false);
  // A layout effect runs before the browser paints, when the box is already in the document and
  // can be measured.
  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box) return;
    // With 500 of content in a box of 200, 300 lie hidden at the top. Scrolled to 299.5, half a
    // pixel is left, which counts as the end, since scroll positions can be fractions while the
    // two heights are rounded.
    const look = () => setHidden(box.scrollHeight - box.scrollTop - box.clientHeight > 1);
    const sizes = new ResizeObserver(look);
    // A box of limited height keeps its size when its text grows, so its children are watched as
    // well. Observing also brings a first report, which sets the starting value.
    for (const element of [box, ...box.children]) sizes.observe(element);
    box.addEventListener('scroll', look);
    return () => {
      sizes.disconnect();
      box.removeEventListener('scroll', look);
    };
  }, [scroller]);
  return isHidden;
}
