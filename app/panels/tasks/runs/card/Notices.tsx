/*
 * Gathers what the reader should know before the answer: limited context, credit, budget, and the
 * reason for a stop. Each part takes its wording from a helper and draws nothing when the helper
 * has nothing to say. Whether the task has ended decides how the last part looks, since limits met
 * by a running task are still news.
 */
import type { GuardNotice, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { formatCount } from '../../../../windows/copy/format-count.ts';
import { nativeStopCause } from '../../../../windows/copy/tasks.ts';
import { Banner } from '../../../../windows/look/feedback/Banner.tsx';
import { Disclosure } from '../../../../windows/look/layout/Disclosure.tsx';
import { describeAgentBudgetProgress } from '../../../task-answer/budget.ts';
import { creditFundingView } from '../../../task-answer/credit.ts';
import { isLive } from '../../workspace/run-states.ts';
import type { TaskRunEntry } from '../task-run.ts';
import { guardNoticeText } from './texts.ts';

/**
 * Counted from the newest end: of 11 notices the first 3 are left out.
 */
const MAX_NOTICES = 8;

/** What to know of a task before reading its answer: what it costs, how near its limits are, why it stopped. */
export function Notices({ run, status }: { run: TaskRunEntry; status: RunStatus }) {
  return (
    <>
      {status.contextNotice === 'required-only' && (
        <p class="run-note">
          Required project rules are complete. Additional context search timed out; optional context is limited.
        </p>
      )}
      <Credit status={status} error={run.notes.value.error} />
      {!status.cliUsage && <Budget status={status} />}
      <StopReason status={status} ended={!isLive(run.state.value)} />
    </>
  );
}

function Credit({ status, error }: { status: RunStatus; error: string | undefined }) {
  // The run's error is passed along as well, because the credit view depends on it and not just on
  // the status.
  const credit = creditFundingView(status.creditFunding, error);
  if (!credit) return null;
  return (
    <div class="run-note" role="note">
      <strong>{credit.label}</strong>
      <p>{credit.disclosure}</p>
      <p>{credit.charge}</p>
      {credit.uncertain && <p>{credit.uncertain}</p>}
      {credit.notice && <p>{credit.notice}</p>}
    </div>
  );
}

function Budget({ status }: { status: RunStatus }) {
  const budget = describeAgentBudgetProgress(status.budgetProgress, status.creditFunding);
  if (!budget) return null;
  // Near the limit and at it look alike here. The level itself is still on the element for styles
  // to tell them apart.
  const warns = budget.level === 'near' || budget.level === 'reached';
  return (
    <div class="run-note" role="status" data-level={budget.level} data-tone={warns ? 'warn' : undefined}>
      <strong>{budget.summary}</strong>
      <p>{budget.notice}</p>
    </div>
  );
}

function StopReason({ status, ended }: { status: RunStatus; ended: boolean }) {
  // Empty while the task is live, so a cause is not shown before the task has really ended.
  const reason = ended ? nativeStopCause(status.stopCause) : '';
  const notices = status.guardNotices?.slice(-MAX_NOTICES) ?? [];
  if (!reason && notices.length === 0) return null;
  // Notices of a running task warn. Once it has ended they are muted, unless a reason for the stop
  // stands with them.
  return (
    <Banner tone={reason || !ended ? 'warn' : 'muted'} role="status" class="run-stop">
      {reason && (
        <p>
          <strong>Why it stopped: </strong>
          {reason}
        </p>
      )}
      {notices.length > 0 && <GuardNotices notices={notices} folded={ended} />}
    </Banner>
  );
}

function GuardNotices({ notices, folded }: { notices: GuardNotice[]; folded: boolean }) {
  const list = (
    <ul>
      {notices.map((notice, place) => (
        <li key={place}>{guardNoticeText(notice)}</li>
      ))}
    </ul>
  );
  // The title counts the notices in the list, so it says 8 even when the task had 11.
  if (folded) return <Disclosure title={formatCount(notices.length, 'guard notice')}>{list}</Disclosure>;
  return (
    <>
      <strong>Task limits</strong>
      {list}
    </>
  );
}
