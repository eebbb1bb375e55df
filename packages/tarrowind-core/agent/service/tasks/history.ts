/*
 * Serves an agent's task history in pages, using the last run id of one page as the cursor for the
 * next. The cursor still works after its task has been retired, while an id that was never known
 * is refused. Access is checked before the records are read and again before the page is returned.
 */
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { TaskHistoryPage } from '@tarrowind/shared/agent/views/agents.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import { readRetiredIds } from '../records/run-index.ts';
import type { TaskSummaries } from '../records/task-summaries.ts';
import { agentTable, anyFolder } from '../requests/table.ts';
import { makesWay } from './starting/retirement.ts';

const UNAVAILABLE = 'Local history unavailable';
const USUAL_PAGE = 25;
const HistoryRequest = agentTable.localHistory.takes.extend(anyFolder);

/** One page of an agent's tasks, newest first. */
export async function history(
  { folders, policy }: Ground,
  summaries: TaskSummaries,
  request: unknown,
): Promise<TaskHistoryPage> {
  const { cwd, agentId, beforeRunId, limit = USUAL_PAGE } = parseOrRefuse(HistoryRequest, request, UNAVAILABLE);
  const folder = await folders.open(cwd);
  policy.assertCapturePolicy(folder.identity);
  if (!(await savedAgent(folder, agentId))) throw new Error('Local agent unavailable');

  const all = (await summaries.ofFolder(folder, UNAVAILABLE)).filter((run) => run.agentId === agentId);
  // A cursor at index 24 starts the page at 25. No match gives -1 + 1 = 0, which is right for a
  // first page but needs a closer look if a cursor was given.
  let start = all.findIndex(({ summary }) => summary.runId === beforeRunId) + 1;
  if (beforeRunId && start === 0) {
    if (!(await readRetiredIds(folder.store)).includes(beforeRunId)) {
      throw new Error('Local history cursor unavailable');
    }
    // The page's last task has made way for newer ones since, and so have those before it, but for these.
    start = all.findLastIndex(makesWay) + 1;
  }
  const tasks = all.slice(start, start + limit).map(({ summary }) => summary);
  policy.assertCapturePolicy(await folder.check());
  // With 60 tasks and a limit of 25, the page from 25 gives a cursor, since 50 < 60; the page from
  // 50 gives null.
  return { tasks, nextCursor: (start + limit < all.length && tasks.at(-1)?.runId) || null };
}
