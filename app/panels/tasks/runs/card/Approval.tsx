import type { WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import { Icon } from '../../../../windows/look/art/Icon.tsx';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { answerApproval, approvalPlace, mayAnswer } from '../approval.ts';
import { leavesFocusToConversation } from '../left-focus.ts';
import { refusalOfDecision } from '../run-facts.ts';
import type { TaskRunEntry } from '../task-run.ts';

/** One step that a task asks leave for. All of it is the agent's text, so none of it is markup. */
export function Approval({ run, approval }: { run: TaskRunEntry; approval: WaitingApproval }) {
  const busy = !mayAnswer(run);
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
      <p class="selectable">{approval.summary}</p>
      {approval.detail && <p class="muted selectable">{approval.detail}</p>}
      <pre class="run-code">{approval.action}</pre>
      <div class="run-decision">
        <div class="caption">
          <p>Approve this action once, or decline it.</p>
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
