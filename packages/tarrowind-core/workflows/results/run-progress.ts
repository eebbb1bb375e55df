/** What a stage's activity shows of its agent's run: why it stopped, and what its guards noticed. */

import type { RunSnapshot, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { ActivityNotice, WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';

export const MAX_NOTICES = 8;
const STATUS_WAIT_MS = 2000;

export type RunProgress = Pick<WorkflowActivity, 'stopCause' | 'notices'>;

/** Words from fixed lists, numbers and times: nothing of the task or the answer. */
export function sanitizeRunProgress({ stopCause, guardNotices = [] }: RunSnapshot): RunProgress {
  return structuredClone({
    ...(stopCause && { stopCause }),
    ...(guardNotices.length > 0 && { notices: guardNotices.slice(-MAX_NOTICES) }),
  });
}

/** An executing stage's activity with what its run shows now. A status that is slow, or fails, changes nothing. */
export async function mergeRunNotices(
  activity: WorkflowActivity,
  readStatus: (runId: string) => Promise<RunStatus>,
): Promise<WorkflowActivity> {
  if (activity.phase !== 'executing' || !activity.task) return activity;
  let merged = activity;
  const merging = readStatus(activity.task.runId).then((status) => {
    merged = withStatus(activity, status);
  });
  await waitAtMost(
    STATUS_WAIT_MS,
    merging.catch(() => {}),
  );
  return merged;
}

function withStatus(activity: WorkflowActivity, status: RunStatus): WorkflowActivity {
  const merged = { ...activity };
  if (status.state === 'running' && (status.approval || activity.needsLocalApproval))
    merged.needsLocalApproval = status.approval !== undefined;
  const { notices } = sanitizeRunProgress(status);
  if (!notices) return merged;
  const latest = new Map<string, ActivityNotice>(
    [...(activity.notices ?? []), ...notices].map((notice) => [`${notice.kind}:${notice.limit}`, notice]),
  );
  return {
    ...merged,
    notices: [...latest.values()].sort((a, b) => Date.parse(a.at) - Date.parse(b.at)).slice(-MAX_NOTICES),
  };
}
