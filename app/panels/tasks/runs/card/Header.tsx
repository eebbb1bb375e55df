/*
 * Shows a task's state beside the actions that fit it: stop while it is live and confirmed, retry
 * when its start is uncertain, resume when recovery is available. The conditions are read from the
 * run at each drawing, so a button comes and goes with the state. The actions themselves live in
 * other modules, and a busy button marks one that cannot be used now.
 */
import type { ComponentChildren } from 'preact';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { StatusDot } from '../../../../windows/look/feedback/Badge.tsx';
import { endpoints, ready } from '../../../models/folder/folder-state.ts';
import { isLive, stateLabel, stateTone } from '../../workspace/run-states.ts';
import { runtimeLabel } from '../../workspace/runtime-labels.ts';
import { leavesFocusToConversation } from '../left-focus.ts';
import { isStopping, waitingApproval } from '../run-facts.ts';
import { dispatchStart } from '../start.ts';
import { cancelRun, mayResume, recoveryOf, resumeRun } from '../stop-and-resume.ts';
import type { TaskRunEntry } from '../task-run.ts';

/** How the task stands, and what can be done about it. `children` are further buttons. */
export function Header({ run, children }: { run: TaskRunEntry; children: ComponentChildren }) {
  const state = run.state.value;
  // Until a status with a local task has been read, the outline that the run was made from
  // supplies these.
  const { execution, model } = run.said.value?.localTask ?? run.outline;
  const small = { size: 'small', ref: leavesFocusToConversation } as const;
  return (
    <header class="run-header">
      <StatusDot tone={waitingApproval(run) ? 'warn' : stateTone(state)}>
        <span role="status">
          <strong>{statusText(run)}</strong>
          {(execution || model) && ` · ${runtimeLabel({ execution, defaultModel: model }, endpoints.value)}`}
        </span>
      </StatusDot>
      {isLive(state) && run.confirmed.value && (
        <Button {...small} busy={isStopping(run)} onClick={() => cancelRun(run)}>
          {isStopping(run) ? 'Stop requested' : 'Stop task'}
        </Button>
      )}
      {state === 'uncertain' && (
        <Button {...small} busy={!ready.value} onClick={() => dispatchStart(run)}>
          Retry start
        </Button>
      )}
      {recoveryOf(run)?.state === 'available' && (
        <Button {...small} busy={!mayResume(run)} onClick={() => resumeRun(run)}>
          Resume task
        </Button>
      )}
      {children}
    </header>
  );
}

/**
 * A waiting approval comes before the state's own label, so a running task reads as waiting. An
 * uncertain one reads as not started once its start was refused.
 */
function statusText(run: TaskRunEntry): string {
  if (waitingApproval(run)) return 'Waiting for approval';
  return run.state.value === 'uncertain' && run.notes.value.startRefused ? 'Not started' : stateLabel(run.state.value);
}
