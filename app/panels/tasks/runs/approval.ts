import type { ApprovalAnswer } from '@tarrowind/core/agent/service/requests/table.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { agentFolder, ready } from '../../models/folder/folder-state.ts';
import { readAfresh } from './read.ts';
import { act, isStopping, note, waitingApproval } from './run-facts.ts';
import type { TaskRunEntry } from './task-run.ts';

const UNCONFIRMED = 'Couldn’t confirm this decision. Refresh the task before trying again.';

/** Not while the task's status is in doubt: what is shown may no longer be what it asks. */
export function mayAnswer(run: TaskRunEntry): boolean {
  const { connectionMessage, approvalAnswered } = run.notes.value;
  return ready.value && !connectionMessage && !approvalAnswered && !run.doing.value.has('answer') && !isStopping(run);
}

/** Never rejects. */
export async function answerApproval(run: TaskRunEntry, decision: ApprovalAnswer['decision']): Promise<void> {
  const approval = waitingApproval(run);
  if (!approval || !mayAnswer(run)) return;
  const { id: approvalId, turnId } = approval;
  const isCurrent = agentFolder.ask();
  await act(run, 'answer', UNCONFIRMED, async () => {
    await bridge.nativeAgent.answerApproval({ cwd: run.root, runId: run.id, approvalId, turnId, decision });
    // A poll may have brought the next approval meanwhile, and that one is still to be decided.
    if (waitingApproval(run)?.id === approvalId) note(run, { approvalAnswered: true });
    if (isCurrent()) await readAfresh(run);
  });
}

export function approvalPlace(run: TaskRunEntry): string {
  return `approval-${run.id}`;
}

/** For when the user has asked to see it. An approval that comes by itself never takes the keyboard. */
export function showApproval(run: TaskRunEntry, block: 'start' | 'nearest'): void {
  // It may only now be about to be drawn.
  queueMicrotask(() => {
    const place = document.getElementById(approvalPlace(run));
    place?.scrollIntoView({ block });
    place?.focus({ preventScroll: true });
  });
}
