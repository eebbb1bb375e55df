/** The rows of an agent's task list. */
import { isLive, stateLabel, type TaskState } from '../workspace/run-states.ts';

export interface TaskRow {
  runId: string;
  state: TaskState;
  label?: string;
  awaitingApproval?: boolean;
}

/**
 * @param listed the host's summaries, the freshest source first
 * @param held what the window itself knows, which is fresher still
 */
export function mergeTasks(listed: readonly TaskRow[], held: readonly TaskRow[]): TaskRow[] {
  const rows = new Map<string, TaskRow>();
  for (const task of listed) if (!rows.has(task.runId)) rows.set(task.runId, task);
  for (const task of held) rows.set(task.runId, { ...rows.get(task.runId), ...task });
  return [...rows.values()];
}

/** No search hides a task that runs or needs the user. */
export function searchTasks(rows: readonly TaskRow[], search: string): TaskRow[] {
  const query = search.trim().toLowerCase();
  return rows.filter(
    (row) =>
      isLive(row.state) ||
      row.state === 'needs_attention' ||
      row.awaitingApproval ||
      `${rowLabel(row)} ${stateLabel(row.state)}`.toLowerCase().includes(query),
  );
}

export function rowLabel({ label }: TaskRow): string {
  return label || 'Saved task';
}
